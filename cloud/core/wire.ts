// Rows as they travel: whole, flags as booleans, structured columns as objects. SQLite writes the JSON of stored rows,
// because a snapshot holds some hundred thousand of them. One that was just written is at hand, and takes no SQL.

import type { ColumnKind } from '#db/schema/declare.ts';
import type { JsonRecord } from '#lib/values.ts';
import { type Database, type Filter, matchSql, type Params, type Stored, type StoredRow } from './database.ts';
import { oncePerTable, type Row, type TableName, tableOf } from './tables.ts';

const NEVER_SENT = ['synced', 'upload_intent', 'business_id', 'applies_balance'];

export const sentColumns = (table: TableName): string[] =>
  Object.entries(tableOf(table).columns)
    .filter(([name, { spec }]) => !spec.deviceOnly && !NEVER_SENT.includes(name))
    .map(([name]) => name);

/** What a row tells beside its columns. */
interface Computed {
  /** Over the row `t`. */
  sql(): string;
  /** The same as JSON, of a row at hand. */
  of(row: StoredRow, db: Database): string;
}

const sameAs = (column: string): Computed => ({
  sql: () => `t.${column}`,
  of: (row) => JSON.stringify(row[column]),
});

const linesOf = (table: TableName, parentColumn: string): Computed => ({
  sql: () => `json((SELECT json_group_array(${wireSql(table, 'line')}) FROM ${table} line
    WHERE line.${parentColumn} = t.id AND line.deleted_at IS NULL))`,
  of(row, db) {
    const lines = db.where(table, { [parentColumn]: row.id, deleted_at: null } as Filter<TableName>);
    return `[${lines.map((line) => wireText(db, table, line))}]`;
  },
});

const TENANT = { tenant_id: sameAs('store_id') };

const COMPUTED: Partial<Record<TableName, Record<string, Computed>>> = {
  products: {
    stock_quantity: {
      sql: () => 'coalesce((SELECT quantity FROM inventory WHERE product_id = t.id AND store_id = @store), 0)',
      // It depends on who asks.
      of: () => '0',
    },
  },
  product_images: { thumbnail_url: sameAs('image_thumbnail_url') },
  transactions: {
    ...TENANT,
    user_id: sameAs('cashier_id'),
    items: linesOf('transaction_items', 'transaction_id'),
  },
  sales: { items: linesOf('sale_items', 'sale_id') },
  payment_allocations: TENANT,
  payment_balance_allocations: TENANT,
  use_credit_allocations: TENANT,
};

const sentMembers = oncePerTable((table) => {
  const computed = Object.entries(COMPUTED[table] ?? {});
  const stored = sentColumns(table).filter((name) => !computed.some(([other]) => other === name));
  const { columns } = tableOf(table);
  const kindOf = (name: string) => columns[name]?.spec.kind;
  const asText = (kind: ColumnKind) => stored.filter((name) => kindOf(name) === kind);
  const [flags, structured] = [asText('flag'), asText('json')];
  const isPlain = (name: string) => stored.includes(name) && !flags.includes(name) && !structured.includes(name);
  return { stored, computed, flags, structured, others: Object.keys(columns).filter((name) => !isPlain(name)) };
});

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
  const { stored, computed } = sentMembers(table);
  const members = [
    ...stored.map((name) => `'${name}', ${valueSql(table, alias, name)}`),
    ...computed.map(([name, { sql }]) => `'${name}', ${sql()}`),
  ];
  const sql = `json_object(${members.join(', ')})`;
  if (alias === 't') built.set(table, sql);
  return sql;
}

/** The JSON of a row as it was read or written. */
export function wireText(db: Database, table: TableName, row: object): string {
  const { computed, flags, structured, others } = sentMembers(table);
  const stored = row as StoredRow;
  const plain: Record<string, unknown> = { ...stored };
  for (const name of others) plain[name] = undefined;
  for (const name of flags) plain[name] = stored[name] == null ? null : stored[name] === 1;
  let text = JSON.stringify(plain).slice(0, -1);
  for (const name of structured) text += `,"${name}":${stored[name] ?? null}`;
  for (const [name, { of }] of computed) text += `,"${name}":${of(stored, db)}`;
  return `${text}}`;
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
