import { combineAbortSignals } from '#lib/abort.ts';
import { SECOND_MS } from '#lib/time.ts';
import {
  downloadAndBootstrapStore,
  type StoreDownloadOptions,
  type StoreDownloadResult,
} from '#services/sync/download/store/download-store.ts';
import type { DownloadProgress, DownloadStage } from '#services/sync/download/store/progress.ts';

/** Well short of the launch overlay's own limit. */
const SILENCE_MS = 10 * SECOND_MS;

const OFF_THE_LINE: DownloadStage[] = ['processing', 'importing', 'finalizing', 'completed'];

/** Downloads an outlet that is saved here. Gives up, answering null, when nothing arrives: the old copy will do. */
export async function refreshUnlessSilent(
  storeId: string,
  options: StoreDownloadOptions,
): Promise<StoreDownloadResult | null> {
  const silence = new AbortController();
  // An abort alone would not end the wait for a download that somebody else began.
  const givenUp = Promise.withResolvers<null>();
  function giveUp(): void {
    givenUp.resolve(null);
    silence.abort();
  }
  let timer = setTimeout(giveUp, SILENCE_MS);

  function onProgress(progress: DownloadProgress): void {
    if (silence.signal.aborted) return;
    if (progress.bytes || OFF_THE_LINE.includes(progress.stage)) clearTimeout(timer);
    if (progress.bytes) timer = setTimeout(giveUp, SILENCE_MS);
    options.onProgress?.(progress);
  }

  const signal = combineAbortSignals(options.signal, silence.signal);
  try {
    return await Promise.race([
      downloadAndBootstrapStore(storeId, { ...options, signal, onProgress }),
      givenUp.promise,
    ]);
  } finally {
    clearTimeout(timer);
  }
}
