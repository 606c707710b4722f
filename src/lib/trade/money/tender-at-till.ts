// What a sale was paid with when it was rung up. The movements of money and what goes back of it both begin with that.
import { asRecord, clamp, firstNumber, isFlagOn, sumBy } from '../../values.ts';
import { isCausedBy } from './ledger-cause.ts';
import type { LedgerEntry } from './ledger-rows.ts';
import { CLEARS_LATER, PAID_LATER } from './payment-methods.ts';

/** By how much the order was changed since it was rung up: that difference is on the account. */
export const changedCents = (rows: readonly LedgerEntry[]): number =>
  sumBy(rows, (row) => (isCausedBy(row, 'order_changed') ? Number(row.amount_cents) : 0));

interface TillSale {
  total_cents: number;
  payment_method: string | null;
  payment_status: string | null;
  metadata: unknown;
}

/** The rest of a part payment is owed, and so is a cheque until it clears. */
export const mayOweRest = ({ payment_method, metadata }: Pick<TillSale, 'payment_method' | 'metadata'>): boolean =>
  isFlagOn(asRecord(metadata).isPartial) || CLEARS_LATER.includes(payment_method);

/**
 * How a sale was paid when it was rung up. A cheque counts once it clears; until then only the cash that came with it
 * does. What is sold on account or on delivery is paid later, by rows of its own.
 *
 * `account`: the sale's rows on it, where the sale may have been changed since. 100 paid and then cut to 60 brought 100.
 */
export function tenderAtTill(sale: TillSale, account: readonly LedgerEntry[] = []) {
  const { payment_method, payment_status } = sale;
  const details = asRecord(sale.metadata);
  const total = Math.max(0, sale.total_cents - changedCents(account));
  const creditCents = clamp(firstNumber(details.creditApplied) ?? 0, 0, total);
  const due = total - creditCents;
  const clearsLater = CLEARS_LATER.includes(payment_method);
  const given = firstNumber(details.splitCashReceivedCents, details.amountReceivedCents, details.amountReceived) ?? 0;
  const handedOver = mayOweRest(sale) ? given : due;
  const isChequeAlone = clearsLater && handedOver >= due;
  const isPaidLater = PAID_LATER.includes(payment_method) || payment_status === 'pending';
  return { creditCents, moneyCents: isPaidLater || isChequeAlone ? 0 : clamp(handedOver, 0, due) };
}

/** What a new sale says of its money, until more comes in for it. */
export function paidWhenRungUp(sale: TillSale) {
  const { creditCents, moneyCents } = tenderAtTill(sale);
  const coveredCents = creditCents + moneyCents;
  const owesRest = mayOweRest(sale) && coveredCents < sale.total_cents;
  if (sale.payment_status !== 'pending' && !owesRest)
    return { buyer_payment_status: 'paid', amount_paid_cents: sale.total_cents };
  const unpaid = sale.payment_method === 'cod' ? 'unpaid' : 'pending';
  return { buyer_payment_status: coveredCents > 0 ? 'partially_paid' : unpaid, amount_paid_cents: moneyCents };
}
