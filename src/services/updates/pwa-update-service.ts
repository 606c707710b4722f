// In a browser an update is a reload onto fresh files.
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { nowMs } from '#lib/time.ts';
import { APP_VERSION } from '#platform/version.ts';
import { backUpBeforeUpdate } from './before-update.ts';
import { FIRST_CHECK_AFTER_MS, isCheckDue, whenUserReturns } from './check-times.ts';
import { fetchAppReleasePolicy } from './release-policy.ts';
import type { UpdateInfo } from './types.ts';

const TAG = '[PWAUpdate]';
const PROBE_TIMEOUT_MS = 10_000;

const NO_UPDATE: UpdateInfo = {
  updateAvailable: false,
  currentVersion: APP_VERSION,
  latestVersion: APP_VERSION,
  forceUpdate: false,
};

/** Without the network the cached files are all that can start the till, so they stay. */
async function dropCachedApp(): Promise<void> {
  // The service worker answers no HEAD, so this reaches the server or fails.
  const start = await fetch('/', { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
  if (!start.ok) throw new Error(`The start page answered ${start.status}`);
  const workers = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  await Promise.all(workers.map((worker) => worker.unregister()));
  await Promise.all((await caches.keys()).map((name) => caches.delete(name)));
}

export class PwaUpdateService {
  #known = NO_UPDATE;
  #lastCheckAt = 0;
  readonly #found = createSignal<UpdateInfo>(TAG);

  onUpdateAvailable = this.#found.subscribe;
  isUpdateAvailable = (): boolean => this.#known.updateAvailable;
  isUpdateCompulsory = (): boolean => this.#known.forceUpdate;
  getLatestVersion = (): string => this.#known.latestVersion;

  /** The checks go on for the life of the page. */
  initialize(): void {
    const check = () => void this.checkForUpdate();
    whenUserReturns(check);
    setTimeout(check, FIRST_CHECK_AFTER_MS);
  }

  async checkForUpdate(force = false): Promise<UpdateInfo> {
    if (!force && !isCheckDue(this.#lastCheckAt)) return this.#known;
    this.#lastCheckAt = nowMs();
    const policy = await fetchAppReleasePolicy();
    if (!policy) {
      console.info(`${TAG} Version policy unavailable`);
      return NO_UPDATE;
    }
    const { updateAvailable, currentVersion, latestVersion, forceUpdate, releaseNotes } = policy;
    this.#known = { updateAvailable, currentVersion, latestVersion, forceUpdate };
    const result = { ...this.#known, releaseNotes };
    console.info(`${TAG} Version check`, this.#known);
    if (updateAvailable) {
      this.#found.emit(result);
      void backUpBeforeUpdate(`${TAG} Eager pending-upload backup failed`);
    }
    return result;
  }

  async applyUpdate(): Promise<true> {
    await attempt(`${TAG} Reloading with the files that are here:`, dropCachedApp);
    location.reload();
    return true;
  }
}

export const pwaUpdateService = new PwaUpdateService();
