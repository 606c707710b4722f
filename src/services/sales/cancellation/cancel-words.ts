// What the cashier reads before and after a cancellation.
import { asRecord, errorMessage, firstText } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { partOffDebt } from '../money-back/words.ts';

/**
 * Both limits are allowed lengths, counted after the spaces at the ends are gone: " ok " has 2
 * characters and is refused, "late" passes.
 */
export const ORDER_CANCEL_REASON_MIN = 3;
export const ORDER_CANCEL_REASON_MAX = 200;

export interface CancelResult {
  alreadyCancelled: boolean;
  queued: boolean;
  waitingForConnection: boolean;
}

export interface CancelMoney {
  /** What the cancellation takes off the account: the next two together. */
  returnedCents: number;
  owedClearedCents: number;
  storeCreditCents: number;
  /** Not taken to the bank yet, so the customer gets it back. */
  chequeCents: number;
  /**
   * What the customer owes besides this order. partOffDebt needs it to tell how much of the store
   * credit goes towards that debt.
   */
  otherDebtCents?: number;
  /** Afterwards. */
  owesCents?: number;
}

type FormatMoney = (cents: number) => string;

export function validateCancelReason(text: string): { ok: true; reason: string } | { ok: false; message: string } {
  const reason = text.trim();
  if (reason.length < ORDER_CANCEL_REASON_MIN)
    return { ok: false, message: `Give a reason (at least ${ORDER_CANCEL_REASON_MIN} characters).` };
  if (reason.length > ORDER_CANCEL_REASON_MAX)
    return { ok: false, message: `Keep the reason under ${ORDER_CANCEL_REASON_MAX} characters.` };
  return { ok: true, reason };
}

/**
 * The keys are the codes that the cloud sends and that cancelHere uses itself. Codes arrive as
 * unknown, and a Map simply finds nothing for undefined, false or a word such as "constructor",
 * which a plain object would answer.
 */
const REFUSALS = new Map<unknown, string>(
  Object.entries({
    PAID_CANCEL_REQUIRES_REFUND:
      'This order has been paid. Paid orders are not cancelled — return or refund it instead.',
    PAID_CANCEL_NEEDS_CUSTOMER:
      'This paid order has no named customer to hold store credit. Use Order Returns instead.',
    CANCEL_FULFILLMENT_STARTED:
      'This booking can no longer be cancelled after fulfillment starts. Ask a manager to cancel it.',
    DELIVERED_USE_RETURNS: 'This order was already delivered. Use Order Returns for a delivered sale.',
    SALE_VOIDED: 'This sale was voided. It is already closed — cancel is not needed.',
  }),
);

export const orderCancelRefusalMessage = (code: unknown): string | null => REFUSALS.get(code) ?? null;

/**
 * An error that is no ApiError makes the lookup key false, which has no entry, so errorMessage
 * words it.
 */
export const describeOrderCancelFailure = (error: unknown): string =>
  orderCancelRefusalMessage(error instanceof ApiError && asRecord(error.payload).code) ??
  errorMessage(error, 'Could not cancel this order.');

export const GIVE_CHEQUE_BACK = 'Give the cheque back.';

export function cancelMoneyLines(plan: CancelMoney | null, money: FormatMoney, customerName?: string | null) {
  // Without a plan, or with nothing to give back, both parts are null and there is nothing to
  // show.
  if (!plan || plan.returnedCents <= 0) return { headline: null, detail: null };
  const name = firstText(customerName) ?? 'the customer';
  const cleared = money(plan.owedClearedCents);
  // When no store credit arises, the cleared debt is the news and takes the headline. Otherwise
  // the credit does, and the debt moves to the detail: 3000 of credit with 2000 owed gives one
  // line for each.
  if (plan.storeCreditCents <= 0)
    return { headline: `${cleared} ${name} owed for this order is cleared`, detail: null };
  return {
    headline: `${money(plan.storeCreditCents)} goes to ${name}'s store credit`,
    detail: plan.owedClearedCents > 0 ? `${cleared} they still owed for this order is also cleared.` : null,
  };
}

export function orderCancelledToastMessage(result: CancelResult, plan: CancelMoney | null, money: FormatMoney) {
  // An order cancelled earlier gets no word about money, since this call moved none.
  if (result.alreadyCancelled) return 'Order was already cancelled';
  // A null plan counts as zeros, which leaves the bare "Order cancelled." and, where it applies,
  // the note on syncing.
  const { storeCreditCents = 0, owedClearedCents = 0, chequeCents = 0 } = plan ?? {};
  const paysDebt = partOffDebt(storeCreditCents, plan?.otherDebtCents, money);
  // Parts that do not apply are false or empty and drop out before the join. While the
  // cancellation waits for a connection the credit "goes" and has not yet gone, because the cloud
  // books it.
  return [
    'Order cancelled.',
    storeCreditCents > 0 &&
      `${money(storeCreditCents)} ${result.waitingForConnection ? 'goes' : 'went'} to store credit.`,
    paysDebt && `${paysDebt}.`,
    owedClearedCents > 0 && `${money(owedClearedCents)} owed for it is cleared.`,
    chequeCents > 0 && GIVE_CHEQUE_BACK,
    result.waitingForConnection && 'It will sync when online.',
  ]
    .filter(Boolean)
    .join(' ');
}
