// What follows from a product's own fields. Till and cloud ask here whenever one of those was changed, by whomever.
import { nowMs } from '../time.ts';

/** What the base unit repeats of its product. Tills charge by the unit. */
export const baseUnitOf = (product: { price_cents: number }) => ({
  conversion_factor: 1,
  sell_price_cents: product.price_cents,
});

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
  discount_start_date?: string | null | undefined;
  discount_end_date?: string | null | undefined;
}

/** A missing or unreadable bound is NaN, so every comparison with it is false. */
function activeDiscountCents(discount: Discount | null | undefined, now: number): Cents {
  const cents = discount?.discount_price_cents ?? 0;
  const isOutside =
    Date.parse(discount?.discount_start_date ?? '') > now || Date.parse(discount?.discount_end_date ?? '') < now;
  return cents > 0 && !isOutside ? cents : null;
}

/** A percentage comes off what the outlet charges, and stops at its cap. */
export const percentOffAt = (listCents: number, percent: number, cap: number | null | undefined): number =>
  priceLessPercent(listCents, cap ? Math.min(percent, cap) : percent);

export type SoldUnit = Discount & { conversion_factor: number; sell_price_cents: Cents };

export interface PercentOff {
  price_cents: number;
  discount_percentage: number | null;
  discount_start_date: string | null;
  discount_end_date: string | null;
}

/** The base unit with the product's percentage as a discount of its own. What it has itself goes first. */
export function withPercentOff<Unit extends SoldUnit>(unit: Unit, product: PercentOff, cap: number | null): Unit {
  const { price_cents, discount_percentage, discount_start_date, discount_end_date } = product;
  if (!discount_percentage || unit.discount_price_cents) return unit;
  const discount_price_cents = percentOffAt(unit.sell_price_cents ?? price_cents, discount_percentage, cap);
  return { ...unit, discount_price_cents, discount_percentage, discount_start_date, discount_end_date };
}

/** A carton without a price of its own costs what its pieces do. */
export const listPriceOf = (
  product: { price_cents: number },
  unit: Pick<SoldUnit, 'conversion_factor' | 'sell_price_cents'>,
) => unit.sell_price_cents ?? Math.round(product.price_cents * unit.conversion_factor);

/** The public price of one sell unit, and the list price that a discount replaces. */
export function resolvePosUnitPriceCents(
  product: Discount & { price_cents: number },
  sellOption?: SoldUnit | null,
  now = nowMs(),
) {
  const factor = sellOption?.conversion_factor ?? 1;
  const listPriceCents = sellOption ? listPriceOf(product, sellOption) : product.price_cents;
  // The product's discount price is for one piece, and must not be applied to a carton.
  const productDiscount = factor === 1 ? activeDiscountCents(product, now) : null;
  const discountedCents = activeDiscountCents(sellOption, now) ?? productDiscount ?? listPriceCents;
  // An outlet's own price may lie below the discount that the catalog gives on a higher one.
  return { listPriceCents, unitPriceCents: Math.min(discountedCents, listPriceCents) };
}
