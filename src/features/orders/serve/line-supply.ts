/*
 * Works out how much of each ticket line counts as supplied and, from that, how many lines are
 * ready or short.
 */
import { firstNumber } from '#lib/values.ts';
import type { TicketLine } from '#services/sales/fulfillment/tickets/types.ts';
import { isShortOf } from '../supply-line.tsx';

type Line = Pick<TicketLine, 'id' | 'quantity' | 'selectedQuantity' | 'fulfilledSelectedQuantity'>;
export type QuantityOverrides = Readonly<Record<string, number | undefined>>;

export const orderedLineQty = (line: Line): number => firstNumber(line.selectedQuantity, line.quantity) ?? 0;

/**
 * An override wins, even 0. Otherwise null means nothing was recorded and counts as the full
 * order. A recorded 0 on a line of 5 gives 5 while zeroMeansUnset holds, and 0 without it.
 */
export function effectiveFulfilQty(line: Line, override?: number, zeroMeansUnset = true): number {
  const recorded = line.fulfilledSelectedQuantity;
  return override ?? (recorded === null || (recorded === 0 && zeroMeansUnset) ? orderedLineQty(line) : recorded);
}

export function countReadyFulfilLines(
  lines: readonly Line[],
  overrides: QuantityOverrides = {},
  zeroMeansUnset = true,
) {
  const short = lines.filter((line) =>
    isShortOf(effectiveFulfilQty(line, overrides[line.id], zeroMeansUnset), orderedLineQty(line)),
  );
  return { ready: lines.length - short.length, total: lines.length };
}

/**
 * False for a ticket without lines, as 0 ready is not less than 0.
 */
export const isPartialFulfilment = (...args: Parameters<typeof countReadyFulfilLines>): boolean =>
  countReadyFulfilLines(...args).ready < args[0].length;
