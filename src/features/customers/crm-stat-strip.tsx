// The key figures above a list of customers, and of one customer.

import { wholeCents } from '#lib/money.ts';
import { numberText } from '#lib/quantity.ts';
import { moneyFigure, type SalesHistoryStatItem } from '#ui/index.ts';

export { SalesHistoryStatStrip as CrmStatStrip } from '#ui/index.ts';

/**
 * Whether the figure is muted is judged on the same wholeCents value that is shown, so what counts
 * as zero here matches the display.
 */
export function crmMoneyStatItem(key: string, label: string, cents: number, currency: string): SalesHistoryStatItem {
  const muted = wholeCents(cents) === 0;
  return { key, label, ...moneyFigure(wholeCents(cents), currency), muted, emphasize: !muted, flex: 2.25 };
}

export const crmCountStatItem = (key: string, label: string, count: number): SalesHistoryStatItem => ({
  key,
  label,
  value: numberText(count),
  muted: count === 0,
  flex: 1,
});

/**
 * The balance is signed: above zero the customer owes. The label tells the direction and the
 * amount loses its sign, so -500 becomes "Store credit" with 500 cents.
 */
export function customerProfileStatItems(customer: {
  purchasesCents: number;
  creditBalanceCents: number;
  visits: number;
  currency: string;
}): SalesHistoryStatItem[] {
  const { purchasesCents, creditBalanceCents, visits, currency } = customer;
  const owes = creditBalanceCents > 0;
  const credit = crmMoneyStatItem(
    'credit',
    owes ? 'Outstanding' : 'Store credit',
    Math.abs(creditBalanceCents),
    currency,
  );
  // The overrides follow the spreads so that they win. Purchases are never emphasized, and the
  // balance only when it is a debt.
  return [
    {
      ...crmMoneyStatItem('purchases', 'Purchases', purchasesCents, currency),
      emphasize: false,
      heroValue: true,
      flex: 2,
    },
    { ...credit, emphasize: owes, flex: 1.25 },
    { ...crmCountStatItem('visits', 'Visits', visits), flex: 0.75 },
  ];
}
