import { chosenLabelSql, namesakeOf, shelfJoinSql, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { entityIdOf } from '../core/change-log.ts';
import type { Cloud } from '../core/cloud.ts';
import { fieldChanges } from '../core/field-changes.ts';
import { invalid } from '../core/refusal.ts';
import { mergeId, remove, save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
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
    shelf_label_id: survivorId(cloud, 'product_categories', label) ?? '',
    is_active: listing?.is_active ?? 0,
  });
}

/** Nobody has sorted the product anew: a colleague's choice that comes late is still judged by when this one was made. */
function moveToLabel<T extends 'products' | 'store_products'>(
  cloud: Cloud,
  table: T,
  row: Row<T>,
  label: string,
): void {
  const chosen = fieldChanges(cloud, table, entityIdOf(table, row)).shelf_label_id;
  cloud.madeMsOf = () => chosen?.made_ms ?? 0;
  try {
    save(cloud, table, { ...row, shelf_label_id: label });
  } finally {
    cloud.madeMsOf = null;
  }
}

/**
 * Two tills without a network may give one name to two labels. The outlet keeps the one that it had, with the goods of
 * both.
 */
export function joinNamesake(cloud: Cloud, id: string | null): void {
  const { db } = cloud;
  const label = db.find('product_categories', { id, deleted_at: null });
  if (!label) return;
  const labels = db.where('product_categories', { store_id: label.store_id, deleted_at: null });
  const namesake = namesakeOf(labels, label.name, label.id);
  if (!namesake) return;
  remove(cloud, 'product_categories', { id });
  // Only while it has its goods is it known which outlets to tell.
  cloud.logChanges();
  const under = { shelf_label_id: id };
  for (const row of db.where('products', { ...under, deleted_at: null }))
    moveToLabel(cloud, 'products', row, namesake.id);
  for (const row of db.where('store_products', under)) moveToLabel(cloud, 'store_products', row, namesake.id);
  mergeId(cloud, 'product_categories', label.id, namesake.id);
  save(cloud, 'product_categories', { id: namesake.id }, { touch: true });
}

/** The other outlets of a catalog get a label with the first product that carries it. */
export function sendLabelAlong(cloud: Cloud, { shelf_label_id: id, catalog_id }: Product): void {
  if (!id || !cloud.db.get('product_categories', id)) return;
  const carriers = 'SELECT id FROM products WHERE shelf_label_id = ? AND catalog_id IS ? LIMIT 2';
  if (cloud.db.column(carriers, id, catalog_id).length === 1)
    save(cloud, 'product_categories', { id }, { touch: true });
}
