// Volume prices: from which quantity a unit costs what.
import { wordsOf } from '#db/schema/index.ts';
import { dollarsToCents } from '#lib/money.ts';
import { counted, quantityText, roundQuantity } from '#lib/quantity.ts';

const TIER_CHANNELS = wordsOf('product_price_tiers', 'channel');

/** Stands for the base unit until a save gives it its id. */
export const BASE_UNIT_ID = '__base__';

export interface PriceTierDraft {
  id?: string;
  uomId: string;
  minQuantity: number;
  /** Null: no upper end. */
  maxQuantity: number | null;
  /** NaN while its field is empty. */
  unitPriceCents: number;
  channel: (typeof TIER_CHANNELS)[number];
  displayOrder: number;
}

export interface TierDiscount {
  mode: 'fixed' | 'percent';
  value: number;
}

export type TierValidity = 'ok' | 'below_moq' | 'above_max';

export const orderFloor = (minOrder: number): number => Math.max(1, Math.floor(minOrder) || 1);

export function calculateTierPrice(previous: number, { mode, value }: TierDiscount): number {
  const off = Number.isFinite(value) ? value : 0;
  return Math.max(0, mode === 'fixed' ? previous - off : previous * (1 - off / 100));
}

/** The first begins above the minimum order, and each further one at least that much later. */
export function normalizeTierMins(mins: readonly number[], minOrder: number): number[] {
  const first = Math.max(Math.floor(mins[0] ?? 0) || 0, orderFloor(minOrder) + 1);
  let previous = 0;
  return mins.map((min) => {
    previous = Math.max(Math.floor(min) || 0, previous + first);
    return previous;
  });
}

export function checkTierMinValidity(tierMin: number, minOrder: number, maxOrder: number | null): TierValidity {
  if (!(tierMin > orderFloor(minOrder))) return 'below_moq';
  return maxOrder !== null && tierMin > maxOrder ? 'above_max' : 'ok';
}

export function nextTierMinQuantity(mins: readonly number[], minOrder: number): number {
  const lowest = orderFloor(minOrder) + 1;
  return mins.length === 0 ? lowest : (mins.at(-1) || lowest) + (mins[0] || lowest);
}

/** Two tiers; the second takes the discount off the first. */
export function suggestVolumeTiers(
  listPrice: number,
  discount: TierDiscount,
  minOrder: number,
  maxOrder: number | null = null,
) {
  const [minQuantity, unitPrice] = [orderFloor(minOrder) + 1, calculateTierPrice(listPrice, discount)];
  return [
    { minQuantity, unitPrice },
    { minQuantity: 2 * minQuantity, unitPrice: calculateTierPrice(unitPrice, discount) },
  ].filter((tier) => checkTierMinValidity(tier.minQuantity, minOrder, maxOrder) === 'ok');
}

export function buildVolumeTierDraft(
  tier: Pick<PriceTierDraft, 'uomId' | 'minQuantity' | 'displayOrder'> & {
    unitPrice: number;
    channel?: PriceTierDraft['channel'];
  },
): PriceTierDraft {
  const { unitPrice, channel = 'both', ...rest } = tier;
  return { ...rest, maxQuantity: null, unitPriceCents: dollarsToCents(unitPrice), channel };
}

/** Lets each of a unit's tiers end just under the next of its channel, so that 4.5 is priced like 4. */
export function closeTierRanges(tiers: readonly PriceTierDraft[], isFractional: boolean): PriceTierDraft[] {
  return tiers.map((tier, displayOrder) => {
    const later = tiers.filter((other) => other.channel === tier.channel && other.minQuantity > tier.minQuantity);
    const end = Math.min(...later.map((other) => other.minQuantity)) - (isFractional ? 0.0001 : 1);
    return { ...tier, displayOrder, maxQuantity: later.length > 0 ? roundQuantity(end) : null };
  });
}

export type TierPrice = Pick<PriceTierDraft, 'minQuantity' | 'unitPriceCents'>;

/** Of those that save nothing, as the price of a single one fell to theirs or below. Null where each still does. */
export function idleTiersNote(
  tiers: readonly TierPrice[],
  priceCents: number | null | undefined,
  isOutletsOwn = false,
): string | null {
  const idle = priceCents ? tiers.filter((tier) => tier.unitPriceCents >= priceCents) : [];
  if (idle.length === 0) return null;
  const from = idle.map(({ minQuantity }) => quantityText(minQuantity)).join(' and ');
  const fact = `One alone costs no more than ${counted(idle.length, 'volume price')}, from ${from} on.`;
  // Volume prices hold at every outlet.
  return isOutletsOwn ? fact : `${fact} Lower ${idle.length === 1 ? 'it' : 'them'} too.`;
}

function tierProblem({ uomId, minQuantity, maxQuantity, unitPriceCents, channel }: PriceTierDraft): string | null {
  if (!uomId || uomId === BASE_UNIT_ID) return 'Each volume price needs a sell unit.';
  if (!(Number.isFinite(minQuantity) && minQuantity > 0)) return 'Volume range “From” must be greater than 0.';
  if (maxQuantity !== null && maxQuantity < minQuantity)
    return 'Volume range “To” must be empty or at least the From quantity.';
  if (!(Number.isFinite(unitPriceCents) && unitPriceCents >= 0)) return 'Each volume range needs a price.';
  return TIER_CHANNELS.includes(channel) ? null : 'Volume channel must be B2B, B2C, or Both.';
}

const beginsWithin = (tier: PriceTierDraft, other: PriceTierDraft) =>
  tier.uomId === other.uomId &&
  tier.channel === other.channel &&
  tier.minQuantity >= other.minQuantity &&
  tier.minQuantity <= (other.maxQuantity ?? Number.POSITIVE_INFINITY);

/** Null when the tiers may be saved, else what to tell the user. */
export function validateProductPriceTiers(tiers: readonly PriceTierDraft[]): string | null {
  const problem = tiers.map(tierProblem).find(Boolean);
  if (problem) return problem;
  const overlap = tiers.some((tier, at) => tiers.some((other, index) => index !== at && beginsWithin(tier, other)));
  return overlap ? 'Volume ranges overlap. Adjust From/To so each quantity has one price.' : null;
}
