// What an outlet sells of a product, as the back office is told.

import { listPriceOf } from '#lib/trade/money/product-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import { textList } from '../core/input.ts';
import type { Row } from '../core/tables.ts';
import { basePriceAtOutlet } from './outlet-prices.ts';
import type { Product } from './products.ts';

type Store = Row<'stores'>;

/**
 * Units that are deleted or not for sale are left out here, so callers can neither show nor change
 * them at an outlet.
 */
export const sellableUnits = (cloud: Cloud, product_id: string) =>
  cloud.db
    .where('product_uom_stacks', { product_id, allow_selling: 1, deleted_at: null })
    .sort((a, b) => a.display_order - b.display_order);

export const outletNames = ({ id, name, target }: Store) => ({
  store_id: id,
  store_name: name,
  store_target: textList(target),
});

/**
 * Null means that the outlet has not decided, which must stay distinct from a plain no: 0 gives
 * false, 1 gives true, and a missing row gives null.
 */
const overrideOf = (flag: number | null | undefined): boolean | null => (typeof flag === 'number' ? flag === 1 : null);

/**
 * A product without a row at the outlet counts as not listed. The marketplace follows the listing:
 * an override of true does nothing while the product is unlisted, and a listed product without an
 * override is shown. The outlet's own price stays null if it has none, while the effective price
 * is worked out either way.
 */
export function listingRecord(cloud: Cloud, product: Product, store: Store) {
  const listing = cloud.db.find('store_products', { store_id: store.id, product_id: product.id });
  const isListed = listing?.is_active === 1;
  const marketplace_override = overrideOf(listing?.marketplace_enabled);
  return {
    ...outletNames(store),
    is_active: isListed,
    is_listed: isListed,
    marketplace_override,
    marketplace_enabled: isListed && (marketplace_override ?? true),
    price_cents: listing?.price_cents ?? null,
    effective_price_cents: basePriceAtOutlet(cloud, store.id, product),
  };
}

/**
 * Units default the other way round from listings: without a row of its own at the outlet, a unit
 * is active. Its marketplace flag then comes from the product's stack, and the list price is given
 * beside the outlet's own price, which may be null.
 */
export function outletUnits(cloud: Cloud, product_id: string, store_id: string) {
  const { price_cents = 0 } = cloud.db.get('products', product_id) ?? {};
  return sellableUnits(cloud, product_id).map(({ uom_id, display_name, marketplace_enabled, ...unit }) => {
    const option = cloud.db.find('store_product_sell_options', { store_id, product_id, uom_id });
    const marketplace_override = overrideOf(option?.marketplace_enabled);
    return {
      uom_id,
      display_name: display_name ?? cloud.db.get('global_units', uom_id)?.name,
      is_active: option?.is_active !== 0,
      marketplace_override,
      marketplace_enabled: marketplace_override ?? marketplace_enabled === 1,
      sell_price_cents: option?.sell_price_cents ?? null,
      master_sell_price_cents: listPriceOf({ price_cents }, unit),
    };
  });
}
