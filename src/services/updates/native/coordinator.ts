// On a phone three sources can announce an update: the release policy, the over-the-air client and the manifest.
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { onNativeForeground } from '#platform/native.ts';
import { APP_VERSION } from '#platform/version.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import { assertNoSaleBlocksUpdate, backUpBeforeUpdate } from '../before-update.ts';
import { CHECK_EVERY_MS, FIRST_CHECK_AFTER_MS, isCheckDue } from '../check-times.ts';
import { noteInstallAsked } from '../install-attempts.ts';
import { type ReinstallCheck, withPolicy } from '../reinstall.ts';
import { fetchAppReleasePolicy, POLICY_TIMEOUT_MS } from '../release-policy.ts';
import { type ApplyOptions, NO_UPDATE, type UpdateInfo } from '../types.ts';
import { updateService } from '../update-service.ts';
import { getInstallDidNotCompleteMessage } from './apk-installer.ts';
import { isResumableUpdateError } from './apk-resume.ts';
import { apkUpdateService } from './apk-update-service.ts';

const TAG = '[NativeUpdate]';
/**
 * A value of its own, so that a timeout cannot be mistaken for a real answer or for the undefined
 * of a failed source.
 */
const TIMED_OUT = Symbol();
const CANNOT_INSTALL =
  'Could not install the update. Allow installs from this app in Android settings, then try again.';

/** A source that fails or hangs gives no answer, and the others still decide. */
async function limited<T>(label: string, ask: () => Promise<T>): Promise<T | undefined> {
  // The timeout ends only the waiting. The request gets no signal to stop, and an answer that
  // comes later is dropped.
  const answer = await withTimeoutOr(attempt(`${TAG} ${label}`, ask), POLICY_TIMEOUT_MS, TIMED_OUT);
  if (answer !== TIMED_OUT) return answer as T | undefined;
  console.warn(`${TAG} ${label} timed out after 40s; continuing`);
  return undefined;
}

/**
 * The sources are asked side by side, so three hanging ones cost one timeout and not three. Any
 * one of them can make an update available, but the version, force and notes come from the policy
 * and the reinstall check. An over-the-air update alone therefore shows APP_VERSION as the latest
 * version and is not forced.
 */
async function askAllSources(): Promise<UpdateInfo> {
  const [policy, overTheAir, reinstall] = await Promise.all([
    limited('policy', fetchAppReleasePolicy),
    limited('ota', updateService.checkForUpdates),
    limited('reinstall', updateService.checkForReinstall),
  ]);
  // Without a reinstall answer the policy stands alone; without both, the defaults below describe
  // the running version.
  const release = reinstall ? withPolicy(reinstall, policy) : policy;
  return {
    updateAvailable: Boolean(policy?.updateAvailable || reinstall?.reinstallRequired || overTheAir?.updateAvailable),
    currentVersion: APP_VERSION,
    latestVersion: release?.latestVersion ?? APP_VERSION,
    forceUpdate: release?.forceUpdate ?? false,
    // The phone's stores and installer fetch it when it is asked for.
    isHere: true,
    releaseNotes: release?.releaseNotes,
  };
}

/**
 * Returns true or throws, and the order of the tests decides what the user sees. An install that
 * changed nothing and an error worth another try are only reported. Other failures open the
 * download page first: 'Download cancelled' opens no page, while 'No APK available for this
 * channel' does.
 */
async function installPackage(check: ReinstallCheck, { onProgress, beforeInstall }: ApplyOptions): Promise<boolean> {
  const { success, error, versionUnchanged } = await apkUpdateService.downloadAndInstall(
    check,
    onProgress,
    beforeInstall,
  );
  if (success) return true;
  console.warn(`${TAG} The package was not installed:`, error);
  if (versionUnchanged) throw new UserError(error || getInstallDidNotCompleteMessage());
  if (isResumableUpdateError(error)) throw new UserError(error);
  await updateService.openDownloadPage(true);
  throw new UserError(error || CANNOT_INSTALL);
}

/**
 * Returns true only when a restart was asked for. An update that exists but was not made ready
 * sends the user to the download page and gives false.
 */
async function updateOverTheAir(): Promise<boolean> {
  const { updateAvailable, readyToReload } = await updateService.checkAndDownloadUpdate();
  if (readyToReload) {
    // The download took a while, and the next customer may be at the counter by now.
    assertNoSaleBlocksUpdate(false);
    // Has to come before the reload, because nothing after a restart of the app can be relied on
    // to run.
    await signOutBeforeAppUpdate();
    await updateService.reloadApp();
  } else if (updateAvailable) {
    await updateService.openDownloadPage();
  }
  return readyToReload;
}

export class NativeUpdateCoordinator {
  /** The last announcement. A check that finds nothing leaves it. */
  #cached: UpdateInfo | null = null;
  #lastCheckAt = 0;
  /**
   * Lets one check run at a time; the finally in checkForUpdate clears it, so a failed check does
   * not block later ones.
   */
  #isChecking = false;
  readonly #announced = createSignal<UpdateInfo>(TAG);

  /**
   * Goes by the last announcement, so it is false until a check has found something.
   */
  isUpdateCompulsory = (): boolean => this.#cached?.forceUpdate === true;

  async checkForUpdate(force = false): Promise<UpdateInfo> {
    // The time limit applies only once something has been announced. Until then each call asks the
    // sources again, unless a check is running.
    if (!force && this.#cached && !isCheckDue(this.#lastCheckAt)) return this.#cached;
    // Even a forced call does not start a second check. It gets the last announcement, or
    // NO_UPDATE when there is none.
    if (this.#isChecking) return this.#cached ?? NO_UPDATE;
    this.#isChecking = true;
    // Set before the asking, so a check that fails also counts for the time limit.
    this.#lastCheckAt = nowMs();
    try {
      const result = await askAllSources();
      if (result.updateAvailable) {
        this.#cached = result;
        this.#announced.emit(result);
        // Not awaited: the announcement and the result do not wait for the backup.
        void backUpBeforeUpdate(`${TAG} Eager pending-upload backup failed`);
      }
      return result;
    } finally {
      this.#isChecking = false;
    }
  }

  /**
   * A listener that comes late hears the last announcement at once. Each subscription also turns
   * an over-the-air finding into a forced check, whose result reaches listeners through the
   * signal. The returned function must end both, or the checks would go on for a listener that has
   * left.
   */
  onUpdateAvailable(listener: (info: UpdateInfo) => void): () => void {
    if (this.#cached) listener(this.#cached);
    const stopListening = this.#announced.subscribe(listener);
    const stopFollowing = updateService.addUpdateListener(() => this.checkForUpdate(true));
    return () => {
      stopListening();
      stopFollowing();
    };
  }

  /**
   * Combines the over-the-air client's own timer, each return to the foreground, one forced check
   * after the start and a regular interval. The returned function stops all four; calling this
   * twice without it doubles the timers.
   */
  startBackgroundChecks(intervalMs?: number): () => void {
    const check = () => void this.checkForUpdate();
    const stopOverTheAir = updateService.startBackgroundUpdateCheck(intervalMs);
    const stopForeground = onNativeForeground(check);
    const first = setTimeout(() => void this.checkForUpdate(true), FIRST_CHECK_AFTER_MS);
    const interval = setInterval(check, CHECK_EVERY_MS);
    return () => {
      stopOverTheAir();
      stopForeground();
      clearTimeout(first);
      clearInterval(interval);
    };
  }

  /** True when the store, the installer or a restart has taken over. */
  async applyUpdate(options: ApplyOptions = {}): Promise<boolean> {
    // Asked afresh, since the last announcement may be old or may not exist.
    const check = withPolicy(await updateService.checkForReinstall(), await fetchAppReleasePolicy());
    // The over-the-air way is taken only when no new package is needed: not required by the
    // caller, not compulsory and not a reinstall.
    if (!(options.requiredUpdate || this.isUpdateCompulsory() || check.reinstallRequired)) return updateOverTheAir();
    // The store may not have the version yet, and the installer can be refused: whoever comes back must be able to sell.
    const latestVersion = this.#cached?.latestVersion ?? check.latestVersion;
    // Noted before the hand-over, as the installer may replace the app before any later line runs.
    if (latestVersion) noteInstallAsked({ currentVersion: APP_VERSION, latestVersion });
    // The store comes first, so a phone that takes its updates from there never loads the package
    // itself.
    if (updateService.shouldUseStoreUpdates()) return updateService.openStoreUpdatePage();
    if (apkUpdateService.isSupported()) return installPackage({ ...check, reinstallRequired: true }, options);
    // Neither the store nor the installer can help here, so the page is opened and false says that
    // nothing has taken over.
    await updateService.openDownloadPage(true);
    return false;
  }
}

/**
 * One shared instance, so that the last announcement and the running check are common to its
 * callers.
 */
export const nativeUpdateCoordinator = new NativeUpdateCoordinator();
