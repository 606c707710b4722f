// How much of a sale is covered, by money and by store credit, and how much is still owed.
import { nonNegativeCents } from '#lib/money.ts';
import { asRecord, statusWord } from '#lib/values.ts';

export const PART_PAID_MONEY_LABEL = 'Partial';

type Cents = number | null | undefined;
type Text = string | null | undefined;

export interface SaleMoney {
  buyerPaymentStatus?: Text;
  totalCents?: Cents;
  amountPaidCents?: Cents;
  creditAppliedCents?: Cents;
}

export const isPartPaidMoneyLabel = (label: Text): boolean => label?.trim() === PART_PAID_MONEY_LABEL;

/**
 * The camel-case key wins whenever it is neither null nor undefined, so a creditApplied of 0 hides
 * any credit_applied.
 */
export function creditAppliedCentsFromMetadata(metadata: unknown): number {
  const { creditApplied, credit_applied } = asRecord(metadata);
  return nonNegativeCents(creditApplied ?? credit_applied);
}

/**
 * Capped at the total: 8000 paid and 3000 credit on a sale of 10000 cover 10000, not 11000.
 * saleBalanceDueCents relies on that cap to stay at zero or above.
 */
export const saleCoveredCents = (total: Cents, paid: Cents, creditApplied?: Cents): number =>
  Math.min(nonNegativeCents(total), nonNegativeCents(paid) + nonNegativeCents(creditApplied));

export const saleBalanceDueCents = (total: Cents, paid: Cents, creditApplied?: Cents): number =>
  nonNegativeCents(total) - saleCoveredCents(total, paid, creditApplied);

/**
 * A buyer status of 'paid' outranks the sums. Otherwise the cover must lie strictly between: 4000
 * of 10000 is part paid, 0 and 10000 are not.
 */
export function isSalePartPaid(sale: SaleMoney): boolean {
  const covered = saleCoveredCents(sale.totalCents, sale.amountPaidCents, sale.creditAppliedCents);
  return statusWord(sale.buyerPaymentStatus) !== 'paid' && covered > 0 && covered < nonNegativeCents(sale.totalCents);
}
