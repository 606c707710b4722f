// A withdrawn product has no stock, and no count misses its goods. So the others who run the outlet read what there was.

import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Actor } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import type { Gathered } from '../messages/gathered.ts';
import { tellOf } from '../messages/send.ts';
import { type Product, retireProduct } from './products.ts';

/**
 * What a place owes takes nothing off what lies at another. Goods that are packed for an order, or on their way to another
 * place, may still come back.
 */
const IN_STOCK = `SELECT total(quantity) FROM (
  SELECT max(0, quantity_base) AS quantity FROM inventory_balances WHERE product_id = ?1
  UNION ALL SELECT -quantity_change FROM inventory_adjustments JOIN sales ON sales.id = reference_id
    WHERE product_id = ?1 AND fulfillment_status IN ${OPEN_STAGES.list}
  UNION ALL SELECT base_quantity FROM shipment_lines JOIN transfers ON transfers.id = shipment_id
    WHERE product_id = ?1 AND transfers.status = 'shipped')`;

type Worker = Pick<Actor, 'store' | 'userId'>;

/** Of a sample only what people have put there is more than a figure. */
const HAS_COME = `SELECT 1 FROM inventory_adjustments
  WHERE product_id = ? AND quantity_change > 0 AND adjusted_by IS NOT NULL AND coalesce(reference_type, '') NOT IN ${OF_SALE.list} LIMIT 1`;

/** Takes the product out of the whole business for somebody who has asked for it. */
export function withdrawProduct(cloud: Cloud, worker: Worker, product: Product): void {
  const quantity = cloud.db.number(IN_STOCK, product.id);
  retireProduct(cloud, product);
  if (quantity > 0 && (!product.is_demo || cloud.db.first(HAS_COME, product.id)))
    tell(cloud, worker, product, quantity);
}

function tell(cloud: Cloud, { store, userId: by }: Worker, product: Product, quantity: number): void {
  const name = displayName(cloud, by);
  const price = formatCurrency(Math.round(quantity * product.price_cents), store.currency_code);
  tellOf(cloud, {
    store_id: store.id,
    by,
    type: 'withdrawn_goods',
    subject: `Goods of deleted products: ${name}`,
    body: `${name} has deleted these products, and their stock with them, or goods of theirs came in afterwards: no count will ask for these goods any more. Please see where they are.`,
    at: cloud.nowIso(),
    line: `${quantityText(quantity)} × ${product.name}, worth ${price}${product.deleted_at ? ', came in since' : ''}`,
  });
}

/** Goods came in, or back, after their product was withdrawn. */
export function tellOfComeTooLate(cloud: Cloud, { store, by, news }: Gathered): void {
  const moved = news.flatMap(({ record_id }) => cloud.db.get('inventory_adjustments', record_id) ?? []);
  for (const [id, same] of Map.groupBy(moved, ({ product_id }) => product_id)) {
    const product = cloud.db.get('products', id);
    const quantity = sumBy(same, ({ quantity_change }) => quantity_change);
    if (product?.deleted_at) tell(cloud, { store, userId: by }, product, quantity);
  }
}
