// The files of a release come with its service worker, which takes over only when it holds them all.
import { withTimeoutOr } from '#lib/async.ts';
import { MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';

declare global {
  /** From the splash script: a newer worker has taken over, and the reload waits for a sale. */
  var __POS_NEW_VERSION_HELD__: boolean | undefined;
}

const PROBE_TIMEOUT_MS = 10 * SECOND_MS;
const DOWNLOAD_TIMEOUT_MS = 15 * MINUTE_MS;

/** An empty cache: the service worker's note that its build did not fit. Its name ends in the bytes that must be free. */
const FULL_DISK_NOTE = 'tavo-pos-disk-full-';
const MB = 1_000_000;

/** "fetched": a reload brings a newer one. "unchanged": the site still has the one that runs here. */
export type WebRelease = 'fetched' | 'unchanged' | 'no-room' | 'out-of-reach';

const fullDiskNotes = async () => (await caches.keys()).filter((name) => name.startsWith(FULL_DISK_NOTE));

function takesOver(worker: ServiceWorker): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const look = () => ['activated', 'redundant'].includes(worker.state) && resolve(worker.state === 'activated');
  worker.addEventListener('statechange', look);
  look();
  return withTimeoutOr(promise, DOWNLOAD_TIMEOUT_MS, false);
}

async function askForStartPage(method: 'GET' | 'HEAD'): Promise<string> {
  const page = await fetch('/', { method, cache: 'no-store', signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
  if (!page.ok) throw new Error(`The start page answered ${page.status}`);
  return page.text();
}

/** For a browser that keeps no service worker, where each load takes what the site has. */
async function isSiteNewer(): Promise<boolean> {
  const page = await askForStartPage('GET');
  const running = document.querySelector('script[type=module][src]')?.getAttribute('src');
  return running ? !page.includes(running) : false;
}

/** Whether a reload brings a newer one, with nothing left to fetch first. Throws when the site can't be asked. */
export async function isWebReleaseHere(): Promise<boolean> {
  if (globalThis.__POS_NEW_VERSION_HELD__) return true;
  const registration = await navigator.serviceWorker?.getRegistration();
  return !registration?.active && isSiteNewer();
}

/** Throws when the site can't be reached. */
export async function fetchWebRelease(): Promise<WebRelease> {
  if (globalThis.__POS_NEW_VERSION_HELD__) return 'fetched';
  const registration = await navigator.serviceWorker?.getRegistration();
  if (!registration?.active) return (await isSiteNewer()) ? 'fetched' : 'unchanged';
  // The service worker answers no HEAD, so this reaches the server or fails.
  await askForStartPage('HEAD');
  // Somebody asks for it, and may have made room since.
  await Promise.all((await fullDiskNotes()).map((note) => caches.delete(note)));
  // An install that is under way may have lost a file before the line came back, so its failure is not the answer.
  if (registration.installing && (await takesOver(registration.installing))) return 'fetched';
  await registration.update();
  const worker = registration.installing ?? registration.waiting;
  if (!worker) return globalThis.__POS_NEW_VERSION_HELD__ ? 'fetched' : 'unchanged';
  if (await takesOver(worker)) return 'fetched';
  return (await fullDiskNotes()).length > 0 ? 'no-room' : 'out-of-reach';
}

/** Throws the text for the user unless a reload brings the release. */
export async function assertFetched(release: WebRelease): Promise<void> {
  if (release === 'fetched') return;
  if (release === 'unchanged') {
    throw new UserError('The new version is not ready for this device yet. Keep working, and try again later.');
  }
  if (release === 'no-room') {
    const bytes = Math.max(...(await fullDiskNotes()).map((note) => Number(note.split('-').at(-1))));
    const needed = `${Math.ceil(bytes / MB)} MB of free storage`;
    throw new UserError(`The update needs ${needed}, so this device keeps its version. Free up space, then try again.`);
  }
  throw new UserError(
    'The update could not be downloaded, so this device keeps its version. Check your connection and try again.',
  );
}

/** Without the network the cached files are all that can start the till: only for a site that has just answered. */
export async function dropCachedApp(): Promise<void> {
  const workers = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  await Promise.all(workers.map((worker) => worker.unregister()));
  await Promise.all((await caches.keys()).map((name) => caches.delete(name)));
}
