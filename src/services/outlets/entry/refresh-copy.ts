import { combineAbortSignals } from '#lib/abort.ts';
import { SECOND_MS } from '#lib/time.ts';
import {
  downloadAndBootstrapStore,
  type StoreDownloadOptions,
  type StoreDownloadResult,
} from '#services/sync/download/store/download-store.ts';
import type { DownloadProgress, DownloadStage } from '#services/sync/download/store/progress.ts';

/** Well short of the launch overlay's own limit. */
const PATIENCE_MS = 10 * SECOND_MS;

const OFF_THE_LINE: DownloadStage[] = ['processing', 'importing', 'finalizing', 'completed'];

/**
 * Downloads an outlet that is saved here. Gives up, answering null, when the line is silent or slow: the old copy sells,
 * and what has changed since follows behind it.
 */
export async function refreshUnlessSlow(
  storeId: string,
  options: StoreDownloadOptions,
): Promise<StoreDownloadResult | null> {
  const lateness = new AbortController();
  // An abort alone would not end the wait for a download that somebody else began.
  const givenUp = Promise.withResolvers<null>();
  function giveUp(): void {
    givenUp.resolve(null);
    lateness.abort();
  }
  const timer = setTimeout(giveUp, PATIENCE_MS);

  function onProgress(progress: DownloadProgress): void {
    if (lateness.signal.aborted) return;
    if (OFF_THE_LINE.includes(progress.stage)) clearTimeout(timer);
    options.onProgress?.(progress);
  }

  const signal = combineAbortSignals(options.signal, lateness.signal);
  try {
    return await Promise.race([
      downloadAndBootstrapStore(storeId, { ...options, signal, onProgress }),
      givenUp.promise,
    ]);
  } finally {
    clearTimeout(timer);
  }
}
