/*
 * Removes a store's sample rows from the local database, together with the sale lines that name
 * sample products, and settles what the outbox still holds about them. Products go first, then the
 * rows that depend on them and their sale lines; after that, customers and categories still used
 * by the remaining records become ordinary rows, and the other samples are taken. The ids gathered
 * on the way decide which queued items are superseded and, when the cloud has to be told, which
 * deletes are queued. Each step runs on the connection passed in, so the caller sets the
 * transaction around the whole.
 */
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { updateRow } from '#db/rows.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { queueRecordId } from '#services/outbox/entity.ts';
import { markSuperseded } from '#services/outbox/marks.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { requestSync } from '#services/outbox/triggers.ts';

const OF_A_PRODUCT = [
  'inventory',
  'inventory_balances',
  'store_products',
  'store_product_sell_options',
  'product_uom_stacks',
] as const;

/**
 * The literal names double as the type of the table argument in deleteWhere, so a table outside
 * this list does not compile there.
 */
export const SAMPLE_TABLES = [
  ...OF_A_PRODUCT,
  'products',
  'product_categories',
  'customers',
  'transactions',
  'transaction_items',
  'sales',
  'sale_items',
  'sale_returns',
  'store_settings',
] as const;

const idsOf = async (db: LocalDb, sql: string, params: SqlParams): Promise<string[]> =>
  (await db.all<{ id: string }>(sql, params)).map(({ id }) => id);

/**
 * Table and column go into the SQL as text and must come from code, while the ids travel as one
 * bound list.
 */
const deleteWhere = (db: LocalDb, table: (typeof SAMPLE_TABLES)[number], column: string, ids: string[]) =>
  db.run(`DELETE FROM ${table} WHERE ${column} IN ${SQL_LIST}`, [listOf(ids)]);

/** A sale that went through a customer's account is part of a real debt, whatever was sold, and stays whole. */
async function deleteSampleLines(db: LocalDb, products: string[]) {
  // The ids are collected before the lines go, because afterwards nothing would tell which
  // transactions had held a sample.
  const touched = await idsOf(
    db,
    `SELECT DISTINCT transaction_id AS id FROM transaction_items line WHERE product_id IN ${SQL_LIST}
     AND NOT EXISTS (SELECT 1 FROM credit_transactions entry WHERE entry.transaction_id = line.transaction_id)`,
    [listOf(products)],
  );
  await db.run(`DELETE FROM transaction_items WHERE transaction_id IN ${SQL_LIST} AND product_id IN ${SQL_LIST}`, [
    listOf(touched),
    listOf(products),
  ]);
  // Only transactions without a remaining line count as emptied. A sale of one sample and one real
  // product is in touched but not here, so it keeps its header and its real line.
  const emptied = await idsOf(
    db,
    'SELECT value AS id FROM json_each(?) WHERE NOT EXISTS (SELECT 1 FROM transaction_items WHERE transaction_id = value)',
    [listOf(touched)],
  );
  await deleteWhere(db, 'transactions', 'id', emptied);
  await deleteWhere(db, 'sale_items', 'sale_id', emptied);
  await deleteWhere(db, 'sales', 'id', emptied);
  await deleteWhere(db, 'sale_returns', 'id', emptied);
  return { touched, emptied };
}

/** A sample that real records hang on has become real itself. */
async function adoptSamplesInUse(db: LocalDb, storeId: string): Promise<void> {
  // This must run after the sample lines are deleted, or a sale of nothing but samples would still
  // count as use of its customer.
  const usedBy = ['transactions', 'sales', 'credit_transactions', 'agent_visits']
    .map((table) => `EXISTS (SELECT 1 FROM ${table} WHERE customer_id = customers.id)`)
    .join(' OR ');
  await db.run(`UPDATE customers SET is_demo = 0 WHERE store_id = ? AND is_demo = 1 AND (${usedBy})`, [storeId]);
  // Sample products have left both tables by now, so a label is kept only for a product that
  // stays.
  await db.run(
    `UPDATE product_categories SET is_demo = 0 WHERE store_id = ? AND is_demo = 1
     AND (EXISTS (SELECT 1 FROM products WHERE shelf_label_id = product_categories.id AND deleted_at IS NULL)
       OR EXISTS (SELECT 1 FROM store_products WHERE shelf_label_id = product_categories.id))`,
    [storeId],
  );
}

/** What still waits to go up would make the deleted rows anew. */
async function settleUnsent(db: LocalDb, deleted: Set<string>): Promise<void> {
  // An item is moot if its own record was deleted or if its payload names a deleted product, as a
  // stock change might.
  const moot = (await listOpenQueueItems(db)).filter(
    ({ entity_type, entity_id, payload }) =>
      deleted.has(queueRecordId(entity_type, entity_id)) || deleted.has(firstText(asRecord(payload).product_id) ?? ''),
  );
  await markSuperseded(
    moot.map(({ id }) => id),
    'Sample data was cleared',
    db,
  );
}

export async function deleteSamples(storeId: string, { tellCloud }: { tellCloud: boolean }, db: LocalDb) {
  // The list of waiting uploads could not name what is gone from here.
  const names = new Map<string, string>();
  // Names are noted before the rows go, since the queued deletes still need them for their
  // payload.
  async function take(table: 'products' | 'product_categories' | 'customers'): Promise<string[]> {
    const sql = `SELECT id, name FROM ${table} WHERE store_id = ? AND is_demo = 1`;
    const rows = await db.all<{ id: string; name: string }>(sql, [storeId]);
    for (const { id, name } of rows) names.set(id, name);
    const ids = rows.map(({ id }) => id);
    await deleteWhere(db, table, 'id', ids);
    return ids;
  }

  // The order matters: a shelf counts as used while a product names it, and a customer while a
  // sale does. Adoption then sets is_demo to 0, which keeps those rows out of the two later takes.
  const products = await take('products');
  for (const table of OF_A_PRODUCT) await deleteWhere(db, table, 'product_id', products);
  const { touched, emptied: transactions } = await deleteSampleLines(db, products);
  await adoptSamplesInUse(db, storeId);
  const [categories, customers] = [await take('product_categories'), await take('customers')];

  // Old queue items are settled before the deletes below are queued; the other way round, the new
  // deletes would match the same ids and be superseded too.
  await settleUnsent(db, new Set([...products, ...categories, ...customers, ...transactions]));
  if (tellCloud) {
    // Categories are not among the queued deletes; their ids serve only to settle older items and
    // for the count returned.
    for (const [entityType, ids] of Object.entries({ products, customers, transactions })) {
      for (const id of ids) {
        // One press, and so one line among the waiting uploads.
        const payload = { id, name: names.get(id), samples_of: storeId };
        await enqueue({ entityType, entityId: id, operation: 'delete', payload }, db);
      }
    }
    requestSync(db);
  }
  // The flag is set even if no sample was found, and it hides the clear button from then on.
  await updateRow('store_settings', storeId, { demo_data_cleared: 1, updated_at: nowIso() }, db);
  return {
    productsDeleted: products.length,
    categoriesDeleted: categories.length,
    customersDeleted: customers.length,
    transactionsDeleted: touched.length,
  };
}
