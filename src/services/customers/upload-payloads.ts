// What sync must know about a customer's upload: whether it removes the customer, and how a clash is settled.
import { firstText, isRecord, type JsonRecord, omit } from '#lib/values.ts';

/**
 * Written into the payload when walk-in customers are merged and compared by
 * isDuplicateDefaultMergePayload, so both must use this constant.
 */
export const DUPLICATE_DEFAULT_MERGE_REASON = 'duplicate_default_customer';

/** Only the cloud computes these. */
export const CUSTOMER_DERIVED_STAT_FIELDS = ['total_purchases_cents', 'total_visits', 'last_purchase_at'];

export const omitCustomerDerivedStats = (row: object): JsonRecord => omit(row, CUSTOMER_DERIVED_STAT_FIELDS);

export const CUSTOMER_MERGED_REVIEW_COPY =
  'This phone number was already saved for another customer at this shop. We combined them into one customer and moved this till’s sales and balance to that record.';

/**
 * Also recognises the wording of the copy above; if that sentence is changed, this pattern must
 * follow.
 */
export const isCustomerMergedReview = (error: string | null | undefined): boolean =>
  /CUSTOMER_MERGED|combined them into one customer/.test(error ?? '');

/**
 * An update or upsert removes the customer when it sets deleted_at or switches is_active off. A
 * payload without is_active does not, since undefined equals none of the three values.
 */
export function isCustomerRemovalPayload(operation: string, payload: JsonRecord): boolean {
  if (operation !== 'update' && operation !== 'upsert') return operation === 'delete';
  return Boolean(payload.deleted_at) || [false, 0, '0'].some((off) => off === payload.is_active);
}

/**
 * Needs both the target and the reason, so a merge for another cause is not taken for this one.
 */
export const isDuplicateDefaultMergePayload = (payload: JsonRecord): boolean =>
  firstText(payload.merge_into_customer_id) !== null && payload.consolidation_reason === DUPLICATE_DEFAULT_MERGE_REASON;

/** The device's edits win; the statistics and the version are the cloud's. */
export function mergeCustomerConflict(
  local: JsonRecord,
  conflict: { server?: unknown; client?: unknown; message?: string | null },
): JsonRecord {
  const server = isRecord(conflict.server) ? conflict.server : null;
  const merged: JsonRecord = { ...local, version: server?.version ?? local.version };
  for (const stat of CUSTOMER_DERIVED_STAT_FIELDS) {
    // A figure that the server did not send is removed, so the device's own count never stands in
    // for it.
    if (server && stat in server) merged[stat] = server[stat];
    else delete merged[stat];
  }
  const { client = null, message = null } = conflict;
  // Both sides are kept whole beside the merged row, to show what was settled.
  return { ...merged, conflict_hint: { strategy: 'client_wins', server, client, message } };
}
