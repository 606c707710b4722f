// The update of a phone app that did not come from a store: back up, download, sign out, install.
import { createSignal } from '#lib/signal.ts';
import { firstText } from '#lib/values.ts';
import { acknowledge, confirm, hideActionSheet, showAlert } from '#platform/alerts.ts';
import { getNativePlatform } from '#platform/native.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import { backUpBeforeUpdate } from '../before-update.ts';
import {
  fetchManifestEntry,
  getApiApkDownloadUrl,
  getDownloadHost,
  getUpdateChannel,
  type UpdateChannel,
} from '../channel.ts';
import type { ReinstallCheck } from '../reinstall.ts';
import type { ApplyOptions } from '../types.ts';
import {
  ApkDownload,
  type ApkDownloadPhase,
  type ApkDownloadProgress,
  type ApkDownloadStatus,
  DOWNLOAD_CANCELLED,
} from './apk-download.ts';
import { type ApkUpdateResult, downloadPathOf, failure, TAG } from './apk-files.ts';
import { installApk, verifyInstallApplied } from './apk-installer.ts';
import { normaliseVersion } from './apk-resume.ts';

type OnProgress = (progress: ApkDownloadProgress) => void;

const isAbsolute = (url: string) => /^https?:\/\//i.test(url);

/**
 * Goes from the most specific source to the least: a full address, a path on the download host,
 * the manifest entry, and last the API address for the same channel. Given text that is neither a
 * full address nor starts with a slash is passed over for the manifest.
 */
async function findPackageUrl(downloadUrl: string | undefined, channel: UpdateChannel): Promise<string | null> {
  const host = getDownloadHost(channel);
  const given = firstText(downloadUrl) ?? '';
  if (isAbsolute(given)) return given;
  if (given.startsWith('/')) return host + given;

  const { key, entry } = await fetchManifestEntry(channel);
  const listed = firstText(entry.apkUrl);
  // Both 'a.apk' and '/a.apk' become the host, one slash and a.apk.
  if (listed) return isAbsolute(listed) ? listed : `${host}/${listed.replace(/^\//, '')}`;
  console.warn(`${TAG} No exact-channel APK URL for ${key}; refusing production fallback`);
  return host ? getApiApkDownloadUrl(channel) : null;
}

export class ApkUpdateService {
  #status: ApkDownloadStatus = { phase: 'idle', progress: null };
  /**
   * Holds the download that owns the file. Later calls join its outcome, and a cancelled one stays
   * here until its clean-up is done.
   */
  #active: { download: ApkDownload; outcome: Promise<ApkUpdateResult> } | null = null;
  /**
   * Counts presses of cancel, so that downloadAndInstall can notice one made while no download
   * existed.
   */
  #cancels = 0;
  readonly #changed = createSignal<ApkDownloadStatus>(TAG);

  isSupported = (): boolean => getNativePlatform() !== null;
  getDownloadPhase = (): ApkDownloadPhase => this.#status.phase;
  installApk = installApk;

  /** The listener hears the present status at once. */
  subscribeDownloadStatus(listener: (status: ApkDownloadStatus) => void): () => void {
    listener(this.#status);
    return this.#changed.subscribe(listener);
  }

  /**
   * An arrow field, because it is handed to ApkDownload as a bare callback. The status is stored
   * before it is sent, so a listener that asks for the phase gets the new one.
   */
  #publish = (status: ApkDownloadStatus): void => {
    this.#status = status;
    this.#changed.emit(status);
  };

  /** A second call joins the download that is under way. */
  async downloadApk(url: string, channel: string, onProgress?: OnProgress, version?: string): Promise<ApkUpdateResult> {
    if (!this.isSupported()) return failure('APK updates only supported on Android');
    // Must come before the join: the outcome of a cancelled download is of no use to a new caller,
    // and its file is still being removed.
    if (this.#active?.download.isCancelled) return failure('Download already in progress');
    if (this.#active) {
      // Joining also wakes a paused download. The url, version and onProgress of the joining call
      // are not used.
      this.#active.download.resume();
      return this.#active.outcome;
    }
    const filePath = downloadPathOf(channel);
    if (!filePath) {
      this.#publish({ phase: 'error', progress: null });
      return failure('APK storage is unavailable');
    }
    const targetVersion = normaliseVersion(version);
    const download = new ApkDownload({ url, channel, filePath, targetVersion, onProgress, onStatus: this.#publish });
    const outcome = download.run().finally(() => {
      // A cancel keeps the place until its file is gone.
      if (!download.isCancelled) this.#active = null;
    });
    // No await comes between the look at #active and this line, so two calls in a row cannot both
    // start writing the same file.
    this.#active = { download, outcome };
    return outcome;
  }

  async cancelDownload(): Promise<void> {
    // Counted even when nothing is active, since an update may still be in its backup or looking
    // for its address.
    this.#cancels++;
    // A second press leaves the clean-up and the idle status to the first call, which is still
    // waiting.
    if (this.#active?.download.isCancelled) return;
    await this.#active?.download.cancel();
    this.#active = null;
    this.#publish({ phase: 'idle', progress: null });
  }

  async downloadAndInstall(
    check: ReinstallCheck,
    onProgress?: OnProgress,
    beforeInstall?: ApplyOptions['beforeInstall'],
  ): Promise<ApkUpdateResult> {
    // Read before the first await; a different count after the backup and the search means cancel
    // was pressed meanwhile.
    const cancels = this.#cancels;
    await backUpBeforeUpdate(`${TAG} Pending-upload backup failed; continuing with download:`);
    const channel = getUpdateChannel();
    const url = await findPackageUrl(check.downloadUrl, channel);
    // Cancel can be pressed before there is a download to stop.
    if (this.#cancels !== cancels) return failure(DOWNLOAD_CANCELLED);
    if (!url) return failure('No APK available for this channel');
    console.info(`${TAG} Downloading from:`, url);
    const download = await this.downloadApk(url, channel, onProgress, check.latestVersion);
    // Failures carry no filePath, so a failed or cancelled download ends here, before anyone is
    // signed out.
    if (!download.filePath) return download;
    await beforeInstall?.();
    // Signing out waits until the package is checked and on the phone, and must come before the
    // installer, which may replace the running app.
    await signOutBeforeAppUpdate();
    const install = await installApk(download.filePath);
    // An opened installer is not yet an installed update, so the installed version has the last
    // word.
    return install.success ? verifyInstallApplied(check.latestVersion) : install;
  }

  async promptAndUpdate(check: ReinstallCheck): Promise<void> {
    const message = `A new version (${check.latestVersion}) is available with important changes.\n\n${check.releaseNotes}`;
    if (!(await confirm('📲 Update Required', message, { confirmText: 'Update Now', cancelText: 'Later' }))) return;
    showAlert('Downloading Update', 'Please wait while the update downloads...');
    // Progress is a fraction: 0.4 is logged as 40%.
    const { success, error } = await this.downloadAndInstall(check, ({ progress }) =>
      console.info(`Download progress: ${Math.round(progress * 100)}%`),
    );
    if (success) hideActionSheet();
    else await acknowledge('Update Failed', error || 'Could not download update. Please try again.');
  }
}

/**
 * One shared instance, so that callers join the same download and see the same status.
 */
export const apkUpdateService = new ApkUpdateService();
