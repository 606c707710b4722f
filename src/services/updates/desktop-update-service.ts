// The host downloads a new release by itself. This joins its reports with the release policy, and carries out
// "update now": wait for the download, then have the host install it.
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { MINUTE_MS, nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { clamp, firstText } from '#lib/values.ts';
import type { HostUpdateState } from '#platform/bridge/payloads.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { assertNoSaleBlocksUpdate, backUpBeforeUpdate } from './before-update.ts';
import { CHECK_EVERY_MS, FIRST_CHECK_AFTER_MS, isCheckDue, whenUserReturns } from './check-times.ts';
import { getClientAppVersion, primeClientAppVersion } from './client-version.ts';
import { noteInstallAsked } from './install-attempts.ts';
import { getReinstallPageUrl, openAddress } from './reinstall.ts';
import { type AppReleasePolicy, fetchAppReleasePolicyInTime, isNewerVersion } from './release-policy.ts';
import type { ApplyOptions, UpdateInfo, UpdatePhase } from './types.ts';

const TAG = '[DesktopHostUpdate]';
const CHECKING_TIMEOUT_MS = 40_000;
const DOWNLOAD_TIMEOUT_MS = 15 * MINUTE_MS;
const PROGRESS_EVERY_MS = 250;
/**
 * From here on progress reports are no longer held back, so listeners see the last steps of a
 * download.
 */
const NEARLY_DONE_PERCENT = 99.5;

/** The page signs out and saves the till first. */
const QUIT_TAKES_MS = 30_000;
const CANNOT_INSTALL = 'Could not install the update. Restart the app and try again.';

/**
 * One applyUpdate call that waits for the download. Settling it with a message rejects the wait,
 * and without one resolves it.
 */
interface Waiter {
  onFraction(fraction: number): void;
  settle(error?: string): void;
}

/**
 * Host reports change the state through #hear, checks refresh the policy, and #emitMerged joins
 * the two into one result, which it caches and sends to the listeners. An applyUpdate call waits
 * on the same reports through #waiters, and ends when a report or a timeout settles it.
 */
export class DesktopHostUpdateService {
  #cached: UpdateInfo | null = null;
  #policy: AppReleasePolicy | null = null;
  #policyAskedAt = 0;
  #status: UpdatePhase = 'idle';
  #version?: string;
  #releaseNotes?: string;
  #percent = 0;
  #isDownloaded = false;
  #lastError?: string;
  #progressReportedAt = 0;
  /**
   * The time of the last early backup. Zero makes one due as soon as an update is offered.
   */
  #backedUpAt = 0;
  #checkingTimer?: ReturnType<typeof setTimeout>;
  /** A check that finds the host busy, or no network, does not take it back. */
  #isAnnounced = false;
  /**
   * Set only while an install is being asked for, so that an error report can end that wait early.
   */
  #refuseInstall?: (reason: string) => void;
  readonly #waiters = new Set<Waiter>();
  readonly #reported = createSignal<UpdateInfo>(TAG);

  getCachedResult = (): UpdateInfo | null => this.#cached;

  onUpdateAvailable = (listener: (info: UpdateInfo) => void): (() => void) => {
    // A listener that joins late gets the cached result at once, unless that is idle with nothing
    // to offer.
    if (this.#cached && (this.#cached.updateAvailable || this.#cached.phase !== 'idle')) listener(this.#cached);
    return this.#reported.subscribe(listener);
  };

  /** Returns the function that stops it all. */
  initialize(): () => void {
    primeClientAppVersion();
    // Listening begins before the host is asked, so that the reports of this first check are not
    // missed.
    const stopHearing = getDesktopHostApi()?.onUpdateStatus((report) => this.#hear(report));
    void this.#askHost();
    const stop = new AbortController();
    const check = () => void this.checkForUpdate();
    whenUserReturns(check, stop.signal);
    const interval = setInterval(check, CHECK_EVERY_MS);
    const first = setTimeout(() => void this.checkForUpdate(true), FIRST_CHECK_AFTER_MS);
    return () => {
      stop.abort();
      clearInterval(interval);
      clearTimeout(first);
      clearTimeout(this.#checkingTimer);
      stopHearing?.();
    };
  }

  async checkForUpdate(force = false): Promise<UpdateInfo> {
    if (!force && this.#cached && !isCheckDue(this.#policyAskedAt)) return this.#cached;
    // Not awaited, since the host's findings come as reports to #hear. The result returned here
    // holds the policy and whatever has been reported so far.
    void this.#askHost();
    return this.#emitMerged(force);
  }

  /** False when there is nothing to install. Otherwise the host quits, or this fails. */
  async applyUpdate(options: ApplyOptions = {}): Promise<boolean> {
    // Reads the cached result at each call, so an update that became compulsory during the
    // download passes the second test.
    const assertMayInstall = () => assertNoSaleBlocksUpdate(options.requiredUpdate || this.#cached?.forceUpdate);
    const onFraction = (progress: number) => options.onProgress?.({ progress, downloadedBytes: 0, totalBytes: 0 });
    assertMayInstall();
    if (!this.#isOnItsWay()) {
      onFraction(0);
      const answer = await this.#askHost();
      // An earlier error ends it here only if the host's answer is not ok and nothing is
      // downloaded. Without a known error, the download page is tried next.
      if (!answer?.ok && !this.#isDownloaded && this.#lastError) throw new UserError(this.#lastError);
    }
    // Asked again, because reports that came while the host was answering may have changed the
    // status.
    if (!this.#isOnItsWay()) {
      await this.#offerDownloadPage();
      return false;
    }
    await this.#waitForDownloaded(onFraction);
    await options.beforeInstall?.();
    // A download takes minutes, and the next customer may be at the counter by now.
    assertMayInstall();
    return this.#installDownloadedUpdate();
  }

  /**
   * Has no normal return: either the host quits and takes this page with it, or this throws.
   */
  async #installDownloadedUpdate(): Promise<never> {
    const host = getDesktopHostApi();
    // Noted before the host is asked, because a quit leaves no time for it afterwards.
    noteInstallAsked(this.#mergeResults(await getClientAppVersion()));
    globalThis.__POS_UPDATING__ = true;
    // The resolver must be in place before the host is asked, or an error reported during the
    // request would be lost.
    const refused = new Promise<string>((resolve) => {
      this.#refuseInstall = resolve;
    });
    // No host, or an answer whose ok is false, skips the wait for the quit. An answer without ok
    // counts as asked.
    const install = async () => host && (await host.installUpdate())?.ok !== false;
    const isAsked = await attempt(`${TAG} The host could not install:`, install);
    // Whoever is signed in stays so until the host really quits, which ends this page too.
    const reason = isAsked && (await withTimeoutOr(refused, QUIT_TAKES_MS, ''));
    // The host is still here, so the install was refused or 30 seconds went by. The updating mark
    // is taken back, as the page goes on.
    this.#refuseInstall = undefined;
    globalThis.__POS_UPDATING__ = false;
    void this.#emitMerged();
    throw new UserError(reason ? `${CANNOT_INSTALL} (${reason})` : CANNOT_INSTALL);
  }

  #askHost = () => attempt(`${TAG} The host could not check:`, () => getDesktopHostApi()?.checkForUpdates());

  /**
   * A running check counts as well, so that applyUpdate waits for its outcome and does not ask the
   * host again.
   */
  #isOnItsWay = () => this.#isDownloaded || ['checking', 'available', 'downloading'].includes(this.#status);

  /** When the feed has nothing but the policy calls this release outdated, only a new installer helps. */
  async #offerDownloadPage(): Promise<void> {
    const { currentVersion } = await this.#emitMerged(true);
    const wanted = [this.#policy?.latestVersion, this.#policy?.minSupportedVersion];
    // One newer version is enough. If neither is newer, applyUpdate returns false; otherwise this
    // ends in an error that tells the user what to do next.
    if (!wanted.some((version) => isNewerVersion(version, currentVersion))) return;
    await openAddress(getReinstallPageUrl());
    throw new UserError('Opened the download page in your browser. Install the new version, then reopen the app.');
  }

  async #waitForDownloaded(onFraction: Waiter['onFraction']): Promise<void> {
    if (this.#isDownloaded) return onFraction(1);
    return new Promise((resolve, reject) => {
      const tooLong = 'The update is taking too long. Check your connection and tap Update now again.';
      // The callback may name the waiter before its declaration, because it runs long after that
      // has been assigned.
      const timer = setTimeout(() => waiter.settle(tooLong), DOWNLOAD_TIMEOUT_MS);
      const waiter: Waiter = {
        onFraction,
        settle: (error) => {
          clearTimeout(timer);
          this.#waiters.delete(waiter);
          if (error) reject(new UserError(error));
          else resolve();
        },
      };
      this.#waiters.add(waiter);
      // Joins a download under way at its present state: at 40 percent the first fraction is 0.4.
      onFraction(this.#status === 'downloading' ? this.#percent / 100 : 0);
    });
  }

  #tellProgress(percent: number): void {
    this.#percent = clamp(percent, 0, 100);
    for (const waiter of this.#waiters) waiter.onFraction(this.#percent / 100);
  }

  #settleWaiters(error?: string): void {
    // Waiters delete themselves from the set during this loop, which a Set allows without skipping
    // the others.
    for (const waiter of this.#waiters) waiter.settle(error);
  }

  /**
   * Runs when no report follows "checking" in time. Back at idle, the next applyUpdate asks the
   * host again.
   */
  #giveUpChecking(): void {
    console.warn(`${TAG} Check timed out after 40s; continuing without update info`);
    this.#status = 'idle';
    this.#settleWaiters('Update check timed out. Check your connection and tap Update now again.');
    void this.#emitMerged();
  }

  #hear(report: HostUpdateState): void {
    // "Nothing new" and "error" both become idle. What sets them apart is kept in #lastError and
    // in the message that the waiters get.
    this.#status = report.status === 'not-available' || report.status === 'error' ? 'idle' : report.status;
    if ('version' in report && report.version) this.#version = report.version;
    if ('releaseNotes' in report && report.releaseNotes) this.#releaseNotes = String(report.releaseNotes);
    if (['available', 'downloading', 'downloaded'].includes(report.status)) this.#isAnnounced = true;
    // Any report shows that the host has answered, so the timer ends here, and a new "checking"
    // starts it afresh.
    clearTimeout(this.#checkingTimer);
    switch (report.status) {
      case 'idle':
        return;
      case 'checking':
        this.#checkingTimer = setTimeout(() => this.#giveUpChecking(), CHECKING_TIMEOUT_MS);
        break;
      case 'downloading':
        if (Number.isFinite(report.percent)) this.#tellProgress(report.percent);
        // Waiters have had the new percent by now; listeners are spared it. At 40 percent and 100
        // ms after the last one this returns, but at 99.6 it goes on.
        if (nowMs() - this.#progressReportedAt < PROGRESS_EVERY_MS && this.#percent < NEARLY_DONE_PERCENT) return;
        this.#progressReportedAt = nowMs();
        break;
      case 'downloaded':
        this.#isDownloaded = true;
        this.#lastError = undefined;
        this.#tellProgress(100);
        this.#settleWaiters();
        break;
      case 'error':
        globalThis.__POS_UPDATING__ = false;
        this.#lastError = firstText(report.error) ?? 'Update download failed';
        this.#settleWaiters(this.#lastError);
        // Ends the wait in #installDownloadedUpdate with this reason, instead of after the full 30
        // seconds.
        this.#refuseInstall?.(this.#lastError);
        break;
      case 'not-available':
        this.#isAnnounced = false;
        this.#settleWaiters('No installer update was found. Try again or reinstall from the download page.');
    }
    void this.#emitMerged();
  }

  #mergeResults(currentVersion: string): UpdateInfo {
    const policy = this.#policy;
    // A later check, running or failed, does not undo the download.
    const phase = this.#isDownloaded && ['idle', 'checking'].includes(this.#status) ? 'downloaded' : this.#status;
    // Only the policy can make an update compulsory; a host report never does. With neither a
    // policy nor a reported version, the latest version is the installed one.
    return {
      currentVersion,
      // A policy with nothing newer names the installed version, and the feed may be ahead of it.
      latestVersion: policy?.updateAvailable
        ? policy.latestVersion
        : (this.#version ?? policy?.latestVersion ?? currentVersion),
      updateAvailable: policy?.updateAvailable || this.#isAnnounced || phase === 'downloaded',
      forceUpdate: policy?.forceUpdate ?? false,
      isHere: phase === 'downloaded',
      releaseNotes: policy?.releaseNotes ?? this.#releaseNotes,
      phase,
      downloadPercent: phase === 'downloading' ? this.#percent : undefined,
    };
  }

  async #emitMerged(force = false): Promise<UpdateInfo> {
    const version = await getClientAppVersion();
    if (force || !this.#policy || isCheckDue(this.#policyAskedAt)) {
      // Set before the fetch, so that with a policy at hand the reports arriving meanwhile do not
      // each start another.
      this.#policyAskedAt = nowMs();
      // A null answer keeps the former policy, so a compulsory update stays compulsory through a
      // failed check.
      this.#policy = (await fetchAppReleasePolicyInTime(version)) ?? this.#policy;
    }
    // Merged after the waits above, so that it includes what the host reported during them.
    const result = this.#mergeResults(version);
    this.#cached = result;
    this.#reported.emit(result);
    // Not for every report: a download sends four a second.
    if (result.updateAvailable && isCheckDue(this.#backedUpAt)) {
      // Set before the backup runs, so that the next report does not start a second one.
      this.#backedUpAt = nowMs();
      void backUpBeforeUpdate(`${TAG} Eager pending-upload backup failed`);
    }
    return result;
  }
}

export const desktopHostUpdateService = new DesktopHostUpdateService();
