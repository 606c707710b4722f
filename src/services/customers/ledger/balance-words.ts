// How a balance is said in lists: "Owes", "Credit" or "Settled".
import { formatCurrency, nonNegativeCents, wholeCents } from '#lib/money.ts';
import { sumBy } from '#lib/values.ts';
import { storeCreditCents } from '../collecting/payment-rules.ts';

type Balance = number | null | undefined;

export function customerListBalanceKind(balance: Balance): 'owes' | 'credit' | 'settled' {
  if (wholeCents(balance) === 0) return 'settled';
  return wholeCents(balance) > 0 ? 'owes' : 'credit';
}

const TONES = { owes: 'warning', credit: 'success', settled: 'neutral' } as const;

export const customerListStatusTone = (balance: Balance) => TONES[customerListBalanceKind(balance)];

export const customerBalancePillLabel = (balance: Balance, currencyCode: string): string =>
  `${wholeCents(balance) > 0 ? 'Owes' : 'Credit'} ${formatCurrency(Math.abs(wholeCents(balance)), currencyCode)}`;

/** @public */
export const customerListStatusLabel = (balance: Balance, currencyCode: string): string =>
  wholeCents(balance) === 0 ? 'Settled' : customerBalancePillLabel(balance, currencyCode);

/** @public */
export const summarizeCustomerListBalances = (customers: readonly { credit_balance_cents?: Balance }[]) => ({
  owingCount: customers.filter((customer) => wholeCents(customer.credit_balance_cents) > 0).length,
  dueCents: sumBy(customers, (customer) => nonNegativeCents(customer.credit_balance_cents)),
  creditCents: sumBy(customers, (customer) => storeCreditCents(customer.credit_balance_cents)),
});
