// The share of a payment that the cloud will not put on an order stays with the customer as credit.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { attempt } from '#lib/attempt.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { markSynced } from '#services/outbox/marks.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import type { PushResult } from './types.ts';

const SELF_RESOLVING_CODES = ['ALLOCATION_OVER_ORDER', 'ALLOCATION_ORDER_CANCELLED', 'ALLOCATION_OVER_PAYMENT'];
/**
 * Parked rows are found by their stored error text, so these must match last_error to the letter.
 */
const SELF_RESOLVING_MESSAGES = [
  'Allocation exceeds order remaining balance',
  'Order is cancelled or voided',
  'Total allocated exceeds payment amount',
  'The customer has no store credit left for this order',
];

/**
 * The order of the checks decides. With the reason allocation_rejected and the code
 * ALLOCATION_OVER_ORDER the result is auto_credit, but retriable turns it into retry, and a
 * server_row into review. Null means that the answer is a success or no matter for this function.
 */
export function classifyAllocationRefusal(result: PushResult): 'retry' | 'auto_credit' | 'review' | null {
  if (result.success === true) return null;
  if (result.retriable === true) return 'retry';
  const rejected = result.reason === 'allocation_rejected';
  if (rejected && !result.server_row && SELF_RESOLVING_CODES.includes(String(result.code))) return 'auto_credit';
  return rejected || result.needs_review === true ? 'review' : null;
}

/** False when the allocation could not be reversed; its row then stays in Review. */
export async function closeRefusedAllocation({ id, entity_type, entity_id, operation }: OutboxRow): Promise<boolean> {
  // Any entity type other than these two is reversed as a payment balance allocation.
  const reverse =
    {
      payment_allocations: outboxHooks.reconcilePaymentAllocationAfterPushReject,
      use_credit_allocations: outboxHooks.reconcileUseCreditAfterPushReject,
    }[entity_type] ?? outboxHooks.reconcilePaymentBalanceAllocationAfterPushReject;
  const closed = await attempt('[syncService] refused allocation auto-close failed; left for review', async () => {
    // The reversal goes first: if it throws, markSynced is not reached and the row stays open.
    await reverse(entity_id, { operation });
    await markSynced(id);
    return true;
  });
  return closed === true;
}

/**
 * Returns how many were closed. Without a storeId, COALESCE compares store_id with itself, so the
 * outlets are not told apart.
 */
export async function autoResolveRefusedAllocationCreates(storeId: string | null = null): Promise<number> {
  const parked = await selectOutboxRows(
    `entity_type IN ('payment_allocations', 'use_credit_allocations') AND operation = 'create' AND sync_status = 'failed'
     AND retry_policy_reason = 'needs_review' AND last_error IN ${SQL_LIST}
     AND EXISTS (SELECT 1 FROM payment_allocations WHERE id = sync_queue.entity_id AND store_id = COALESCE(?2, store_id)
       UNION ALL SELECT 1 FROM use_credit_allocations WHERE id = sync_queue.entity_id AND store_id = COALESCE(?2, store_id))`,
    [listOf(SELF_RESOLVING_MESSAGES), storeId],
  );
  let closed = 0;
  // One at a time, and a failure does not stop the rest: of three parked rows with one that can't
  // be reversed, the count is 2.
  for (const row of parked) closed += Number(await closeRefusedAllocation(row));
  return closed;
}
