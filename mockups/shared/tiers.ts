// Volume prices: from which quantity a lower price applies, and how the next one is proposed.
import { whole } from './numbers.ts';

export type DiscountMode = 'percent' | 'fixed';

export interface Tier {
  id: number;
  min: number;
  price: number;
}

let made = 0;
export const newTier = (min: number, price: number): Tier => ({ id: ++made, min, price });

export const floorOf = (moq: string): number => Math.max(1, whole(moq));

/**
 * With MOQ 1 the first tier starts at 2, and the next ones at 4 and 6, since the first minimum is
 * also the step.
 */
export const nextTierMin = (tiers: readonly Tier[], moq: string): number =>
  (tiers.at(-1)?.min ?? 0) + (tiers[0]?.min || floorOf(moq) + 1);

/**
 * The discount comes off the previous tier, so percentages compound: 100 less 5% is 95, then
 * 90.25.
 */
export const tierPrice = (previous: number, mode: DiscountMode, discount: number): number =>
  Math.max(0, mode === 'fixed' ? previous - discount : previous * (1 - discount / 100));

/** Makes the minimums climb in steps of at least the first. */
export function normalizeMins(tiers: readonly Tier[], moq: string): void {
  // With MOQ 1, minimums of 5, 6 and 20 become 5, 10 and 20.
  const step = Math.max(tiers[0]?.min ?? 0, floorOf(moq) + 1);
  let previous = 0;
  for (const tier of tiers) {
    tier.min = Math.max(tier.min, previous + step);
    previous = tier.min;
  }
}

export function tierValidity(min: number, moq: string, max: number | null): 'below' | 'above' | 'valid' {
  // A tier must start above the MOQ, while one that equals the maximum still counts.
  if (min <= floorOf(moq)) return 'below';
  return max !== null && min > max ? 'above' : 'valid';
}

export function savingLabel(list: number, price: number): { text: string; tone: string } {
  if (list <= 0) return { text: '—', tone: 'muted' };
  // Unsigned, because the sign is added below: 10 to 12 reads +20%.
  const percent = Math.abs(Math.round(((list - price) / list) * 100));
  if (list === price) return { text: '0%', tone: 'muted' };
  return list > price ? { text: `−${percent}%`, tone: 'good' } : { text: `+${percent}%`, tone: 'bad' };
}

export const tierCount = (count: number): string => `${count} ${count === 1 ? 'tier' : 'tiers'}`;
