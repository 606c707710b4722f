// Payments that the cloud could not square with a sale. A member closes one with a written reason.
import * as v from 'valibot';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { checked, flag, listOf, numericOrNull, textOrNull } from '#services/cloud/reply.ts';

/**
 * Fields that are not named here are kept, as the object is loose. An issue without a text id
 * fails the check.
 */
const Issue = v.looseObject({
  id: v.string(),
  kind: textOrNull,
  sale_id: textOrNull,
  payment_ref: textOrNull,
  amount_cents: numericOrNull,
  summary: textOrNull,
  customer_name: textOrNull,
  created_at: textOrNull,
});

export type ReconciliationIssue = v.InferOutput<typeof Issue>;

export async function listStoreCommerceReconciliationIssues(storeId: string, state = 'open', signal?: AbortSignal) {
  // At most 100 issues are asked for and no further page is fetched, so a longer list is cut off.
  const path = apiPath`/stores/${storeId}/commerce/reconciliation-issues?state=${state}&limit=100`;
  return (await checked(v.looseObject({ issues: listOf(Issue) }), apiClient.get(path, undefined, { signal }))).issues;
}

export const reconciliationIssuesQuery = cloudQuery({
  name: 'sales/reconciliation-issues',
  // The signal is handed on so that a query that is dropped can also abort its request.
  fetch: ({ storeId, state }: { storeId: string; state: string }, signal) =>
    listStoreCommerceReconciliationIssues(storeId, state, signal),
});

export function resolveStoreCommerceReconciliationIssue(resolution: {
  storeId: string;
  issueId: string;
  reason: string;
  idempotencyKey: string;
}) {
  // The store and the issue go into the path alone; the reason and the key stay in the body.
  const { storeId, issueId, ...body } = resolution;
  const path = apiPath`/stores/${storeId}/commerce/reconciliation-issues/${issueId}/resolve`;
  // The key comes from the caller, not from here, so that a retry can carry the same one.
  const reply = apiClient.post(path, body, { 'Idempotency-Key': body.idempotencyKey });
  return checked(v.looseObject({ ok: flag, idempotent: flag, reason: textOrNull }), reply);
}
