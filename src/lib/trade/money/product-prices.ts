// What follows from a product's own fields. Till and cloud ask here whenever one of those was changed, by whomever.
import { nowMs } from '../../time.ts';

/** What the base unit repeats of its product. Tills charge by the unit. */
export const baseUnitOf = (product: { price_cents: number }) => ({
  conversion_factor: 1,
  sell_price_cents: product.price_cents,
});

/** Of a unit that is taken off its product, which then has another base unit. None but the base unit holds one of itself. */
export const wasBaseUnit = (unit: { uom_id: string; conversion_factor: number }, baseUomId: unknown): boolean =>
  Boolean(baseUomId) && unit.conversion_factor === 1 && unit.uom_id !== baseUomId;

/** The tables of prices by unit: an outlet's, a price book's and for a volume. Those of a base unit that is replaced are the new one's. */
export const PRICED_BY_UNIT = ['store_product_sell_options', 'price_book_sell_options', 'product_price_tiers'] as const;

/** Multiplies first: 1 − 0.3 is a hair under 0.7, which would round a half pesewa down. */
export const priceLessPercent = (cents: number, percent: number): number => Math.round((cents * (100 - percent)) / 100);

type Cents = number | null;

export interface ProductPrices {
  price_cents: number;
  discount_price_cents: Cents;
  discount_percentage: number | null;
}

/** A product that is being made. */
export const UNPRICED: ProductPrices = { price_cents: 0, discount_price_cents: null, discount_percentage: null };

type PriceEdit = { [Field in keyof ProductPrices]?: ProductPrices[Field] | undefined };

const DISCOUNT_FOLLOWS = ['price_cents', 'discount_price_cents', 'discount_percentage'] as const;

/** A discount is a percentage or a price: the one that the edit names. Older tills name what they worked out as well. */
function percentageAfter(before: ProductPrices, edit: PriceEdit): number | null {
  if (edit.discount_percentage !== undefined) return edit.discount_percentage || null;
  const percent = before.discount_percentage || null;
  if (!edit.discount_price_cents || !percent) return percent;
  return edit.discount_price_cents === priceLessPercent(edit.price_cents ?? before.price_cents, percent)
    ? percent
    : null;
}

/** What the edit makes of the discount. Both are undefined when it changes no price. */
export function discountAfter(before: ProductPrices, edit: PriceEdit): Omit<PriceEdit, 'price_cents'> {
  if (DISCOUNT_FOLLOWS.every((field) => edit[field] === undefined))
    return { discount_percentage: undefined, discount_price_cents: undefined };
  const price = edit.price_cents ?? before.price_cents;
  const percent = percentageAfter(before, edit);
  if (percent) return { discount_percentage: percent, discount_price_cents: priceLessPercent(price, percent) };
  const kept = before.discount_percentage ? null : before.discount_price_cents;
  const typed = edit.discount_price_cents === undefined ? kept : edit.discount_price_cents;
  // One that is no longer below the price would return with the next rise.
  return { discount_percentage: null, discount_price_cents: typed && typed < price ? typed : null };
}

export interface Discount {
  discount_price_cents?: Cents | undefined;
  /** Goes before the price, which is that of the catalog: an outlet takes it off its own. */
  discount_percentage?: number | null | undefined;
  discount_start_date?: string | null | undefined;
  discount_end_date?: string | null | undefined;
}

/** A missing or unreadable bound is NaN, so every comparison with it is false. */
function isOn(discount: Discount | null | undefined, now: number): discount is Discount {
  const { discount_price_cents: cents, discount_percentage: percent } = discount ?? {};
  if (!((cents ?? 0) > 0 || (percent ?? 0) > 0)) return false;
  return !(
    Date.parse(discount?.discount_start_date ?? '') > now || Date.parse(discount?.discount_end_date ?? '') < now
  );
}

/** The fixed price of an offer that runs or is to come, whatever the product's own becomes. Null where there is none. */
export function fixedOfferOf(product: Discount, now = nowMs()): Cents {
  const isOver = Date.parse(product.discount_end_date ?? '') < now;
  return (!product.discount_percentage && !isOver && product.discount_price_cents) || null;
}

/** What an offer makes of a price where no more than `cap` percent may come off. Null for `cap` allows any. */
export function offerAt(listCents: number, offer: Discount, cap: number | null | undefined): number {
  const { discount_price_cents: cents, discount_percentage: percent } = offer;
  const wanted = percent ? priceLessPercent(listCents, percent) : cents || listCents;
  const least = cap ? priceLessPercent(listCents, cap) : 0;
  // An outlet's own price may lie below the offer that the catalog makes on a higher one.
  return Math.min(listCents, Math.max(wanted, least));
}

export type SoldUnit = Discount & { conversion_factor: number; sell_price_cents: Cents };

/** A carton without a price of its own costs what its pieces do. */
export const listPriceOf = (
  product: { price_cents: number },
  unit: Pick<SoldUnit, 'conversion_factor' | 'sell_price_cents'>,
) => unit.sell_price_cents ?? Math.round(product.price_cents * unit.conversion_factor);

/** In the order in which they count. The product's own is for one piece, and must not be applied to a carton. */
const offersOn = (product: Discount, unit: SoldUnit | null | undefined) => [
  unit,
  (unit?.conversion_factor ?? 1) === 1 ? product : null,
];

/** The offer on a unit that runs, else one that is to come. */
export function offerOn(product: Discount, unit: SoldUnit, now = nowMs()): Discount | null {
  const offers = offersOn(product, unit);
  const startOf = (offer: Discount | null | undefined) => Date.parse(offer?.discount_start_date ?? '') || 0;
  const running = offers.find((offer) => isOn(offer, now));
  return running ?? offers.find((offer) => isOn(offer, Math.max(now, startOf(offer)))) ?? null;
}

/** A product as one outlet sells it. */
export interface PricedHere extends Discount {
  /** Of one base unit: the outlet's own price, else the catalog's. */
  price_cents: number;
  /** The most that the outlet takes off in percent. Null: any. */
  discount_cap: number | null;
}

/** What a till charges the public for one sell unit, and the list price that a discount replaces. All that shows, checks or keeps a price asks here. */
export function resolvePosUnitPriceCents(product: PricedHere, sellOption?: SoldUnit | null, now = nowMs()) {
  const listPriceCents = sellOption ? listPriceOf(product, sellOption) : product.price_cents;
  const offer = offersOn(product, sellOption).find((discount) => isOn(discount, now));
  return {
    listPriceCents,
    unitPriceCents: offer ? offerAt(listPriceCents, offer, product.discount_cap) : listPriceCents,
  };
}

/** What one of a sold line cost: parts of a cent where no unit price comes to what was agreed, as in three tins for 20.00. */
export const exactUnitCents = (unitPriceCents: number, quantity: number, lineCents: number): number =>
  quantity > 0 && Math.round(quantity * unitPriceCents) !== lineCents ? lineCents / quantity : unitPriceCents;

export interface SoldLine {
  quantity: number;
  subtotal_cents: number;
  public_unit_price_cents?: Cents;
}

/** How much less than at the public price a sold line came to. */
export const belowPublicCents = (line: SoldLine): number =>
  Math.max(0, Math.round(line.quantity * (line.public_unit_price_cents ?? 0)) - line.subtotal_cents);

/**
 * What a coupon has taken off each line, of `offCents` in all. It lowers them to one share of their public price, and none that a
 * partner's book had made cheaper before: of rice at 25.60 for 32.00 and flour at 19.00, a tenth is that of the flour alone. A
 * book may also cost more than an offer for everybody.
 */
export function couponByLine(lines: readonly SoldLine[], offCents: number): (line: SoldLine) => number {
  const usualCents = (line: SoldLine) => line.quantity * (line.public_unit_price_cents ?? 0) || line.subtotal_cents;
  const shareOf = (line: SoldLine) => line.subtotal_cents / (usualCents(line) || 1);
  let [listed, usual, share] = [0, 0, 0];
  for (const line of lines.toSorted((a, b) => shareOf(b) - shareOf(a))) {
    listed += line.subtotal_cents;
    usual += usualCents(line);
    if (usual > 0) share = Math.max(share, (listed - offCents) / usual);
  }
  return (line) => Math.max(0, line.subtotal_cents - share * usualCents(line));
}

// e.g. line = 'line'

/** The same over a row of lines. */
export const belowPublicSql = (line: string): string =>
  `max(0, round(${line}.quantity * ${line}.public_unit_price_cents) - ${line}.subtotal_cents)`;
