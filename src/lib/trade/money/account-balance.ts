import { formatCurrency, wholeCents } from '../../money.ts';

/** A customer's balance above 0 is what they owe, below 0 their store credit. The walk-in customer has no account. */
export function readBalance(balanceCents: unknown, hasAccount = true): { dueCents: number; storeCreditCents: number } {
  const cents = hasAccount ? wholeCents(balanceCents) : 0;
  return { dueCents: Math.max(0, cents), storeCreditCents: Math.max(0, 0 - cents) };
}

/** Said to whoever took money for a debt that was gone by then. `backCents` of it went back with the goods since. */
export function moreThanOwed(cents: number, currency: string, backCents = 0): string {
  const excess = `${formatCurrency(cents, currency)} more than was owed`;
  if (backCents === 0) return `${excess}, kept as store credit`;
  if (backCents === cents) return `${excess}, given back since`;
  return `${excess}: ${formatCurrency(backCents, currency)} given back since, the rest kept as store credit`;
}
