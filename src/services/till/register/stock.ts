// What a product's card says of its stock, and what it lets the cashier add.
import { roundQuantity } from '#lib/quantity.ts';
import { getMaxQuantityFromStock, getMinSellQuantity, QUICK_QUANTITY_STEP } from '#lib/trade/goods/sell-quantity.ts';
import { sumBy } from '#lib/values.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import { formatTillStockLabel, type PackagingUnit, unitWord } from '#services/inventory/packaging.ts';
import type { CartItem } from '#state/cart-types.ts';
import { buildCartLine, type CartProduct, getAvailableBaseQuantity, getCartLineMaxQuantity } from '../cart/line.ts';
import { filterPosSellableOptions } from '../cart/pricing.ts';

/**
 * Counted in base units whatever packs are sold, and inclusive: a stock of 5 already runs low.
 */
const LOW_STOCK_BASE_UNITS = 5;

export type StockedProduct = CartProduct & { default_sell_option?: SellOption | null };

const toPackaging = (option: SellOption): PackagingUnit => ({
  uomId: option.uom_id,
  conversionFactor: option.conversion_factor,
  abbr: option.uom_abbreviation,
  name: option.display_name ?? option.uom_name,
});

const packagingOf = (product: StockedProduct): PackagingUnit[] => (product.sell_options ?? []).map(toPackaging);

/**
 * Null means that the stock is not counted; a stock of 0 still gets a label, such as "0 tins".
 */
export function formatProductTillStockLabel(product: StockedProduct): string | null {
  if (product.stock_quantity == null) return null;
  const units = packagingOf(product);
  // Loose goods are weighed: packs and a remainder would be long, and cut off on a card.
  const loose = product.sell_options?.find((option) => option.uom_id === product.base_uom_id && option.is_fractional);
  // With a loose base unit only that unit is passed on, so 30.5 reads "30.5 tins" and not cartons
  // with a remainder.
  const shown = loose ? units.filter(({ uomId }) => uomId === loose.uom_id) : units;
  return formatTillStockLabel(product.stock_quantity, shown, product.base_uom_id);
}

export function resolveBaseUnitLabel(product: StockedProduct, quantity = 1): string {
  const units = packagingOf(product);
  // The unit with the product's base id wins; one with a factor of 1 stands in when none has it.
  // Both may be absent, so unitWord has to accept undefined.
  const base =
    units.find(({ uomId }) => uomId === product.base_uom_id) ?? units.find((unit) => unit.conversionFactor === 1);
  return unitWord(base, quantity);
}

/**
 * `available` is what the cart leaves, not the stock on the shelf. Null means uncounted and sets
 * no limit.
 */
export function canAddAnyPosSellableUnit(product: StockedProduct, available: number | null, ignoreStock: boolean) {
  if (ignoreStock || available === null) return true;
  const units = filterPosSellableOptions(product);
  // A unit fits when the stock covers its minimum, not just a part of it: 3 tins allow 0 whole
  // cartons of 12, which is below the minimum of 1. A null maximum counts as 0 here, so such a
  // unit does not fit.
  const fits = (unit: SellOption) => (getMaxQuantityFromStock(unit, available) ?? 0) >= getMinSellQuantity(unit);
  return available > 0 && (units.length === 0 || units.some(fits));
}

export function productStockStressState(product: StockedProduct, available: number | null, ignoreStock: boolean) {
  // Uncounted stock becomes Infinity, so it is neither out nor low in the comparisons below.
  const stock = product.stock_quantity ?? Infinity;
  // This holds even when stock is ignored: the card then still looks low, though productCardState
  // does not block it.
  const isOutOfStock = stock <= 0;
  const isCounted = !ignoreStock && !isOutOfStock;
  const canAdd = canAddAnyPosSellableUnit(product, available, ignoreStock);
  // Kept apart from being out of stock. It covers 3 tins of a good sold only by the carton of 12,
  // and also a stock that the cart has used up.
  const insufficientForAnySellableUnit = isCounted && !canAdd && filterPosSellableOptions(product).length > 0;
  // Compares the shelf's stock, not what the cart leaves, so adding to the cart does not by itself
  // make a card run low.
  const runsLow = isCounted && canAdd && stock <= LOW_STOCK_BASE_UNITS;
  return {
    isOutOfStock,
    insufficientForAnySellableUnit,
    showLowStockStyle: isOutOfStock || insufficientForAnySellableUnit || runsLow,
  };
}

export const hasSeveralUnits = (product: StockedProduct): boolean => filterPosSellableOptions(product).length > 1;

/** What the card's price buys, where its stock may be counted in another unit. */
export const unitOfCardPrice = (product: StockedProduct): string | null =>
  product.default_sell_option && hasSeveralUnits(product)
    ? unitWord(toPackaging(product.default_sell_option), 1)
    : null;

/** How one unit of a product stands in the cart. */
export function unitInCart(
  product: StockedProduct,
  unit: SellOption | null,
  lines: readonly CartItem[],
  ignoreStock: boolean,
) {
  // Built only to learn the id, starting quantity and limits that a line of this unit would have;
  // it is not put in the cart. The id must come out the same for the same product and unit, or the
  // line below is not found.
  const blank = buildCartLine(product, unit);
  const line = lines.find(({ id }) => id === blank.id);
  const ceiling = getCartLineMaxQuantity(blank, lines, ignoreStock);
  // A first touch takes the blank line's quantity, such as 6 for a unit sold from six, but no less
  // than one step. Later touches add one step to what is there.
  const next = line
    ? roundQuantity(line.quantity + QUICK_QUANTITY_STEP)
    : Math.max(blank.quantity, QUICK_QUANTITY_STEP);
  // A null ceiling means no limit: `next` is then compared with itself and passes. With a ceiling
  // of 2 and 2 in the cart, next is 3 and the step is refused.
  return { line, ceiling, next, canStepUp: next <= (ceiling ?? next) };
}

/** `lines` are the product's own. */
export function productCardState(product: StockedProduct, lines: readonly CartItem[], ignoreStock: boolean) {
  // Adds up quantities as sold, across units: one carton and two tins make 3, not 14.
  const quantity = roundQuantity(sumBy(lines, (line) => line.quantity));
  const available = getAvailableBaseQuantity(product.stock_quantity, lines, product.id);
  const { isOutOfStock, showLowStockStyle } = productStockStressState(product, available, ignoreStock);
  const canAdd = canAddAnyPosSellableUnit(product, available, ignoreStock);
  // When the cart itself has taken the last of the stock, the card stays unblocked as long as it
  // holds some of the product.
  const blocked = !ignoreStock && (isOutOfStock || (!canAdd && quantity === 0));
  // With several units the plus only leads to the choice of a unit, so no single unit's ceiling is
  // tested here.
  const hasRoom =
    hasSeveralUnits(product) || unitInCart(product, product.default_sell_option ?? null, lines, ignoreStock).canStepUp;
  return { quantity, blocked, showLowStockStyle, canIncrease: !blocked && hasRoom };
}
