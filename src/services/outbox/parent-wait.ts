// A change whose parent has not reached the cloud is retried, and goes to Review if the parent never arrives.
import type { LocalDb } from '#db/types.ts';
import { DAY_MS, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { asRecord, isRecord, omit } from '#lib/values.ts';
import { DETAILS_BEFORE, LOCAL_BEFORE, VOID_OF } from './edit-payload.ts';
import { markFailed, patchOutboxRows, withOutboxWrite } from './marks.ts';
import { getOutboxRow } from './queries.ts';

export const ALLOCATION_PARENT_MISSING_SINCE_KEY = 'local_parent_missing_since';
export const ALLOCATION_PARENT_REVIEW_MESSAGE = "Needs review: the payment it belonged to couldn't be found.";

const MAX_RETRIES = 20;
const MAX_WAIT_MS = DAY_MS;

interface ParentWait {
  now?: number;
  forcePark?: boolean;
  parkMessage?: string;
  /** The parent is in this outbox too. Nobody can decide anything before it has gone up, so the wait has not begun. */
  parentIsUnsent?: boolean;
}

export function markAllocationParentMissing(
  id: string,
  waitMessage: string,
  {
    now = nowMs(),
    forcePark = false,
    parkMessage = ALLOCATION_PARENT_REVIEW_MESSAGE,
    parentIsUnsent = false,
  }: ParentWait = {},
  db?: LocalDb,
): Promise<'parked' | 'retry'> {
  return withOutboxWrite(async (db) => {
    const row = await getOutboxRow(id, db);
    if (!row) return 'retry';
    const payload = asRecord(row.payload);
    const since = (!parentIsUnsent && parseTimeMs(payload[ALLOCATION_PARENT_MISSING_SINCE_KEY])) || now;
    const retry_count = parentIsUnsent ? 0 : row.retry_count;
    const park = forcePark || retry_count >= MAX_RETRIES || now - since >= MAX_WAIT_MS;
    const stamped = JSON.stringify({ ...payload, [ALLOCATION_PARENT_MISSING_SINCE_KEY]: toIso(since) });
    const push_attempts = row.push_attempts + Number(park);
    await patchOutboxRows(id, { payload: stamped, push_attempts, retry_count }, db);
    const retryPolicyReason = park ? 'needs_review' : 'waiting_for_parent';
    await markFailed(id, park ? parkMessage : waitMessage, { retryPolicyReason, lastConflictAt: toIso(now) }, db);
    return park ? 'parked' : 'retry';
  }, db);
}

/** The payload without what only this device needs to know. */
export const withoutLocalQueueKeys = (payload: unknown): unknown =>
  isRecord(payload)
    ? omit(payload, [ALLOCATION_PARENT_MISSING_SINCE_KEY, LOCAL_BEFORE, DETAILS_BEFORE, VOID_OF])
    : payload;
