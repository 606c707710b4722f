// The key figures above a list of customers, and of one customer.

import { wholeCents } from '#lib/money.ts';
import { numberText } from '#lib/quantity.ts';
import { moneyFigure, type PageStat } from '#ui/index.ts';

/**
 * The fields of moneyFigure are spread into the stat beside the label, and it is given the
 * wholeCents result, not the raw amount.
 */
export const crmMoneyStatItem = (label: string, cents: number, currency: string): PageStat => ({
  label,
  ...moneyFigure(wholeCents(cents), currency),
});

export const crmCountStatItem = (label: string, count: number): PageStat => ({ label, value: numberText(count) });

/**
 * A balance of 1200 reads "Outstanding" and one of -1200 "Store credit", both with 1200 cents.
 * Zero falls under "Store credit" as well.
 */
export function customerProfileStatItems(customer: {
  purchasesCents: number;
  creditBalanceCents: number;
  visits: number;
  currency: string;
}): PageStat[] {
  const { purchasesCents, creditBalanceCents, visits, currency } = customer;
  return [
    crmMoneyStatItem('Purchases', purchasesCents, currency),
    crmMoneyStatItem(creditBalanceCents > 0 ? 'Outstanding' : 'Store credit', Math.abs(creditBalanceCents), currency),
    crmCountStatItem('Visits', visits),
  ];
}
