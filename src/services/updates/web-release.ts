// The files of a release come with its service worker, which takes over only when it holds them all.
import { withTimeoutOr } from '#lib/async.ts';
import { MINUTE_MS, SECOND_MS } from '#lib/time.ts';

declare global {
  /** From the splash script: a newer worker has taken over, and the reload waits for a sale. */
  var __POS_NEW_VERSION_HELD__: boolean | undefined;
}

const PROBE_TIMEOUT_MS = 10 * SECOND_MS;
const DOWNLOAD_TIMEOUT_MS = 15 * MINUTE_MS;

/** "fetched": a newer one is whole on the device. "unchanged": the site answers, and has no newer worker. */
export type WebRelease = 'fetched' | 'unchanged' | 'out-of-reach';

function takesOver(worker: ServiceWorker): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const look = () => ['activated', 'redundant'].includes(worker.state) && resolve(worker.state === 'activated');
  worker.addEventListener('statechange', look);
  look();
  return withTimeoutOr(promise, DOWNLOAD_TIMEOUT_MS, false);
}

/** Throws when the site can't be reached. */
export async function fetchWebRelease(): Promise<WebRelease> {
  if (globalThis.__POS_NEW_VERSION_HELD__) return 'fetched';
  // The service worker answers no HEAD, so this reaches the server or fails.
  const start = await fetch('/', { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
  if (!start.ok) throw new Error(`The start page answered ${start.status}`);

  const registration = await navigator.serviceWorker?.getRegistration();
  if (!registration?.active) return 'unchanged';
  // An install that is under way may have lost a file before the line came back, so its failure is not the answer.
  if (registration.installing && (await takesOver(registration.installing))) return 'fetched';
  await registration.update();
  const worker = registration.installing ?? registration.waiting;
  if (!worker) return globalThis.__POS_NEW_VERSION_HELD__ ? 'fetched' : 'unchanged';
  return (await takesOver(worker)) ? 'fetched' : 'out-of-reach';
}

/** Without the network the cached files are all that can start the till: only for a site that has just answered. */
export async function dropCachedApp(): Promise<void> {
  const workers = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  await Promise.all(workers.map((worker) => worker.unregister()));
  await Promise.all((await caches.keys()).map((name) => caches.delete(name)));
}
