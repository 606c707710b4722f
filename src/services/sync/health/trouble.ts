// What keeps this till and its cloud apart while both are there, and since when.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { formatRecentTime } from '#lib/calendar/index.ts';
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { asRecord, firstNumber } from '#lib/values.ts';
import { API_ERROR_REASON, ApiError, NETWORK_WANTS_LOG_IN_CODE } from '#services/cloud/api-error.ts';
import type { CycleFault } from '#services/outbox/cycle-result.ts';
import { type SyncTrouble, useSyncAttentionStore } from '#state/sync-attention-store.ts';

/** A hiccup that the next cycles get over is not worth a sentence over the register. */
const TELL_TROUBLE_AFTER_MS = 10 * MINUTE_MS;

const { NETWORK_TIMEOUT, SERVER_UNREACHABLE } = API_ERROR_REASON;

export const DOES_NOT_ANSWER = 'it does not answer';

export function causeOf(error: unknown): string {
  if (!(error instanceof ApiError)) return 'it sends answers that this till cannot read';
  if (error.reason === NETWORK_TIMEOUT) return 'its answers take too long';
  if (error.statusCode === 429) return 'it is busy and asks this till to wait';
  if (error.statusCode && error.statusCode >= 400) return 'it has a problem of its own';
  if (error.code === NETWORK_WANTS_LOG_IN_CODE) return 'this network may need you to log in first';
  return error.reason === SERVER_UNREACHABLE ? DOES_NOT_ANSWER : 'it sends answers that this till cannot read';
}

export const COULD_NOT_SAVE = 'this till could not save it';
export const MUST_DOWNLOAD = 'the outlet must be downloaded again first';

const keyOf = (storeId: string | null) => `sync:trouble:${storeId ?? ''}`;

async function readTrouble(storeId: string | null): Promise<Pick<SyncTrouble, 'uploadsSince' | 'downloadsSince'>> {
  const stored = asRecord(await getAppState(keyOf(storeId)));
  return { uploadsSince: firstNumber(stored.uploadsSince), downloadsSince: firstNumber(stored.downloadsSince) };
}

/** Call after each cycle that asked the cloud; without a fault the trouble is over. */
export async function noteCycleFault(storeId: string | null, fault: CycleFault | undefined): Promise<void> {
  const attention = useSyncAttentionStore.getState();
  const before = await readTrouble(storeId);
  const trouble = fault && {
    cause: fault.cause,
    uploadsSince: fault.uploads ? (before.uploadsSince ?? nowMs()) : null,
    downloadsSince: fault.downloads ? (before.downloadsSince ?? nowMs()) : null,
  };
  attention.setTrouble(trouble ?? null);
  if (trouble) await setAppState(keyOf(storeId), JSON.stringify(trouble));
  else if (before.uploadsSince || before.downloadsSince) await deleteAppState(keyOf(storeId));
}

/** One sentence for the person at the till: what does not work, since when and why, and what that means for sales. */
export function describeTrouble({ uploadsSince, downloadsSince, cause }: SyncTrouble): string {
  if (uploadsSince && downloadsSince) {
    const since = formatRecentTime(Math.max(uploadsSince, downloadsSince));
    return `Online has not been reached since ${since}: ${cause}. Sales are safe on this till and go up later.`;
  }
  if (downloadsSince)
    return `Nothing new has arrived from online since ${formatRecentTime(downloadsSince)}: ${cause}. Sales still go up.`;
  return `Nothing has gone up since ${formatRecentTime(uploadsSince ?? nowMs())}: ${cause}. Sales are safe on this till.`;
}

/** The same of one cycle, for the list of them. */
export function describeFault({ uploads, downloads, cause }: CycleFault): string {
  if (uploads && downloads) return `Online was not reached: ${cause}.`;
  return `${downloads ? 'Nothing new arrived from online' : 'Nothing went up'}: ${cause}.`;
}

const CLOCK_IS_WRONG_FROM_MS = 5 * MINUTE_MS;

function spanOf(ms: number): string {
  const minutes = Math.round(ms / MINUTE_MS);
  return minutes < 120 ? `${minutes} minutes` : `${Math.round(minutes / 60)} hours`;
}

function describeClock(aheadMs: number | null): string | null {
  if (aheadMs === null || Math.abs(aheadMs) < CLOCK_IS_WRONG_FROM_MS) return null;
  const error = `${spanOf(Math.abs(aheadMs))} ${aheadMs > 0 ? 'ahead' : 'behind'}`;
  return `This device's clock is wrong: it is ${error}. Set it right, or sales get the wrong date.`;
}

/** For the strip over every screen; null while there is nothing to tell. */
export function syncNotice(attention: { trouble: SyncTrouble | null; clockAheadMs: number | null }): string | null {
  const { trouble, clockAheadMs } = attention;
  const clock = describeClock(clockAheadMs);
  if (clock) return clock;
  const since = Math.min(trouble?.uploadsSince ?? Infinity, trouble?.downloadsSince ?? Infinity);
  return trouble && msSince(since) >= TELL_TROUBLE_AFTER_MS ? describeTrouble(trouble) : null;
}
