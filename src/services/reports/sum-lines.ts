// Sums that are written out, so that anybody can lead one figure to another with paper and pencil.
import type { DaySums } from './commercial-book.ts';

export interface SumLine {
  label: string;
  /** What comes on top or, below zero, off. */
  cents: number;
  /** What it makes so far. */
  isTotal?: boolean;
}

/** How every such sum begins, on every page. */
export const soldLines = ({
  soldCents,
  returnedCents,
}: Record<'soldCents' | 'returnedCents', number>): [SumLine, SumLine, SumLine] => [
  { label: 'Sold', cents: soldCents },
  { label: 'Returned', cents: 0 - returnedCents },
  { label: 'Net', cents: soldCents - returnedCents, isTotal: true },
];

/** From what was sold to what the home leads with. */
export const dayLines = (sums: DaySums): SumLine[] => [
  ...soldLines(sums),
  { label: 'Nothing paid yet', cents: 0 - sums.unpaidCents },
  { label: 'Sales with a payment', cents: sums.paidCents, isTotal: true },
];

const startingSmall = (label: string): string => label.charAt(0).toLowerCase() + label.slice(1);

/** "Sold 10 − returned 2 = net 8". Leaves out what adds nothing and a total that nothing has changed. Of one figure alone there is nothing to tell. */
export function sumText(lines: readonly SumLine[], money: (cents: number) => string): string {
  const [first, ...steps] = lines.filter(({ cents, isTotal }, index) => index === 0 || isTotal || cents !== 0);
  const told = steps.filter(({ isTotal }, index) => !isTotal || (index > 0 && !steps[index - 1]?.isTotal));
  if (!first || told.length === 0) return '';
  return [
    `${first.label}\u00a0${money(first.cents)}`,
    ...told.map(({ label, cents, isTotal }) => {
      const sign = isTotal ? '=' : cents > 0 ? '+' : '−';
      return `${sign}\u00a0${startingSmall(label)}\u00a0${money(isTotal ? cents : Math.abs(cents))}`;
    }),
  ].join(' ');
}
