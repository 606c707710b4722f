// The sums behind agreed prices, in whole cents.
import { clamp, sumBy } from '#lib/values.ts';
import { computeUnitMargin } from '#services/catalog/units/unit-economics.ts';
import { cartLineTotalCents } from './cart/totals.ts';

export interface PricingLine {
  id: string;
  quantity: number;
  unitPriceCents: number;
}

/** Null where the cost is unknown, and at a price of nothing. */
export const marginPercent = (priceCents: number, costCents: number | null): number | null =>
  computeUnitMargin(priceCents, costCents)?.marginPct ?? null;

export const isBelowCost = (priceCents: number, costCents: number | null): boolean =>
  costCents !== null && priceCents < costCents;

export const givenAwayCents = (priorCents: number, agreedCents: number, quantity: number): number =>
  quantity > 0 ? Math.max(0, Math.round((priorCents - agreedCents) * quantity)) : 0;

const lineTotal = ({ quantity, unitPriceCents }: PricingLine): number =>
  cartLineTotalCents({ quantity, price_cents: unitPriceCents });

/** New unit prices by line id. It only lowers; what rounding leaves over goes to the largest line. */
export function spreadTargetTotalAcrossLines(
  lines: readonly PricingLine[],
  targetCents: number,
): Record<string, number> {
  const total = sumBy(lines, lineTotal);
  const pricesOf = (priced: readonly PricingLine[]) =>
    Object.fromEntries(priced.map((line) => [line.id, line.unitPriceCents]));
  if (!(targetCents > 0 && targetCents < total)) return pricesOf(lines);

  const lowered = lines.map((line) => {
    const share = Math.round(lineTotal(line) * (targetCents / total));
    return line.quantity > 0 ? { ...line, unitPriceCents: Math.round(share / line.quantity) } : line;
  });
  const largest = lines.reduce((most, line) => (lineTotal(line) > lineTotal(most) ? line : most));
  const correction = Math.round((targetCents - sumBy(lowered, lineTotal)) / largest.quantity);
  const prices = pricesOf(lowered);
  return { ...prices, [largest.id]: Math.max(0, (prices[largest.id] ?? 0) + correction) };
}

/** The least change of unit prices first. Three tins and two packs make one pesewa more by one up and one down. */
const STEPS = [0, 1, -1, 2, -2, 3, -3];

/** 0, -1, 1, -2, 2 and so on, as long as they are nearer to 0 than `limit`. */
function* nearestTo0(limit: number): Generator<number> {
  for (let far = 0; far < Math.abs(limit); far++) yield* far === 0 ? [0] : [-far, far];
}

/**
 * As `spreadTargetTotalAcrossLines`, and what that misses goes to a line that is sold once, or to others that can take it.
 * None costs more than before. Where no prices make that total, they make the nearest.
 */
export function pricesForTotal(lines: readonly PricingLine[], targetCents: number): Record<string, number> {
  const prices = spreadTargetTotalAcrossLines(lines, targetCents);
  if (!(targetCents > 0 && targetCents < sumBy(lines, lineTotal))) return prices;
  for (const line of lines) prices[line.id] = Math.min(line.unitPriceCents, prices[line.id] ?? 0);
  const totalAt = (line: PricingLine, unitPriceCents = prices[line.id] ?? 0) => lineTotal({ ...line, unitPriceCents });
  const missed = targetCents - sumBy(lines, (line) => totalAt(line));
  const takers = lines.filter(({ quantity }) => quantity > 0);
  takers.sort((a, b) => Number(b.quantity === 1) - Number(a.quantity === 1) || a.quantity - b.quantity);
  // More lines hardly make another total, and this runs at each key.
  takers.splice(10);

  /** The line's price at which it comes to so many cents more, where there is one. */
  const priceFor = (line: PricingLine, moreCents: number): number | null => {
    const total = totalAt(line) + moreCents;
    const cents = Math.round(total / line.quantity);
    return cents >= 0 && cents <= line.unitPriceCents && totalAt(line, cents) === total ? cents : null;
  };
  for (const off of nearestTo0(missed))
    for (const step of STEPS)
      for (const first of takers) {
        const one = (prices[first.id] ?? 0) + step;
        if (one < 0 || one > first.unitPriceCents) continue;
        const left = missed + off - (totalAt(first, one) - totalAt(first));
        for (const second of takers) {
          const other = step === 0 || first !== second ? priceFor(second, left) : null;
          if (other !== null) return { ...prices, [first.id]: one, [second.id]: other };
        }
      }
  return prices;
}

/** Typed unit prices by line id. Null is a field without a digit. */
export type PriceDrafts = Record<string, number | null>;

/** A slip of the finger leaves the line as it is; only a typed 0 gives it away. */
export const mergePriceDraftsIntoLines = (lines: readonly PricingLine[], drafts: PriceDrafts): PricingLine[] =>
  lines.map((line) => ({ ...line, unitPriceCents: drafts[line.id] ?? line.unitPriceCents }));

/** The target lies over the typed prices, so that each of its digits starts from them afresh. */
export interface Bargain {
  drafts: PriceDrafts;
  targetCents: number | null;
}

export interface AgreedLine extends PricingLine {
  /** What no unit price comes to, such as three tins for 20.00. */
  totalCents: number | null;
}

export const agreedLineCents = (line: AgreedLine): number => line.totalCents ?? lineTotal(line);

/** The lines as they would be agreed. What unit prices miss a target by is in a line's own total, so that it is paid to the pesewa. */
export function agreedLines(lines: readonly AgreedLine[], { drafts, targetCents }: Bargain): AgreedLine[] {
  const typed = mergePriceDraftsIntoLines(lines, drafts).map((line, at) => ({
    ...line,
    totalCents: line.unitPriceCents === lines[at]?.unitPriceCents ? lines[at].totalCents : null,
  }));
  if (!targetCents || targetCents >= sumBy(typed, agreedLineCents)) return typed;
  const prices = pricesForTotal(typed, targetCents);
  const priced = typed.map((line) => ({ ...line, unitPriceCents: prices[line.id] ?? line.unitPriceCents }));
  let missed = targetCents - sumBy(priced, lineTotal);
  return priced.map((line, at) => {
    const before = lineTotal(line);
    const totalCents = clamp(before + missed, 0, agreedLineCents(typed[at] ?? line));
    if (totalCents === before) return { ...line, totalCents: null };
    missed -= totalCents - before;
    return { ...line, unitPriceCents: Math.round(totalCents / line.quantity), totalCents };
  });
}

/** From the cost up to the public price. */
export function agreedPriceSliderBounds(publicCents: number, costCents: number | null) {
  const maxCents = Math.max(0, Math.round(publicCents));
  return { minCents: Math.min(maxCents, Math.max(0, Math.round(costCents ?? 0))), maxCents };
}
