import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

/** SQL over the product `t`, with the outlet's named parameters. */
export const SELLABLE_SQL = `t.deleted_at IS NULL AND coalesce(t.is_active, 1) AND t.catalog_id = @catalog
  AND EXISTS (SELECT 1 FROM store_products WHERE store_id = @store AND product_id = t.id AND is_active)`;

export const setListing = (
  cloud: Cloud,
  store_id: string,
  product_id: string,
  is_active: boolean,
): Row<'store_products'> => save(cloud, 'store_products', { store_id, product_id, is_active });

/** Tills price from the sell option alone, so a listing's price is also that of its base unit. */
export function setOutletPrice(cloud: Cloud, store_id: string, product: Row<'products'>, price: number | null): void {
  const { id: product_id, base_uom_id: uom_id } = product;
  save(cloud, 'store_products', { store_id, product_id, price_cents: price });
  if (uom_id) save(cloud, 'store_product_sell_options', { store_id, product_id, uom_id, sell_price_cents: price });
}
