// How far this device's clock is ahead of the cloud's, as the cloud's answers show it.
import { nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { useSyncAttentionStore } from '#stores/sync-attention-store.ts';

/** `time` is the cloud's own, from between the question at `askedAtMs` and now. Of what is possible, the least counts. */
export function noteCloudTime(time: unknown, askedAtMs: number): void {
  const cloudMs = parseTimeMs(time);
  if (cloudMs === null) return;
  const [least, most] = [askedAtMs - cloudMs, nowMs() - cloudMs];
  useSyncAttentionStore.getState().setClockAhead(least > 0 ? least : Math.min(most, 0));
}

const aheadMs = () => useSyncAttentionStore.getState().clockAheadMs ?? 0;

/** False until an answer of the cloud has shown what its clock says. */
export const isClockMeasured = (): boolean => useSyncAttentionStore.getState().clockAheadMs !== null;

export const cloudNowMs = (): number => nowMs() - aheadMs();

/** A time of this device by the cloud's clock, for a call that is answered at once. The outbox is corrected as it is sent. */
export const toCloudTime = (time: string): string => toIso((parseTimeMs(time) ?? nowMs()) - aheadMs());
