// What came in with a sale and what has gone back of it, by its movements. Whoever asks is about to write more of them, so
// they are worked out from the rows at hand and not read from the table.
import { sumBy } from '../../values.ts';
import { type MoneyFacts, type Movement, movementsOf } from './movements.ts';
import { type Refunds, refundsOf, UNDECIDED } from './refunds.ts';
import type { tenderAtTill } from './tender-at-till.ts';

export interface MoneySoFar {
  /** Handed over when it was rung up, and the store credit that was spent with it. */
  tender: ReturnType<typeof tenderAtTill>;
  /** Paid by the shop's card terminal, for an order that stood on no account. */
  terminalCents: number;
  /** By the ways of its returns. What waits until a person decides is among them, as that. */
  refunds: Refunds[];
}

/**
 * The sale counts as it was sold, even if it has been called off since. `returns`: those that stand. Cash that was handed
 * over twice is left out, for it has a case of its own.
 */
export function moneySoFar({ sale, returns, entries }: MoneyFacts): MoneySoFar {
  const sold = sale && { ...sale, outcome: null };
  const movements = movementsOf({ sale: sold, returns, entries });
  const wentBack = movements.filter(({ kind, isAgain, entry_id }) => kind === 'refund' && !isAgain && !entry_id);
  const paidBy = (isMeant: (row: Movement) => boolean) =>
    sumBy(movements, (row) => (row.kind === 'sale' && !row.isAgain && isMeant(row) ? row.cents : 0));
  return {
    tender: {
      creditCents: paidBy(({ place }) => place === 'account'),
      moneyCents: paidBy(({ place }) => place !== 'account'),
    },
    terminalCents: sumBy(movements, ({ part, cents }) => (part === 'terminal' ? cents : 0)),
    refunds: [
      ...wentBack.map(({ tender, cents }) => ({ [tender]: 0 - cents })),
      ...returns.map((row) => ({ [UNDECIDED]: refundsOf(row)[UNDECIDED] ?? 0 })),
    ],
  };
}
