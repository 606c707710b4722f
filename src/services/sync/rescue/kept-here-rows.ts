// What somebody has left on this device alone is in no upload, and the next download would not bring it.
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { isTableName, type TableName, tableOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import type { JsonRecord } from '#lib/values.ts';
import { SQL_KEPT_HERE } from '#services/outbox/kept-here.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';

/**
 * Stock, stacks and price tiers are looked up by product_id, whether or not they have outbox rows
 * of their own.
 */
const OF_PRODUCT = [
  'store_products',
  'inventory',
  'inventory_balances',
  'product_uom_stacks',
  'product_price_tiers',
] as const;

interface TableRows {
  table: TableName;
  rows: JsonRecord[];
}

/** The choices, and the records that exist nowhere else. */
export async function readKeptHere(db: LocalDb): Promise<TableRows[]> {
  const kept = await selectOutboxRows(SQL_KEPT_HERE, [], db);
  if (kept.length === 0) return [];
  const read = async (table: TableName, column: string, ids: readonly string[]): Promise<TableRows> => ({
    table,
    rows: await db.all<JsonRecord>(`SELECT * FROM ${table} WHERE ${column} IN ${SQL_LIST}`, [listOf(ids)]),
  });
  // The outbox rows go in whatever their operation, so a kept edit or removal is represented by
  // its queue row alone. Only creates have their record read as well.
  const found: TableRows[] = [{ table: 'sync_queue', rows: kept.map((row) => ({ ...row })) }];
  const created = Map.groupBy(
    kept.filter((row) => row.operation === 'create'),
    (row) => row.entity_type,
  );
  for (const [type, rows] of created) {
    const [key, another] = isTableName(type) ? tableOf(type).primaryKey : [];
    const ids = rows.map((row) => row.entity_id);
    // An outbox row has one entity_id, which can't address a table with a composite key. Such
    // types, and names that are no table, are left at their queue row.
    if (key && !another) found.push(await read(type as TableName, key, ids));
  }
  const productIds = (created.get('products') ?? []).map((row) => row.entity_id);
  // Without a created product, none of these tables is queried. One table can come up twice in the
  // result: a created inventory row and a created product each add an entry for it.
  for (const table of productIds.length > 0 ? OF_PRODUCT : []) found.push(await read(table, 'product_id', productIds));
  return found;
}
