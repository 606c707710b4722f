// How a balance is said in lists: "Owes", "Credit" or "Settled".
import { formatCurrency, wholeCents } from '#lib/money.ts';

type Balance = number | null | undefined;

export function customerListBalanceKind(balance: Balance): 'owes' | 'credit' | 'settled' {
  if (wholeCents(balance) === 0) return 'settled';
  return wholeCents(balance) > 0 ? 'owes' : 'credit';
}

/** Beside "Credit", which leaves open whose it is. */
export const SHOP_OWES = 'the shop owes';

const TONES = { owes: 'warning', credit: 'success', settled: 'neutral' } as const;

export const customerListStatusTone = (balance: Balance) => TONES[customerListBalanceKind(balance)];

export const customerBalancePillLabel = (balance: Balance, currencyCode: string): string =>
  `${wholeCents(balance) > 0 ? 'Owes' : 'Credit'} ${formatCurrency(Math.abs(wholeCents(balance)), currencyCode)}`;
