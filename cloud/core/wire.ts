// Rows as they travel: whole, flags as booleans, structured columns as objects. SQLite writes the JSON, because a
// snapshot holds some hundred thousand of them.

import type { JsonRecord } from '#lib/values.ts';
import { type Database, type Filter, matchSql, type Params, type Stored } from './database.ts';
import { type Row, type TableName, tableOf } from './tables.ts';

const NEVER_SENT = ['synced', 'upload_intent', 'business_id', 'applies_balance'];

export const sentColumns = (table: TableName): string[] =>
  Object.entries(tableOf(table).columns)
    .filter(([name, { spec }]) => !spec.deviceOnly && !NEVER_SENT.includes(name))
    .map(([name]) => name);

const linesSql = (table: TableName, parentColumn: string): string =>
  `json((SELECT json_group_array(${wireSql(table, 'line')}) FROM ${table} line
    WHERE line.${parentColumn} = t.id AND line.deleted_at IS NULL))`;

const TENANT = () => ({ tenant_id: 't.store_id' });

const COMPUTED: Partial<Record<TableName, () => Record<string, string>>> = {
  products: () => ({
    stock_quantity: 'coalesce((SELECT quantity FROM inventory WHERE product_id = t.id AND store_id = @store), 0)',
  }),
  product_images: () => ({ thumbnail_url: 't.image_thumbnail_url' }),
  transactions: () => ({
    ...TENANT(),
    user_id: 't.cashier_id',
    items: linesSql('transaction_items', 'transaction_id'),
  }),
  sales: () => ({ items: linesSql('sale_items', 'sale_id') }),
  payment_allocations: TENANT,
  payment_balance_allocations: TENANT,
  use_credit_allocations: TENANT,
};

function valueSql(table: TableName, alias: string, name: string): string {
  const value = `${alias}.${name}`;
  const kind = tableOf(table).columns[name]?.spec.kind;
  if (kind === 'flag') return `json(CASE ${value} WHEN 1 THEN 'true' WHEN 0 THEN 'false' END)`;
  return kind === 'json' ? `json(${value})` : value;
}

const built = new Map<TableName, string>();

/** SQL for the JSON of the row `t`. A product's stock is that of the outlet in the parameter `@store`. */
export function wireSql(table: TableName, alias = 't'): string {
  const known = alias === 't' && built.get(table);
  if (known) return known;
  const stored = Object.fromEntries(sentColumns(table).map((name) => [name, valueSql(table, alias, name)]));
  const members = Object.entries({ ...stored, ...COMPUTED[table]?.() }).map(([name, sql]) => `'${name}', ${sql}`);
  const sql = `json_object(${members.join(', ')})`;
  if (alias === 't') built.set(table, sql);
  return sql;
}

/** `condition` is SQL over the row `t`, and may end in an order and a limit. */
export const queryWire = (db: Database, table: TableName, condition: string, ...params: Params): JsonRecord[] =>
  db
    .column<string>(`SELECT ${wireSql(table)} FROM ${table} t WHERE ${condition}`, ...params)
    .map((row) => JSON.parse(row));

export function wireRows<T extends TableName>(db: Database, table: T, filter: Filter<T>): JsonRecord[] {
  const values = Object.values(filter) as Stored[];
  return queryWire(db, table, `${matchSql(Object.keys(filter))} ORDER BY +t.rowid`, ...values);
}

export const keyOf = (table: TableName, row: object): Stored[] =>
  tableOf(table).primaryKey.map((column) => (row as Record<string, Stored>)[column] ?? null);

/** The row as it now stands. */
export function wire<T extends TableName>(
  db: Database,
  table: T,
  row: Filter<T> | Row<T>,
  storeId?: string,
): JsonRecord {
  const condition = matchSql(tableOf(table).primaryKey);
  return queryWire(db, table, condition, { store: storeId ?? null }, ...keyOf(table, row))[0] ?? {};
}
