/*
 * Builds cart lines and works out how much each may hold. Lines of one product can be in different
 * units but draw on one stock, so that stock is compared in base units. Clamping a quantity asks
 * for the line's maximum, which in turn subtracts what the sibling lines hold. Nothing here
 * changes the store: callers pass the lines in and get a value back.
 */
import { roundQuantity } from '#lib/quantity.ts';
import { getMaxQuantityFromStock, getMaxSellQuantity, getMinSellQuantity } from '#lib/trade/goods/sell-quantity.ts';
import { resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { isFlagOn, sumBy } from '#lib/values.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import type { CartItem, PartnerPricing } from '#state/cart-types.ts';
import { applyBookPrice, NO_AGREED_PRICE, type PricedProduct } from './pricing.ts';
import { quantities, unitFields } from './unit.ts';

export interface CartProduct extends PricedProduct {
  name: string;
  sku?: string | null;
  barcode?: string | null;
  stock_quantity?: number | null;
  image_url?: string | null;
  image_path?: string | null;
  tax_exempt?: boolean | number | null;
}

const unitIdOf = (product: CartProduct, option: SellOption | null) => option?.uom_id ?? product.base_uom_id ?? null;

/**
 * One product in one unit gives one id, such as `milk:tin`; `base` stands in when neither the
 * option nor the product names a unit.
 */
const cartLineId = (product: CartProduct, option: SellOption | null): string =>
  `${product.id}:${unitIdOf(product, option) ?? 'base'}`;

/** A new line with the unit's minimum quantity. */
export function buildCartLine(product: CartProduct, option: SellOption | null, pricing: PartnerPricing | null = null) {
  const { unitPriceCents } = resolvePosUnitPriceCents(product, option);
  const unit = unitFields(option);
  const line: CartItem = {
    id: cartLineId(product, option),
    product_id: product.id,
    name: product.name,
    price_cents: unitPriceCents,
    ...quantities(getMinSellQuantity(option), unit.conversion_factor),
    ...unit,
    selected_uom_id: unitIdOf(product, option),
    selected_unit_price_cents: unitPriceCents,
    price_source: 'public',
    public_unit_price_cents: unitPriceCents,
    base_uom_id: product.base_uom_id ?? null,
    sku: product.sku ?? null,
    barcode: product.barcode ?? null,
    stock_quantity: product.stock_quantity ?? null,
    image_url: product.image_url ?? null,
    image_path: product.image_path ?? null,
    tax_exempt: isFlagOn(product.tax_exempt),
    ...NO_AGREED_PRICE,
  };
  // The book goes on last, and the public price stays on the line so that it can return when the
  // book goes.
  return applyBookPrice(line, unitPriceCents, pricing);
}

/**
 * `exceptLineId` leaves out the line being measured, whose own quantity would otherwise count
 * against it.
 */
export function getSiblingBaseQuantityInCart(lines: readonly CartItem[], productId: string, exceptLineId?: string) {
  const siblings = lines.filter((line) => line.product_id === productId && line.id !== exceptLineId);
  return sumBy(siblings, (line) => line.base_quantity);
}

/** The stock left after the cart's lines, in base units. Null when there is no usable stock figure. */
export function getAvailableBaseQuantity(
  stock: number | null | undefined,
  lines: readonly CartItem[],
  productId: string,
  exceptLineId?: string,
): number | null {
  if (stock == null) return null;
  return Math.max(0, roundQuantity(stock - getSiblingBaseQuantityInCart(lines, productId, exceptLineId)));
}

/** The most that the line may hold: its unit's limit, and the stock that the product's other lines leave. */
export function getCartLineMaxQuantity(line: CartItem, lines: readonly CartItem[], ignoreStock: boolean) {
  // A negative stock counts as untracked, like a missing one, and sets no limit.
  const stock = ignoreStock || (line.stock_quantity ?? -1) < 0 ? null : line.stock_quantity;
  const left = getAvailableBaseQuantity(stock, lines, line.product_id, line.id);
  const limits = [getMaxSellQuantity(line), getMaxQuantityFromStock(line, left)].filter((limit) => limit !== null);
  // `Math.min` of nothing is Infinity, so a line without limits answers null instead.
  return limits.length > 0 ? Math.min(...limits) : null;
}

/** As much of the request as may be sold; 0 when that is less than the unit's minimum. */
export function clampLineQuantity(line: CartItem, wanted: number, lines: readonly CartItem[], ignoreStock: boolean) {
  // NaN or Infinity keeps the quantity as it is.
  if (!Number.isFinite(wanted)) return line.quantity;
  // Whole units round up, so 2.5 tins become 3 before the limits apply.
  const asked = line.is_fractional ? roundQuantity(wanted) : Math.ceil(wanted);
  const quantity = Math.min(asked, getCartLineMaxQuantity(line, lines, ignoreStock) ?? asked);
  // With 6 tins left, 99 becomes 6; with none left the result is 0.
  return quantity < getMinSellQuantity(line) ? 0 : quantity;
}
