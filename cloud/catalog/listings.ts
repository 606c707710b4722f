import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';

/** SQL over the product `t`, with the outlet's named parameters. */
export const SELLABLE_SQL = `t.deleted_at IS NULL AND coalesce(t.is_active, 1) AND t.catalog_id = @catalog
  AND EXISTS (SELECT 1 FROM store_products WHERE store_id = @store AND product_id = t.id AND is_active)`;

export const listingModeOf = ({ db }: Cloud, storeId: string): string =>
  db.get('outlet_details', storeId)?.catalog_listing_mode ?? 'auto_all';

export const setListing = (
  cloud: Cloud,
  store_id: string,
  product_id: string,
  is_active: boolean,
): Row<'store_products'> => save(cloud, 'store_products', { store_id, product_id, is_active });

type OutletUnit = Patch<'store_product_sell_options'> & { store_id: string; product_id: string; uom_id: string | null };

/** Tills price from the unit's row alone. That of the base unit is the listing's price too. */
export function saveOutletUnit(
  cloud: Cloud,
  product: Row<'products'> | undefined,
  unit: OutletUnit,
  above?: number | null,
): void {
  const { store_id, product_id, uom_id, sell_price_cents: price_cents } = unit;
  if (uom_id) save(cloud, 'store_product_sell_options', unit, { above });
  const isListed = cloud.db.find('store_products', { store_id, product_id });
  if (isListed && price_cents !== undefined && uom_id === product?.base_uom_id)
    save(cloud, 'store_products', { store_id, product_id, price_cents });
}

/** Lists the product where it is not, at this price. */
export function setOutletPrice(cloud: Cloud, store_id: string, product: Row<'products'>, price: number | null): void {
  const { id: product_id, base_uom_id: uom_id } = product;
  save(cloud, 'store_products', { store_id, product_id, price_cents: price });
  saveOutletUnit(cloud, product, { store_id, product_id, uom_id, sell_price_cents: price });
}
