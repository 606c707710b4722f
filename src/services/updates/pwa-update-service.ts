// In a browser an update is a reload onto fresh files.
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { nowMs } from '#lib/time.ts';
import { reloadAtOnce } from '#platform/navigation.ts';
import { backUpBeforeUpdate } from './before-update.ts';
import { FIRST_CHECK_AFTER_MS, isCheckDue, whenUserReturns } from './check-times.ts';
import { fetchAppReleasePolicy } from './release-policy.ts';
import { NO_UPDATE, type UpdateInfo } from './types.ts';
import { dropCachedApp, fetchWebRelease, isWebReleaseHere, type WebRelease } from './web-release.ts';

const TAG = '[PWAUpdate]';

/**
 * `beforeReload` is told how the fetch of the release ended, and can call the reload off by
 * throwing.
 */
interface ReloadOptions {
  beforeReload?(release: WebRelease): Promise<void>;
  /** Without it, a site that has nothing newer is fetched afresh, as a repair wants. */
  keepCachedApp?: boolean;
}

/**
 * Checks keep what the policy said in `#known` and announce it. `applyUpdate` does not consult
 * that state: it goes by what the site serves at that moment.
 */
export class PwaUpdateService {
  #known = NO_UPDATE;
  #lastCheckAt = 0;
  readonly #found = createSignal<UpdateInfo>(TAG);

  /**
   * Field initialisers run from top to bottom, so `#found` must stay above this line.
   */
  onUpdateAvailable = this.#found.subscribe;
  isUpdateAvailable = (): boolean => this.#known.updateAvailable;
  isUpdateCompulsory = (): boolean => this.#known.forceUpdate;
  getLatestVersion = (): string => this.#known.latestVersion;

  /** The checks go on for the life of the page. */
  initialize(): void {
    const check = () => void this.checkForUpdate();
    whenUserReturns(check);
    setTimeout(check, FIRST_CHECK_AFTER_MS);
    window.addEventListener('new-version-held', () => {
      // The files may be held before or after the policy announced them. Listeners hear of it here
      // only if an update is already known.
      this.#known = { ...this.#known, isHere: true };
      if (this.#known.updateAvailable) this.#found.emit(this.#known);
    });
  }

  async checkForUpdate(force = false): Promise<UpdateInfo> {
    if (!force && !isCheckDue(this.#lastCheckAt)) return this.#known;
    // Set before the first await, so that a call made while the request is under way gets `#known`
    // and sends no second request. A fetch that fails uses up the turn as well.
    this.#lastCheckAt = nowMs();
    const policy = await fetchAppReleasePolicy();
    if (!policy) {
      console.info(`${TAG} Version policy unavailable`);
      // No answer does not take back a release that was announced.
      return this.#known;
    }
    const { updateAvailable, currentVersion, latestVersion, forceUpdate, releaseNotes } = policy;
    // The site is looked at only for a release that the policy has announced.
    const isHere = updateAvailable && (await attempt(`${TAG} Could not look for the release:`, isWebReleaseHere));
    this.#known = { updateAvailable, currentVersion, latestVersion, forceUpdate, isHere };
    const result = { ...this.#known, releaseNotes };
    console.info(`${TAG} Version check`, this.#known);
    if (updateAvailable) {
      this.#found.emit(result);
      // Not awaited, so the answer does not wait for the backup.
      void backUpBeforeUpdate(`${TAG} Eager pending-upload backup failed`);
    }
    return result;
  }

  /** Ends in a reload, unless `beforeReload` throws. */
  async applyUpdate({ beforeReload, keepCachedApp }: ReloadOptions = {}): Promise<true> {
    globalThis.__POS_UPDATING__ = true;
    try {
      const release = (await attempt(`${TAG} Could not fetch the release:`, fetchWebRelease)) ?? 'out-of-reach';
      // Runs before the cache is touched, so a refusal leaves the cached app as it was.
      await beforeReload?.(release);
      // Only "unchanged" drops the cache. When the site is out of reach, the cached files may be
      // all that the page can start from.
      if (release === 'unchanged' && !keepCachedApp) {
        await attempt(`${TAG} Reloading with the files that are here:`, dropCachedApp);
      }
      reloadAtOnce();
      return true;
    } finally {
      // Lowers the flag after a throw as well, so a refused update does not leave the page marked
      // as updating.
      globalThis.__POS_UPDATING__ = false;
    }
  }
}

export const pwaUpdateService = new PwaUpdateService();
