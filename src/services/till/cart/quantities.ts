import { newOutletId } from '#lib/outlet-ids.ts';
import { getQuantityStep, stepSellQuantity } from '#lib/trade/goods/sell-quantity.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { buildCartLine, type CartProduct, clampLineQuantity, getCartLineMaxQuantity } from './line.ts';
import { storeRepriced } from './prices.ts';
import { mapPrices, priceForQuantity } from './pricing.ts';
import { refusesChange } from './standing.ts';
import { withQuantity } from './unit.ts';

export const resized = (line: CartItem, quantity: number): CartItem =>
  withQuantity(priceForQuantity(line, quantity), quantity);

/** Takes the quantity as it is: the caller has kept it within the line's limits. */
export function updateQuantity(lineId: string, quantity: number): void {
  if (refusesChange()) return;
  const { items } = useCartStore.getState();
  if (quantity > 0) storeRepriced(mapPrices(items, (line) => (line.id === lineId ? resized(line, quantity) : line)));
  else removeFromCart(lineId);
}

export function removeFromCart(...lineIds: string[]): void {
  if (refusesChange()) return;
  const items = useCartStore.getState().items.filter((line) => !lineIds.includes(line.id));
  storeRepriced({ items, changedNames: [] });
}

interface Addition {
  product: CartProduct;
  sellOption: SellOption | null;
  quantityToAdd?: number;
}

/** Adds as much as the unit's rules and the stock allow. False when that is nothing. */
export function addToCart({ product, sellOption, quantityToAdd }: Addition): boolean {
  recordMeaningfulActivity();
  if (refusesChange()) return false;
  const { items, partnerPricing, storeId } = useCartStore.getState();
  const candidate = buildCartLine(product, sellOption, partnerPricing);
  const existing = items.find(({ id }) => id === candidate.id);
  const amount =
    quantityToAdd && Number.isFinite(quantityToAdd) && quantityToAdd > 0 ? quantityToAdd : candidate.quantity;
  const raise = quantityToAdd === undefined ? getQuantityStep(existing) : amount;
  const quantity = clampLineQuantity(candidate, existing ? existing.quantity + raise : amount, items, ignoresStock());
  if (quantity <= (existing?.quantity ?? 0)) return false;

  if (existing) updateQuantity(existing.id, quantity);
  else
    useCartStore.setState({
      items: [...items, withQuantity(candidate, quantity)],
      ...(items.length === 0 && { saleId: newOutletId(storeId) }),
    });
  return true;
}

/** Stock in base units, by product id. A line whose stock is not tracked stays so. */
export function applyLiveStock(stock: ReadonlyMap<string, number>): void {
  const { items } = useCartStore.getState();
  const next = items.map((line) => {
    const figure = line.stock_quantity === null ? null : (stock.get(line.product_id) ?? line.stock_quantity);
    return figure === line.stock_quantity ? line : { ...line, stock_quantity: figure };
  });
  if (next.some((line, index) => line !== items[index])) useCartStore.setState({ items: next });
}

/** Stock goes to earlier lines first; a line left with none is removed. Returns the names of the changed lines. */
export function clampQuantitiesToStock(): string[] {
  const items: CartItem[] = [];
  const names: string[] = [];
  for (const line of useCartStore.getState().items) {
    const quantity = clampLineQuantity(line, line.quantity, items, ignoresStock());
    if (quantity !== line.quantity) names.push(line.name);
    if (quantity > 0) items.push(quantity === line.quantity ? line : resized(line, quantity));
  }
  if (names.length > 0) storeRepriced({ items, changedNames: [] });
  return names;
}

/** The cart's minus and plus: a step down from the least that the unit sells removes the line. */
export function stepCartLine(line: CartItem, direction: -1 | 1): void {
  const ceiling = getCartLineMaxQuantity(line, useCartStore.getState().items, ignoresStock());
  const next = stepSellQuantity(line.quantity, direction, line, ceiling);
  if (next !== null) updateQuantity(line.id, next);
}
