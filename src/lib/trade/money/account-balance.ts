import { formatCurrency, wholeCents } from '../../money.ts';

/** A customer's balance above 0 is what they owe, below 0 their store credit. The walk-in customer has no account. */
export function readBalance(balanceCents: unknown, hasAccount = true): { dueCents: number; storeCreditCents: number } {
  const cents = hasAccount ? wholeCents(balanceCents) : 0;
  return { dueCents: Math.max(0, cents), storeCreditCents: Math.max(0, 0 - cents) };
}

/** Said to whoever took money for a debt that was gone by then. */
export const moreThanOwed = (cents: number, currency: string): string =>
  `${formatCurrency(cents, currency)} more than was owed, kept as store credit`;
