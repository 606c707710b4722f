import { retireProduct } from '../catalog/products.ts';
import type { Cloud } from '../core/cloud.ts';
import { remove } from '../core/rows.ts';
import { removeCustomer } from '../customers/customers.ts';
import { recountPurchases } from '../sales/transactions.ts';

/** Of sample goods alone, and no part of a debt. The goods that a device made up never came here. */
export function isSampleSale({ db }: Cloud, transaction_id: string): boolean {
  const isSample = (productId: string | null) => productId && db.get('products', productId)?.is_demo !== 0;
  return (
    db.where('transaction_items', { transaction_id }).every(({ product_id }) => isSample(product_id)) &&
    !db.find('credit_transactions', { transaction_id })
  );
}

export function removeSampleSale(cloud: Cloud, id: string): void {
  for (const table of ['transactions', 'sales', 'orders', 'sale_returns'] as const) remove(cloud, table, { id });
  recountPurchases(cloud, cloud.db.get('transactions', id)?.customer_id ?? null);
}

/** A deleted product's listing keeps its label. */
const STANDS_UNDER_SQL = `SELECT 1 FROM products WHERE deleted_at IS NULL
  AND (shelf_label_id = ?1 OR id IN (SELECT product_id FROM store_products WHERE shelf_label_id = ?1))`;

/** Takes away what the device takes away; anything left here would come back with its next download. */
export function removeSampleData(cloud: Cloud, store_id: string): void {
  const { db } = cloud;
  const samples = { store_id, is_demo: 1, deleted_at: null };
  for (const product of db.where('products', samples)) {
    for (const { transaction_id: id } of db.where('transaction_items', { product_id: product.id })) {
      const isLive = db.find('transactions', { id, store_id, deleted_at: null });
      if (isLive && isSampleSale(cloud, id)) removeSampleSale(cloud, id);
    }
    retireProduct(cloud, product);
  }
  for (const { id } of db.where('product_categories', samples)) {
    if (!db.first(STANDS_UNDER_SQL, id)) remove(cloud, 'product_categories', { id });
  }
  for (const customer of db.where('customers', { ...samples, is_default: 0 })) {
    const tables = ['transactions', 'credit_transactions', 'agent_visits'] as const;
    if (!tables.some((table) => db.find(table, { customer_id: customer.id }))) removeCustomer(cloud, customer);
  }
}
