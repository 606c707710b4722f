// Tills sell only what their outlet has. Whoever packs an order reads no more than the names of its goods, so with a program of their
// own somebody could book them as something else of that name, at any price.

import { formatCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { displayName } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { linesOf } from './lines.ts';

/** A till may sell a product that waits there in Review. */
const PRODUCTS_COME_WITHIN_MS = 3 * DAY_MS;

/** An outlet that has moved to another catalog has listed goods of its first one. */
function isOfOutlet(cloud: Cloud, store: Row<'stores'>, { product_id, product_name }: Row<'transaction_items'>) {
  const product = cloud.db.get('products', product_id);
  // One that came only after the sale may be something else.
  if (!product || (product_name && product_name.trim() !== product.name.trim())) return false;
  const isListed = () => cloud.db.find('store_products', { store_id: store.id, product_id: product.id }) !== undefined;
  return product.catalog_id === store.catalog_id || isListed();
}

const unknownIn = (cloud: Cloud, store: Row<'stores'>, saleId: string) =>
  linesOf(cloud, saleId).filter((line) => !isOfOutlet(cloud, store, line));

/** Call once the lines of a new sale are stored. */
export function noteUnknownGoods(cloud: Cloud, store: Row<'stores'>, sale: Row<'transactions'>): void {
  if (unknownIn(cloud, store, sale.id).length === 0) return;
  const news = { kind: 'unknown_goods', record_id: sale.id, store_id: store.id, user_id: sale.cashier_id };
  gather(cloud, news, PRODUCTS_COME_WITHIN_MS);
}

export function tellOfUnknownGoods(cloud: Cloud, { store, by, news }: Gathered): void {
  const name = displayName(cloud, by);
  for (const { record_id: id } of news) {
    const goods = unknownIn(cloud, store, id).map(
      ({ quantity, product_name, subtotal_cents }) =>
        `${quantityText(quantity)} × ${product_name} for ${formatCurrency(subtotal_cents, store.currency_code)}`,
    );
    if (goods.length === 0) continue;
    tellOf(cloud, {
      store_id: store.id,
      by,
      type: 'made_up',
      subject: `Goods that the outlet does not have, sold by ${name}`,
      body: `These are no products of this outlet, so nobody checks their price, and no count misses them. Please see what was handed over. A new product may still wait in Review on the till that made it.`,
      at: cloud.db.get('transactions', id)?.created_at ?? null,
      line: `sale ${saleNumber(cloud, id)}, ${goods.join(', ')}`,
    });
  }
}
