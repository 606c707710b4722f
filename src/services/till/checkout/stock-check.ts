// Another till may have sold the last one since it went into this cart.
import { attempt } from '#lib/attempt.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { getLocalFloorStockByProductIds } from '#services/catalog/product-list.ts';
import { getLocalAgentBagLocationId, listLocalBagStockByLocationId } from '#services/inventory/van-stock.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { groupCartItemsByProduct } from '../cart/line-view.ts';
import { applyLiveStock } from '../cart/quantities.ts';
import { FIELD_STOCK_EMPTY_MESSAGE, FIELD_STOCK_UNASSIGNED_MESSAGE } from './field-sell-gate.ts';
import type { Refusal } from './types.ts';

/** In base units. */
interface StockExcess {
  productId: string;
  name: string;
  needed: number;
  available: number;
}

/** Stock that is not tracked limits nothing, and neither does a figure below 0, which can't be what is on the shelf. */
export function getProductsExceedingStock(items: readonly CartItem[]): StockExcess[] {
  return groupCartItemsByProduct(items).flatMap(({ productId, name, lines }) => {
    const needed = roundQuantity(sumBy(lines, (line) => line.base_quantity));
    const available = lines.findLast((line) => Number.isFinite(line.stock_quantity))?.stock_quantity ?? -1;
    return available >= 0 && needed > available ? [{ productId, name, needed, available }] : [];
  });
}

const cartProductIds = (): string[] => [...new Set(useCartStore.getState().items.map((line) => line.product_id))];

function excessRefusal(title: string, state: string): Refusal | null {
  const names = getProductsExceedingStock(useCartStore.getState().items).map(({ name }) => name);
  if (names.length === 0) return null;
  const message =
    names.length === 1
      ? `${names[0]} is ${state}. Remove it or reduce the quantity before taking payment.`
      : `These items are ${state}: ${names.join(', ')}. Remove them or reduce quantities before taking payment.`;
  return { title, message };
}

async function vanRefusal(storeId: string, userId: string): Promise<Refusal | null> {
  const van = await attempt('[registerSale] Rep Stock refresh failed', async () => {
    const id = await getLocalAgentBagLocationId(storeId, userId);
    return { id, lines: await listLocalBagStockByLocationId(storeId, id) };
  });
  if (van) {
    const stock = new Map(cartProductIds().map((id) => [id, 0]));
    for (const row of van.lines) stock.set(row.product_id, row.quantity_base ?? 0);
    applyLiveStock(stock);
    // A manager may have given it to somebody else since the visit began.
    if (!van.id) return { title: 'No Van Inventory', message: FIELD_STOCK_UNASSIGNED_MESSAGE };
    if (sumBy([...stock.values()], Number) <= 0)
      return { title: 'Van Inventory empty', message: FIELD_STOCK_EMPTY_MESSAGE };
  }
  return excessRefusal('Out of Van Inventory', 'not in your Van Inventory');
}

/** Brings the stock figures of the cart up to date, and says what there isn't enough of. */
export async function stockRefusal(storeId: string, userId: string): Promise<Refusal | null> {
  const { activeVisit, checkout } = useCartStore.getState();
  if (activeVisit) {
    const isBooking = ignoresStock() || checkout.fulfillmentMode === 'deliver_later';
    return isBooking ? null : vanRefusal(storeId, userId);
  }
  await attempt('[registerSale] Live floor stock refresh failed', async () =>
    applyLiveStock(await getLocalFloorStockByProductIds(storeId, cartProductIds())),
  );
  return excessRefusal('Out of stock', 'out of stock');
}
