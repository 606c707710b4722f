// A withdrawn product has no stock, and no count misses its goods. So the others who run the outlet read what there was.

import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Actor } from '../members/access.ts';
import { displayName } from '../members/members.ts';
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

/** Takes the product out of the whole business for somebody who has asked for it. */
export function withdrawProduct(cloud: Cloud, { store, userId }: Actor, product: Product): void {
  const quantity = cloud.db.number(IN_STOCK, product.id);
  retireProduct(cloud, product);
  if (quantity === 0) return;
  const name = displayName(cloud, userId);
  const price = formatCurrency(Math.round(quantity * product.price_cents), store.currency_code);
  const deed = {
    store_id: store.id,
    by: userId,
    type: 'withdrawn_goods',
    subject: `Products deleted with goods in stock by ${name}`,
    body: `${name} has deleted these products, and their stock with them: no count will ask for these goods any more. Please see where they are.`,
    at: cloud.nowIso(),
    line: `${quantityText(quantity)} × ${product.name}, sold for ${price}`,
  };
  tellOf(cloud, deed);
}
