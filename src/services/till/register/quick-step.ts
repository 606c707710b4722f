// What the cashier's touch on a product does to the cart.

import { roundQuantity } from '#lib/quantity.ts';
import {
  formatSellQuantityValue,
  getMaxSellQuantity,
  getMinSellQuantity,
  getPosSellOptionUnsupportedReason,
  QUICK_QUANTITY_STEP,
} from '#lib/trade/goods/sell-quantity.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { getAvailableBaseQuantity } from '../cart/line.ts';
import { addToCart, removeFromCart, updateQuantity } from '../cart/quantities.ts';
import { isPaymentUnderWay, SALE_STANDS_MESSAGE } from '../cart/standing.ts';
import { hasSeveralUnits, resolveBaseUnitLabel, type StockedProduct, unitInCart } from './stock.ts';

type Unit = SellOption | null;

const cartLines = () => useCartStore.getState().items;

/** A product without units sells as it is; one whose units are all switched off for the till does not. */
export const isSoldAtTill = (product: StockedProduct): boolean =>
  Boolean(product.default_sell_option) || !product.sell_options?.length;

/** Why the stock that the cart leaves is too little for this unit; null when it is enough. */
export function unitStockRefusal(product: StockedProduct, unit: Unit, lines: readonly CartItem[]): string | null {
  const available = getAvailableBaseQuantity(product.stock_quantity, lines, product.id);
  return getPosSellOptionUnsupportedReason(unit, {
    availableBaseQuantity: available,
    isWhatIsLeft: (available ?? 0) < (product.stock_quantity ?? 0),
    unitDisplayName: unitName(unit),
    baseUnitLabel: resolveBaseUnitLabel(product, available ?? 0),
  });
}

function whyNoMore(product: StockedProduct, unit: Unit): string {
  const { line, ceiling } = unitInCart(product, unit, cartLines(), ignoresStock());
  if (ceiling !== null && ceiling === getMaxSellQuantity(unit)) {
    return `${product.name}: at most ${formatSellQuantityValue(ceiling)} in one sale.`;
  }
  if (product.stock_quantity === 0) return `${product.name} is out of stock.`;
  const refusal = line ? null : unitStockRefusal(product, unit, cartLines());
  return refusal ? `${product.name}: ${refusal}.` : `No more ${product.name} in stock.`;
}

/** Adds one of the default unit, or what is left of a loose good. Returns the reason for a refusal, or null. */
export function addDefaultUnit(product: StockedProduct): string | null {
  if (!isSoldAtTill(product)) return `${product.name} is not sold at the till.`;
  const sellOption = product.default_sell_option ?? null;
  const { line, next } = unitInCart(product, sellOption, cartLines(), ignoresStock());
  const added = addToCart({ product, sellOption, quantityToAdd: line ? QUICK_QUANTITY_STEP : next });
  if (added) return null;
  return isPaymentUnderWay() ? SALE_STANDS_MESSAGE : whyNoMore(product, sellOption);
}

function stepLineDown(line: CartItem | undefined): void {
  if (!line) return;
  const quantity = roundQuantity(line.quantity - QUICK_QUANTITY_STEP);
  if (quantity < getMinSellQuantity(line)) removeFromCart(line.id);
  else updateQuantity(line.id, quantity);
}

export function stepUnit(product: StockedProduct, sellOption: Unit, direction: -1 | 1): void {
  const { line, next, canStepUp } = unitInCart(product, sellOption, cartLines(), ignoresStock());
  if (direction < 0) stepLineDown(line);
  else if (canStepUp) addToCart({ product, sellOption, quantityToAdd: line ? QUICK_QUANTITY_STEP : next });
}

/** The card's minus and plus. "choose-unit": the product has several, and the cashier must say which. */
export function quickStep(product: StockedProduct, direction: -1 | 1): 'done' | 'choose-unit' | 'not-sold' {
  const lines = cartLines().filter((line) => line.product_id === product.id);
  if (hasSeveralUnits(product) && (direction > 0 || lines.length > 1)) return 'choose-unit';
  if (direction > 0 && !isSoldAtTill(product)) return 'not-sold';
  const unit = product.default_sell_option ?? null;
  if (direction > 0) stepUnit(product, unit, 1);
  else stepLineDown(unitInCart(product, unit, lines, true).line ?? lines.at(-1));
  return 'done';
}

/** A typed quantity; 0 takes the line out. */
export function setUnitQuantity(product: StockedProduct, sellOption: Unit, quantity: number): void {
  const { line } = unitInCart(product, sellOption, cartLines(), true);
  if (line) updateQuantity(line.id, quantity);
  else if (quantity > 0) addToCart({ product, sellOption, quantityToAdd: quantity });
}
