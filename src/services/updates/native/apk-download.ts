// One download of a package. It pauses while the app is away, and leaves its partial file to the next one if it fails.
import { attempt, attemptSync } from '#lib/attempt.ts';
import { msSince, nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { clamp, errorMessage } from '#lib/values.ts';
import { type AppState, type ResumableDownload, requireNativePlatform, type SavedDownload } from '#platform/native.ts';
import type { UpdateProgress } from '../types.ts';
import {
  type ApkUpdateResult,
  assertUsableDownloadedApk,
  failure,
  files,
  prepareDownloadFile,
  removeFiles,
  removeResumeSnapshot,
  TAG,
  writeResumeSnapshot,
} from './apk-files.ts';
import {
  type ApkIdentity,
  bytesToResumeData,
  isTransientDownloadInterruption,
  readResumeData,
  resolveDirectApkUrl,
} from './apk-resume.ts';

const INTERRUPTED = 'The download was interrupted. Try again, and it goes on where it stopped.';

const SNAPSHOT_EVERY_MS = 2000;
export const DOWNLOAD_CANCELLED = 'Download cancelled';

export type ApkDownloadProgress = UpdateProgress;
export type ApkDownloadPhase = 'idle' | 'downloading' | 'paused' | 'error';

export interface ApkDownloadStatus {
  phase: ApkDownloadPhase;
  progress: ApkDownloadProgress | null;
}

interface ApkDownloadOptions extends ApkIdentity {
  url: string;
  onStatus(status: ApkDownloadStatus): void;
  onProgress?(progress: ApkDownloadProgress): void;
}

type Transfer = ReturnType<ResumableDownload['start']>;

const isInForeground = () => requireNativePlatform().getAppState() === 'active';

/**
 * run waits for #completion, which #settle resolves with the first outcome: a finished transfer,
 * an error in the foreground, or a cancel. App state changes pause and resume the transfer in
 * between. Once settled, no transfer begins and no snapshot is written.
 */
export class ApkDownload {
  #phase: ApkDownloadPhase = 'downloading';
  #progress: ApkDownloadProgress | null = null;
  #url: string;
  #handle?: ResumableDownload;
  /** The transfer that runs. One that was paused may still end, and is then no longer this. */
  #transfer?: Transfer;
  /**
   * Set while a pause is still saving the partial file, during which resume does nothing.
   */
  #pauseOperation?: Promise<void>;
  #snapshotWrittenAt = 0;
  #isSettled = false;
  #cancelRequested = false;
  readonly #options: ApkDownloadOptions;
  /** Stays open across pauses. */
  readonly #completion = Promise.withResolvers<{ uri?: string; error?: unknown }>();

  constructor(options: ApkDownloadOptions) {
    this.#options = options;
    this.#url = options.url;
  }

  get isCancelled(): boolean {
    return this.#cancelRequested;
  }

  async run(): Promise<ApkUpdateResult> {
    this.#setPhase('downloading');
    // Listening begins before the link is looked up, so that leaving the app during the lookup
    // already holds the transfer back.
    const stopListening = requireNativePlatform().onAppState((state) => this.#handleAppStateChange(state));
    const result = await this.#fetchPackage().catch((error) => {
      const isTransient = isTransientDownloadInterruption(error);
      (isTransient ? console.warn : console.error)(`${TAG} Download error:`, error);
      return failure(errorMessage(error, isTransient ? INTERRUPTED : 'Download failed'));
    });
    stopListening();
    // A cancel settles without a file, which #fetchPackage takes for a failure. This answer
    // replaces that one, and no error phase is sent.
    if (this.#cancelRequested) return failure(DOWNLOAD_CANCELLED);
    this.#setPhase(result.success ? 'idle' : 'error');
    return result;
  }

  resume(): void {
    // A call that comes while the pause is still saving is dropped here; #pause calls again when
    // it is done, if the app is active.
    if (this.#isSettled || this.#phase !== 'paused' || this.#pauseOperation) return;
    this.#setPhase('downloading');
    // Until there is a handle the link is being looked up, and the transfer begins after that.
    if (this.#handle) void this.#watch(this.#handle.resume());
  }

  async cancel(): Promise<void> {
    this.#cancelRequested = true;
    // Settled before the handle is cancelled, so that late reports write no snapshot and a late
    // error cannot change the outcome.
    this.#settle({});
    try {
      await this.#handle?.cancel();
    } catch (error) {
      console.warn(`${TAG} Failed to cancel APK download`, error);
      // The second way to stop the transfer, before its file is removed below.
      await this.#pauseHandle();
    }
    removeResumeSnapshot(this.#options.channel);
    await removeFiles('Failed to remove cancelled APK file', this.#options.filePath);
  }

  async #fetchPackage(): Promise<ApkUpdateResult> {
    await this.#begin();
    // An error arrives as a value and is thrown here, where run can catch it.
    const { uri, error } = await this.#completion.promise;
    if (error) throw error;
    if (!uri) return failure('Download failed - no file returned');
    if (!(await files().info(uri)).exists) return failure('Downloaded file not found');
    const result = await assertUsableDownloadedApk(uri, this.#options.channel, this.#progress?.totalBytes);
    // Removed for an unusable package too, so that the next download does not go on from it.
    removeResumeSnapshot(this.#options.channel);
    if (result.success) console.info(`${TAG} APK downloaded successfully:`, uri);
    return result;
  }

  async #begin(): Promise<void> {
    this.#url = await resolveDirectApkUrl(this.#url);
    // A cancel may come during either wait in this method. Without the two tests a transfer would
    // begin after it.
    if (this.#isSettled) return;
    const resumeData = await prepareDownloadFile(this.#options);
    if (this.#isSettled) return;
    this.#handle = files().createDownload(this.#stateAt(resumeData), (written, total) => this.#report(written, total));
    // Left while the link was looked up: the transfer begins when the app is back.
    if (this.#phase === 'paused') return;
    void this.#watch(resumeData ? this.#handle.resume() : this.#handle.start());
  }

  async #watch(transfer: Transfer): Promise<void> {
    this.#transfer = transfer;
    try {
      const result = await transfer;
      // A transfer that was paused but still delivered its file counts. One that ends without a
      // file counts only while it is the current one, or each pause would look like a failed
      // download.
      if (result?.uri || this.#transfer === transfer) this.#settle({ uri: result?.uri });
    } catch (error) {
      if (this.#transfer === transfer) await this.#markDownloadError(error);
    }
  }

  /** The system cuts the line of an app in the background: there an error is only a pause. */
  async #markDownloadError(error: unknown): Promise<void> {
    if (this.#isSettled) return;
    if (!isInForeground()) return this.#pause();
    // The partial must be saved before settling, because #snapshot writes nothing afterwards.
    await this.#keepPartial();
    this.#settle({ error: error ?? new UserError('Download failed') });
  }

  #handleAppStateChange(state: AppState): void {
    if (state === 'active') this.resume();
    else this.#pause();
  }

  #pause(): void {
    if (this.#isSettled || this.#phase === 'paused') return;
    // Cleared before the handle is paused, so that #watch ignores the end or the error that the
    // pause brings about.
    this.#transfer = undefined;
    this.#setPhase('paused');
    this.#pauseOperation = this.#keepPartial().then(() => {
      this.#pauseOperation = undefined;
      // The app may have come back while the partial was being saved, when resume still refused.
      if (isInForeground()) this.resume();
    });
  }

  #pauseHandle = () =>
    attempt(`${TAG} Failed to pause APK download; keeping partial`, async () => {
      // When the pause yields no state, the handle is asked for what it can save.
      return (await this.#handle?.pause()) ?? this.#handle?.savable();
    });

  async #keepPartial(): Promise<void> {
    // Until there is a handle, the file on disk may be another version's.
    if (!this.#handle) return;
    const state = await this.#pauseHandle();
    // Without a state from the handle, the size of the file on disk tells how far the download
    // came.
    if (!state) return this.#persistPartialOffset();
    this.#snapshot({ ...state, resumeData: readResumeData(state.resumeData, this.#progress?.downloadedBytes) });
  }

  async #persistPartialOffset(): Promise<void> {
    const file = await attempt(`${TAG} Failed to create APK resume snapshot`, () =>
      files().info(this.#options.filePath),
    );
    this.#snapshot(this.#stateAt(bytesToResumeData(file?.size ?? 0)));
  }

  #stateAt(resumeData?: string): SavedDownload {
    return { url: this.#url, fileUri: this.#options.filePath, options: {}, resumeData };
  }

  #snapshot(state: SavedDownload): void {
    if (state.resumeData && !this.#isSettled) writeResumeSnapshot(this.#options, state);
  }

  #report(downloadedBytes: number, totalBytes: number): void {
    if (this.#isSettled) return;
    // 30 of 120 bytes gives 0.25. A total of zero or less gives 0, and a count beyond the total
    // stays at 1.
    const progress = {
      totalBytes,
      downloadedBytes,
      progress: totalBytes > 0 ? clamp(downloadedBytes / totalBytes, 0, 1) : 0,
    };
    this.#progress = progress;
    // The phase stays the same; setting it again sends the new numbers to onStatus.
    this.#setPhase(this.#phase);
    // A listener that throws is kept from disturbing the transfer.
    attemptSync(`${TAG} Download progress listener failed`, () => this.#options.onProgress?.(progress));
    // The first report with bytes writes a snapshot at once, since the time starts at zero; later
    // ones wait two seconds.
    if (downloadedBytes <= 0 || msSince(this.#snapshotWrittenAt) < SNAPSHOT_EVERY_MS) return;
    this.#snapshotWrittenAt = nowMs();
    // Made from the byte count alone, without pausing, so that a process that ends suddenly leaves
    // a recent snapshot.
    this.#snapshot(this.#stateAt(bytesToResumeData(downloadedBytes)));
  }

  #setPhase(phase: ApkDownloadPhase): void {
    this.#phase = phase;
    this.#options.onStatus({ phase, progress: this.#progress });
  }

  #settle(outcome: { uri?: string; error?: unknown }): void {
    this.#isSettled = true;
    // A promise resolves once, so the first outcome stands and later calls change nothing.
    this.#completion.resolve(outcome);
  }
}
