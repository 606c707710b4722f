import { chosenLabelSql, shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Product } from './products.ts';

/** Outlets are sent the labels of their products, so none may carry another business's. An unknown one may still come. */
export function assertOwnLabel({ db }: Cloud, merchant_id: string | null, label: unknown): void {
  const home = db.get('stores', db.get('product_categories', firstText(label))?.store_id);
  if (home && home.merchant_id !== merchant_id)
    throw invalid('shelf_label_id', 'Choose a shelf label of this business.');
}

/** The label that the product stands under at the outlet. */
export function labelAt(
  { db }: Cloud,
  store_id: string,
  { id: product_id, shelf_label_id }: JsonRecord,
): string | null {
  const listing = db.find('store_products', { store_id, product_id: String(product_id) });
  const label = firstText(listing?.shelf_label_id ?? shelf_label_id);
  return db.get('product_categories', label)?.deleted_at ? null : label;
}

/** The products that stand on one shelf of an outlet. */
export const ON_SHELF_SQL = `SELECT t.id FROM products t
  ${shelfJoinSql(shelfLabelSql(chosenLabelSql(':store', 't'), 't'))}
  WHERE t.catalog_id = :catalog AND t.merchant_id = :merchant AND t.deleted_at IS NULL AND pc.id = :label`;

/** Sorts the product at one outlet; the others keep theirs. */
export function placeOnShelf(cloud: Cloud, store_id: string, product_id: string, label: string | null): void {
  assertOwnLabel(cloud, cloud.db.get('stores', store_id)?.merchant_id ?? null, label);
  const listing = cloud.db.find('store_products', { store_id, product_id });
  save(cloud, 'store_products', {
    store_id,
    product_id,
    shelf_label_id: label ?? '',
    is_active: listing?.is_active ?? 0,
  });
}

/** The other outlets of a catalog get a label with the first product that carries it. */
export function sendLabelAlong(cloud: Cloud, { shelf_label_id: id, catalog_id }: Product): void {
  if (!id || !cloud.db.get('product_categories', id)) return;
  const carriers = 'SELECT id FROM products WHERE shelf_label_id = ? AND catalog_id IS ? LIMIT 2';
  if (cloud.db.column(carriers, id, catalog_id).length === 1)
    save(cloud, 'product_categories', { id }, { touch: true });
}
