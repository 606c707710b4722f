import { formatCurrency } from '#lib/money.ts';
import { withdrawProduct } from '../catalog/withdrawn-goods.ts';
import type { Cloud } from '../core/cloud.ts';
import { remove } from '../core/rows.ts';
import { removeCustomer } from '../customers/customers.ts';
import type { Actor } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { recountPurchases } from '../sales/transactions.ts';

/** The goods that a device made up never came here, and are known by their ids. */
function isSample({ db }: Cloud, productId: string | null): boolean {
  const product = db.get('products', productId);
  return product ? product.is_demo === 1 : /^prod_/.test(productId ?? '');
}

/** Of sample goods alone, and no part of a debt. */
export function isSampleSale(cloud: Cloud, transaction_id: string): boolean {
  const lines = cloud.db.where('transaction_items', { transaction_id });
  const isOfSamples = lines.length > 0 && lines.every(({ product_id }) => isSample(cloud, product_id));
  return isOfSamples && !cloud.db.find('credit_transactions', { transaction_id });
}

/** A new shop may have sold real goods as the samples that it found. */
function tellOfRemovedSale(cloud: Cloud, actor: Actor, id: string): void {
  const sale = cloud.db.get('transactions', id);
  if (!sale || sale.total_cents === 0) return;
  const amount = formatCurrency(sale.total_cents, actor.store.currency_code);
  tellOf(cloud, {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'deleted_sales',
    subject: 'Sales of sample goods were deleted',
    body: `${displayName(cloud, actor.userId)} has cleared the sample data, and these sales with it. They count nowhere any more. If real goods were sold as samples, the drawer holds their cash all the same.`,
    at: sale.created_at,
    line: `${saleNumber(cloud, id, sale.payment_ref)}, ${amount}`,
  });
}

export function removeSampleSale(cloud: Cloud, actor: Actor, id: string): void {
  tellOfRemovedSale(cloud, actor, id);
  for (const table of ['transactions', 'sales', 'orders', 'sale_returns'] as const) remove(cloud, table, { id });
  recountPurchases(cloud, cloud.db.get('transactions', id)?.customer_id ?? null);
}

/** A deleted product's listing keeps its label. */
const STANDS_UNDER_SQL = `SELECT 1 FROM products WHERE deleted_at IS NULL
  AND (shelf_label_id = ?1 OR id IN (SELECT product_id FROM store_products WHERE shelf_label_id = ?1))`;

/** By the sales of the outlet: to find lines by their product would take an index, and that some time at every sale. */
const SOLD_SAMPLES_SQL = `SELECT DISTINCT sale.id FROM transactions sale
  CROSS JOIN transaction_items line ON line.transaction_id = sale.id
  JOIN products ON products.id = line.product_id AND products.is_demo = 1
  WHERE sale.store_id = ? AND sale.deleted_at IS NULL`;

/** Takes away what the device takes away; anything left here would come back with its next download. */
export function removeSampleData(cloud: Cloud, actor: Actor): void {
  const { db } = cloud;
  const store_id = actor.store.id;
  const samples = { store_id, is_demo: 1, deleted_at: null };
  for (const id of db.column<string>(SOLD_SAMPLES_SQL, store_id))
    if (isSampleSale(cloud, id)) removeSampleSale(cloud, actor, id);
  for (const product of db.where('products', samples)) withdrawProduct(cloud, actor, product);
  for (const { id } of db.where('product_categories', samples)) {
    if (!db.first(STANDS_UNDER_SQL, id)) remove(cloud, 'product_categories', { id });
  }
  for (const customer of db.where('customers', { ...samples, is_default: 0 })) {
    const tables = ['transactions', 'credit_transactions', 'agent_visits'] as const;
    if (!tables.some((table) => db.find(table, { customer_id: customer.id }))) removeCustomer(cloud, customer);
  }
}
