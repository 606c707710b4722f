// How much of a sale is paid or booked, and where that money goes when the sale changes or is cancelled.
import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { creditRowBalanceAmount, type LedgerAmount } from '#lib/trade/money/ledger-rows.ts';
import { normalizeTransactionPaymentStatus } from '#lib/trade/money/payment-status.ts';
import { statusWord, sumBy } from '#lib/values.ts';

type Cents = number | null | undefined;

type LinkedLedgerRow = LedgerAmount & { id?: string | null };

interface SalePaymentFacts {
  paymentMethod?: string | null;
  paymentStatus?: string | null;
  buyerPaymentStatus?: string | null;
  amountPaidCents?: Cents;
}

export interface LinkedLedgerSummary {
  chargedCents: number;
  balanceCents: number;
}

/**
 * A positive accountDeltaCents makes the customer owe more, a negative one gives credit. At most
 * one of the two parts is above 0, since a total can't both rise and fall.
 */
export interface AccountMove {
  accountDeltaCents: number;
  toDebtCents: number;
  toStoreCreditCents: number;
}

export interface CancelMoneyPlan {
  totalCents: number;
  returnedCents: number;
  owedClearedCents: number;
  storeCreditCents: number;
}

export function resolveCoveredCents(
  sale: SalePaymentFacts & { previousTotalCents?: Cents; chargedLedgerCents?: Cents },
): number {
  const total = nonNegativeCents(sale.previousTotalCents);
  const paid = nonNegativeCents(sale.amountPaidCents);
  // The larger of the two, not the sum, because payments on account go against the same charge:
  // 100 charged with 40 paid is 100 covered, not 140. The whole total stands in only when no
  // ledger figure was given; a figure of 0 is kept.
  if (sale.paymentMethod === 'on_account') return Math.max(paid, nonNegativeCents(sale.chargedLedgerCents ?? total));

  const charged = nonNegativeCents(sale.chargedLedgerCents);
  // Here the charge and the money paid are separate parts, so they add up, capped at the total: 30
  // paid and 80 charged on a sale of 100 cover 100. A total of 0 sets no cap.
  if (sale.paymentMethod === 'cod' && charged > 0) {
    return total > 0 ? Math.min(total, paid + charged) : paid + charged;
  }
  // A recorded amount outranks the status, so 40 paid on a sale marked completed covers 40. The
  // status decides only when no amount is recorded.
  if (paid > 0) return paid;
  const isPaid =
    normalizeTransactionPaymentStatus(sale.paymentStatus) === 'completed' ||
    statusWord(sale.buyerPaymentStatus) === 'paid';
  return isPaid ? total : 0;
}

export function accountMoveForTotalChange(change: {
  previousTotalCents: Cents;
  nextTotalCents: Cents;
  coveredCents: Cents;
}): AccountMove {
  const previous = nonNegativeCents(change.previousTotalCents);
  const next = nonNegativeCents(change.nextTotalCents);
  const covered = nonNegativeCents(change.coveredCents);
  // A sale with nothing covered has not touched the account, so its growth adds no debt. A covered
  // sale that goes from 100 to 130 adds 30.
  const toDebtCents = covered > 0 ? Math.max(0, next - previous) : 0;
  // Only what was covered above the new total comes back. 80 paid of 100 that becomes 60: 20.
  const toStoreCreditCents = Math.max(0, Math.min(covered, previous) - next);
  return { accountDeltaCents: toDebtCents - toStoreCreditCents, toDebtCents, toStoreCreditCents };
}

export function summarizeLinkedLedger(
  rows: readonly (LinkedLedgerRow | null | undefined)[],
  skipIds: Iterable<string> = [],
): LinkedLedgerSummary {
  const skipped = new Set<unknown>(skipIds);
  const counted = rows.filter((row): row is LinkedLedgerRow => !!row && !skipped.has(row.id));
  // Charges are summed with their sign, so a negative adjustment lowers chargedCents. balanceCents
  // takes in every counted row, payments too.
  const charges = counted.filter((row) => ['debit', 'adjustment'].includes(statusWord(row.type)));
  return {
    chargedCents: sumBy(charges, (row) => wholeCents(row.amount_cents)),
    balanceCents: sumBy(counted, (row) => wholeCents(creditRowBalanceAmount(row))),
  };
}

/**
 * A cancelled sale's covered money first clears what is still owed on it; the rest becomes store credit. Of 100 on
 * account with 40 paid, 60 is cleared and 40 becomes credit.
 */
export function planCancelMoney(
  sale: SalePaymentFacts & { ledgerRows: readonly LinkedLedgerRow[]; totalCents?: Cents },
): CancelMoneyPlan {
  // chargedCents is handed on as a number even when there are no charges, so resolveCoveredCents
  // doesn't assume the full total for a sale on account.
  const { chargedCents, balanceCents } = summarizeLinkedLedger(sale.ledgerRows);
  const covered = resolveCoveredCents({
    ...sale,
    previousTotalCents: sale.totalCents,
    chargedLedgerCents: chargedCents,
  });
  const totalCents = nonNegativeCents(sale.totalCents ?? covered);
  const returnedCents = Math.min(covered, totalCents);
  // A linked balance below 0 clears nothing. A cash sale of 100, paid in full and without ledger
  // rows, has nothing owed on it, so all 100 becomes store credit.
  const owedClearedCents = Math.min(returnedCents, Math.max(0, balanceCents));
  return { totalCents, returnedCents, owedClearedCents, storeCreditCents: returnedCents - owedClearedCents };
}
