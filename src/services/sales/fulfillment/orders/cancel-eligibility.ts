// Whether an order may be cancelled, and by whom.

import { wholeCents } from '#lib/money.ts';
import { PAID_BACK } from '#lib/trade/money/payment-status.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { knownStage, NOT_REQUIRED } from '#lib/trade/orders/fulfillment-stage.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { isWalkInCustomerName } from '#lib/trade/people/walk-in.ts';
import { statusWord } from '#lib/values.ts';
import type { SalesRecord } from '../../records/types.ts';

type Refusal =
  | 'already_cancelled'
  | 'not_in_queue'
  | 'delivered'
  | 'processing_started'
  | 'paid'
  | 'payment_state'
  | 'paid_no_customer';

/**
 * `moneyTaken` is set on one path only, where a counter sale to a named customer is cancelled
 * after money may have come in.
 */
export type CancelEligibility = { eligible: true; moneyTaken?: true } | { eligible: false; reason: Refusal };

/**
 * An id alone is not enough: an order with a customer id but a walk-in name has no named customer.
 */
export const isNamedCustomerOf = (order: Pick<SalesRecord, 'customerId' | 'customerName'>): boolean =>
  !!order.customerId && !isWalkInCustomerName(order.customerName);

const refuse = (reason: Refusal) => ({ eligible: false, reason }) as const;

/**
 * The first check that matches gives the reason, with the stage looked at before the money, so a
 * delivered order still in escrow is refused as `delivered`, not `paid`.
 */
export function evaluateOrderCancelEligibility(
  order: SalesRecord,
  { jobRole }: { jobRole?: string | null } = {},
): CancelEligibility {
  const status = statusWord(order.fulfillmentStatus, 'placed');
  const stage = knownStage(status);
  if (CALLED_OFF.includes(status)) return refuse('already_cancelled');
  if (status === NOT_REQUIRED || order.saleChannel === 'unknown') return refuse('not_in_queue');
  if (stage === 'delivered') return refuse('delivered');
  const isManaging = OWNER_OR_MANAGER.includes(jobRole);
  // Without a `jobRole` this check is skipped. With one, only an owner or manager gets past
  // `placed`, and then only at a known stage: an unknown stage word is refused even to them.
  if (jobRole && stage !== 'placed' && !(isManaging && stage)) return refuse('processing_started');
  if (statusWord(order.escrowStatus) === 'held_in_escrow') return refuse('paid');

  const hasNoFunds = order.storeFundsState === 'unpaid' || order.storeFundsState === 'not_applicable';
  // All four signs must agree that no money came in. An unpaid counter order with 500 cents
  // received skips this branch and is judged below as one with money taken.
  if (hasNoFunds && !order.buyerPaid && !order.storeFundsReceived && wholeCents(order.amountReceivedCents) <= 0)
    return order.paymentStatus === 'pending' ? { eligible: true } : refuse('payment_state');
  if (order.saleChannel !== 'pos' || !(hasNoFunds || order.storeFundsState === 'paid_out')) return refuse('paid');
  if (order.paymentStatus === 'failed' || PAID_BACK.includes(order.paymentStatus)) return refuse('payment_state');
  if (!isNamedCustomerOf(order)) return refuse('paid_no_customer');
  return { eligible: true, moneyTaken: true };
}
