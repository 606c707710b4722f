// What an outlet charges a walk-in today, worked out as its tills do it.
import { resolvePosUnitPriceCents, withPercentOff } from '#lib/trade/product-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import type { Product } from './products.ts';

type Unit = Row<'product_uom_stacks'>;

/** The unit as the outlet sells it: at its own price, and with the product's discount. */
export function unitAtOutlet<U extends Unit>(cloud: Cloud, store_id: string, product: Product, unit: U): U {
  const { product_id, uom_id } = unit;
  const own = cloud.db.find('store_product_sell_options', { store_id, product_id, uom_id });
  const sold = { ...unit, sell_price_cents: own?.sell_price_cents ?? unit.sell_price_cents };
  if (uom_id !== product.base_uom_id) return sold;
  const cap = cloud.db.get('store_settings', store_id)?.max_product_discount_percent ?? null;
  return withPercentOff(sold, product, cap);
}

export function priceAtOutlet(cloud: Cloud, store_id: string, product: Product, unit: Unit): number {
  const base = { store_id, product_id: product.id, uom_id: product.base_uom_id };
  const ownPrice = cloud.db.find('store_product_sell_options', base)?.sell_price_cents;
  const here = { ...product, price_cents: ownPrice ?? product.price_cents };
  return resolvePosUnitPriceCents(here, unitAtOutlet(cloud, store_id, product, unit), cloud.now()).unitPriceCents;
}

/** Of one base unit. */
export function basePriceAtOutlet(cloud: Cloud, store_id: string, product: Product): number {
  const { id: product_id, base_uom_id: uom_id } = product;
  const unit = uom_id ? cloud.db.find('product_uom_stacks', { product_id, uom_id, deleted_at: null }) : undefined;
  return unit ? priceAtOutlet(cloud, store_id, product, unit) : product.price_cents;
}
