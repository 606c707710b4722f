import type { ProductListRow } from '#services/catalog/product-list.ts';
import { enrichLocalSellOptions, type SellOptions } from '#services/catalog/sell-options.ts';

/** A product on the register's grid. Its sell units follow a moment after the list. */
export interface RegisterProduct extends Omit<ProductListRow, 'stock_quantity'>, Partial<SellOptions> {
  /** In base units. Null: not tracked. */
  stock_quantity: number | null;
}

export const hasLoadedSellOptions = (product: RegisterProduct): boolean => product.sell_options !== undefined;

const loading = new Map<string, Promise<SellOptions[]>>();

/** For a product that is touched before its units are in. Touches that overlap share one read. */
export async function ensureProductSellOptions(product: RegisterProduct): Promise<RegisterProduct> {
  if (hasLoadedSellOptions(product)) return product;
  const key = `${product.store_id}:${product.id}`;
  const load =
    loading.get(key) ??
    enrichLocalSellOptions(product.store_id, [{ id: product.id }]).finally(() => loading.delete(key));
  loading.set(key, load);
  const [units] = await load;
  return { ...product, ...units };
}
