/*
 * Gathers what the device knows of its own sync into plain objects for display. Open queue rows
 * are read in one query, then matched with local facts and a search for another version, and each
 * becomes one item with its words and its prospects. The pull side combines stored times with a
 * signal that the caller passes in. `getOwnerSyncStatusSnapshot` runs these readers together with
 * the summary, the audit and the diagnostics, and its result is what the share text is built from.
 */
import type { LocalDb } from '#db/types.ts';
// What the sync screens show: what waits to go up, what is known of what comes down, and the last cycles.

import { getAppStateValues } from '#db/app-state-values.ts';
import { withLocalDb } from '#db/connection.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isCustomerRemovalPayload } from '#services/customers/upload-payloads.ts';
import { getProcessingDiagnostics } from '#services/outbox/reclaim.ts';
import { SQL_NEEDS_REVIEW, SQL_OPEN } from '#services/outbox/rules.ts';
import {
  SYNC_STATE_KEYS as KEYS,
  lastPullAtKeyForStore,
  lastSuccessfulSyncAtKeyForStore,
} from '#services/outbox/state-keys.ts';
import { getSummary } from '#services/outbox/summary.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import {
  type Decider,
  groupByChange,
  SQL_CHANGE_ID,
  SQL_SALE_ID,
  sqlIsOfOtherBusiness,
} from '#services/outbox/whole-changes.ts';
import { countUnconfirmedLocalOrphans } from '#services/sales/transactions/outbox-sweep.ts';
import { findOtherVersion } from '../review/review-list.ts';
import { listRecentSyncActivity } from './audit.ts';
import { type QueuedFacts, summarizeQueuedChange } from './change-summary.ts';
import { inDeviceWords } from './device-words.ts';
import { lookUpQueuedFacts } from './queued-facts.ts';
import {
  blockedUploadCopy,
  explainStoppedUpload,
  outboundWillUpload,
  plainLanguagePushError,
} from './stopped-uploads.ts';

/**
 * A queue row with the three columns that the query computes. SQLite has no booleans, so
 * `needs_review` arrives as a number.
 */
type OpenRow = OutboxRow & { change_id: string; sale_id: string | null; needs_review: number };

function toOutboundItem(row: OpenRow, isDisputed: boolean, facts?: QueuedFacts) {
  const payload = asRecord(row.payload);
  const summary = summarizeQueuedChange(row.entity_type, row.operation, payload, facts);
  // The facts from which the explanations below are worked out, with the error still raw. A row
  // that is being sent counts as uploading whatever its attempts say. `neverArrived` needs a
  // create, no other version found, and no error that speaks of another device.
  const described = {
    entityType: row.entity_type,
    operation: row.operation,
    syncStatus: row.sync_status,
    pushAttempts: row.push_attempts,
    retryPolicyReason: row.retry_policy_reason,
    lastError: row.last_error,
    willUpload:
      row.sync_status === 'processing' ||
      outboundWillUpload(row.sync_status, row.retry_policy_reason, row.push_attempts),
    customerRemoval: row.entity_type === 'customers' && isCustomerRemovalPayload(row.operation, payload),
    neverArrived: row.operation === 'create' && !isDisputed && !/another device/i.test(row.last_error ?? ''),
  };
  const plainError = plainLanguagePushError(row.last_error, row.retry_policy_reason);
  // The words for a blocked upload go before the general wording of the error.
  const detail = [summary.detail, blockedUploadCopy(described) ?? plainError].filter(Boolean).join('\n');
  // Fields after the spread win: `lastError` becomes wording for the screen, and the raw text
  // moves to `rawError`. `hold` is worked out from `described`, so it still sees the raw error.
  return {
    ...described,
    id: row.id,
    entityId: row.entity_id,
    changeId: row.change_id,
    /** The sale that it belongs to. */
    saleId: row.sale_id,
    /** It waits for a person, so it is listed with the questions and not with the uploads. */
    needsReview: row.needs_review === 1,
    /** Sending it would replace another version that is saved online. */
    isDisputed,
    entityLabel: summary.title,
    detail: inDeviceWords(detail) || null,
    retryCount: row.retry_count,
    lastError: inDeviceWords(plainError ?? row.last_error ?? '') || null,
    rawError: row.last_error,
    createdAt: row.created_at,
    updatedHint: summary.detail,
    hold: explainStoppedUpload(described),
  };
}

export type OutboundStatusItem = ReturnType<typeof toOutboundItem>;

export async function listOutboundStatusItems(
  limit = 100,
  decider?: Decider,
  db?: LocalDb,
): Promise<{ items: OutboundStatusItem[]; truncated: boolean }> {
  const [isOfOthers, params] = sqlIsOfOtherBusiness(decider);
  // Failed rows come first, then those being sent, then the rest, each group by rowid. One row
  // more than the limit is fetched to learn whether the list goes on.
  const sql = `SELECT *, ${SQL_CHANGE_ID} AS change_id, ${SQL_SALE_ID} AS sale_id, ${SQL_NEEDS_REVIEW} AS needs_review FROM sync_queue WHERE ${SQL_OPEN} AND NOT ${isOfOthers}
    ORDER BY CASE sync_status WHEN 'failed' THEN 0 WHEN 'processing' THEN 1 ELSE 2 END, rowid LIMIT ${limit + 1}`;
  const rows = await withLocalDb((db) => db.all<OpenRow>(sql, params), db);
  // `splice` takes the extra row out of `rows` and hands it back: with a limit of 2 and 3 rows
  // read, 2 stay and `truncated` is true. It has to run before the lookups, which work on the rows
  // that are left.
  const truncated = rows.splice(limit).length > 0;
  const facts = await lookUpQueuedFacts(rows, db);
  const disputed = await withLocalDb((db) => Promise.all(rows.map((row) => findOtherVersion(row, db))), db);
  // Facts and disputes are in the order of the rows, so the index ties them together.
  return { items: rows.map((row, index) => toOutboundItem(row, disputed[index] !== null, facts[index])), truncated };
}

/** The uploads that need nobody, one for each change. */
export const uploadsUnderWay = (outbound: OutboundStatusItem[]): OutboundStatusItem[] =>
  groupByChange(outbound).flatMap(([first, ...others]) =>
    first && ![first, ...others].some(({ needsReview }) => needsReview) ? first : [],
  );

/** The sales that exist only on this device: of one outlet, or of all. */
export async function sumUnsentSales(
  storeId: string | null,
  decider?: Decider,
  db?: LocalDb,
): Promise<{ count: number; cents: number }> {
  const [isOfOthers, params] = sqlIsOfOtherBusiness(decider);
  // The part after the colon is the sale's id: in `store-1:t1` the colon is at 8 and `substr`
  // starts at 9, giving `t1`. Without a colon `instr` is 0 and the whole id is taken. A null
  // outlet compares `store_id` with itself, which lifts the filter. The plus sign keeps SQLite
  // from using an index for that term, and `total` gives 0 where `sum` would give null.
  const sql = `SELECT COUNT(*) AS count, total(total_cents) AS cents FROM transactions
    WHERE total_cents >= 0 AND id IN (
      SELECT substr(entity_id, instr(entity_id, ':') + 1) FROM sync_queue
      WHERE ${SQL_OPEN} AND entity_type = 'transactions' AND operation = 'create' AND NOT ${isOfOthers})
    AND +store_id = COALESCE(?, store_id)`;
  // The outlet is bound last, as its placeholder stands last in the SQL.
  return (
    (await withLocalDb((db) => db.first<{ count: number; cents: number }>(sql, [...params, storeId]), db)) ?? {
      count: 0,
      cents: 0,
    }
  );
}

export interface PullSignal {
  hasPendingPullSignal?: boolean;
  pendingPullReason?: string | null;
  pendingPullMessage?: string | null;
}

const MAY_BE_BEHIND =
  'This device may be behind the server. Tap Sync now, or open Quick Fix if a device update is required.';
const CANNOT_LIST =
  'This device cannot list every online change that has not arrived yet. After Sync now, waiting downloads clear when the last successful sync time updates.';

export async function getPullStatusSnapshot(
  { hasPendingPullSignal = false, pendingPullReason = null, pendingPullMessage = null }: PullSignal = {},
  db?: LocalDb,
) {
  // If the store can't be read, this goes on as if there were none, with the keys that belong to
  // no outlet.
  const storeId = await secureStorage.getCurrentStoreId().catch(() => null);
  const pullKey = storeId ? lastPullAtKeyForStore(storeId) : KEYS.LAST_PULL_AT;
  const successKey = storeId ? lastSuccessfulSyncAtKeyForStore(storeId) : KEYS.LAST_SUCCESSFUL_SYNC_AT;
  // The general keys are read in the same call, because they stand in below when the outlet has no
  // time of its own.
  const state = await getAppStateValues([pullKey, successKey, ...Object.values(KEYS)], db);
  return {
    lastPullAt: state[pullKey] ?? state[KEYS.LAST_PULL_AT] ?? null,
    lastSuccessfulSyncAt: state[successKey] ?? state[KEYS.LAST_SUCCESSFUL_SYNC_AT] ?? null,
    lastPushAt: state[KEYS.LAST_PUSH_AT] ?? null,
    lastPushStatus: state[KEYS.LAST_PUSH_STATUS] ?? null,
    lastFailureMessage: state[KEYS.LAST_FAILURE_REASON] ?? null,
    lastFailureAt: state[KEYS.LAST_FAILURE_AT] ?? null,
    hasPendingPullSignal,
    pendingPullReason,
    pendingPullMessage,
    note: hasPendingPullSignal ? pendingPullMessage || MAY_BE_BEHIND : CANNOT_LIST,
  };
}

/** With what this person may see of the uploads; without one, with all. */
export async function getOwnerSyncStatusSnapshot(signal?: PullSignal, decider?: Decider, db?: LocalDb) {
  // The readers run side by side, and if one of them rejects, so does the whole snapshot. An
  // undefined limit keeps the default, which is 100 for the uploads.
  const [summary, outbound, activity, pull, processingDiagnostics, unconfirmedLocalOrphans] = await Promise.all([
    getSummary(db),
    listOutboundStatusItems(undefined, decider, db),
    listRecentSyncActivity(undefined, db),
    getPullStatusSnapshot(signal, db),
    getProcessingDiagnostics(db),
    countUnconfirmedLocalOrphans(db),
  ]);
  return {
    summary,
    outbound: outbound.items,
    outboundTruncated: outbound.truncated,
    pull,
    activity,
    generatedAt: nowIso(),
    processingDiagnostics,
    unconfirmedLocalOrphans,
  };
}

export type OwnerSyncStatus = Awaited<ReturnType<typeof getOwnerSyncStatusSnapshot>>;
