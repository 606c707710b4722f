// Rows by their key. Only names that the schema declares reach the SQL; other keys and undefined values are left out.
import { chunk } from '#lib/values.ts';
import { withLocalDb } from './connection.ts';
import { type NewRow, type Row, type TableName, tableOf } from './schema/index.ts';
import { withDbTransaction } from './transaction.ts';
import type { LocalDb, SqlParams, SqlValue } from './types.ts';

/** The id, or for a key of several columns an object that holds them. */
type RowKey<T extends TableName> = string | Partial<Row<T>>;

type Values = Record<string, SqlValue>;

/** Small enough that copying one message to the worker never holds up the screen. */
const ROWS_PER_MESSAGE = 2000;

const givenColumns = (table: TableName, row: Values): string[] =>
  Object.keys(tableOf(table).columns).filter((column) => row[column] !== undefined);

const valuesOf = (row: Values, columns: string[]): SqlParams => columns.map((column) => row[column]);

/** "?, ?, ?" for an IN list. */
export const placeholders = (values: readonly unknown[]): string => values.map(() => '?').join(', ');

function byKey(table: TableName, key: string | object): { where: string; params: SqlParams } {
  const { primaryKey } = tableOf(table);
  const params = typeof key === 'string' ? [key] : valuesOf(key as Values, primaryKey);
  if (params.length !== primaryKey.length || params.includes(undefined)) {
    throw new Error(`A row of ${table} is named by ${primaryKey.join(' and ')}`);
  }
  return { where: primaryKey.map((column) => `${column} = ?`).join(' AND '), params };
}

export async function getRow<T extends TableName>(table: T, key: RowKey<T>, db?: LocalDb): Promise<Row<T> | null> {
  const { where, params } = byKey(table, key);
  return withLocalDb((db) => db.first<Row<T>>(`SELECT * FROM ${table} WHERE ${where}`, params), db);
}

const insertSql = (table: TableName, columns: string[]): string =>
  `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${placeholders(columns)})`;

export async function insertRow<T extends TableName>(table: T, row: NewRow<T>, db?: LocalDb): Promise<void> {
  const columns = givenColumns(table, row as Values);
  await withLocalDb((db) => db.run(insertSql(table, columns), valuesOf(row as Values, columns)), db);
}

/** Sets the given columns and no others, not `updated_at` either. False when no row was changed. */
export async function updateRow<T extends TableName>(
  table: T,
  key: RowKey<T>,
  changes: Partial<Row<T>>,
  db?: LocalDb,
): Promise<boolean> {
  const { where, params } = byKey(table, key);
  const columns = givenColumns(table, changes as Values);
  if (columns.length === 0) return false;
  const sql = `UPDATE ${table} SET ${columns.map((column) => `${column} = ?`).join(', ')} WHERE ${where}`;
  const result = await withLocalDb((db) => db.run(sql, [...valuesOf(changes as Values, columns), ...params]), db);
  return result.changes > 0;
}

/** Removes the row for good. False when there was none. */
export async function deleteRow<T extends TableName>(table: T, key: RowKey<T>, db?: LocalDb): Promise<boolean> {
  const { where, params } = byKey(table, key);
  const result = await withLocalDb((db) => db.run(`DELETE FROM ${table} WHERE ${where}`, params), db);
  return result.changes > 0;
}

// e.g. table = 'products'
// e.g. given = ['id', 'name']
// e.g. borrowed = []
function upsertSql(table: TableName, given: string[]): string {
  const { columns, primaryKey } = tableOf(table);
  const missingKey = primaryKey.find((column) => !given.includes(column));
  if (missingKey) throw new Error(`A row of ${table} lacks its ${missingKey}`);

  // SQLite tests NOT NULL before it sees the conflict, so a partial row borrows what it lacks from the stored one.
  const borrowed = Object.entries(columns)
    .filter(([column, { spec }]) => !spec.nullable && spec.default === undefined && !given.includes(column))
    .map(([column]) => column);
  const sameRow = primaryKey.map((column) => `${column} = ?${given.indexOf(column) + 1}`).join(' AND ');
  const values = [
    ...given.map((_, position) => `?${position + 1}`),
    ...borrowed.map((column) => `(SELECT ${column} FROM ${table} WHERE ${sameRow})`),
  ];
  const updates = given
    .filter((column) => !primaryKey.includes(column))
    .map((column) => `${column} = excluded.${column}`);
  return `INSERT INTO ${table} (${[...given, ...borrowed].join(', ')}) VALUES (${values.join(', ')})
    ON CONFLICT (${primaryKey.join(', ')}) DO ${updates.length > 0 ? `UPDATE SET ${updates.join(', ')}` : 'NOTHING'}`;
}

/** Inserts the row, or sets the given columns of the stored one. */
export async function upsertRow<T extends TableName>(table: T, row: Partial<Row<T>>, db?: LocalDb): Promise<void> {
  const columns = givenColumns(table, row as Values);
  await withLocalDb((db) => db.run(upsertSql(table, columns), valuesOf(row as Values, columns)), db);
}

interface Batch {
  sql: string;
  paramSets: SqlParams[];
}

/** Rows with the same columns share a statement. A key that comes again starts new batches, so the later row wins. */
function toBatches(table: TableName, rows: readonly Values[], sqlFor: typeof upsertSql): Batch[] {
  const { primaryKey } = tableOf(table);
  const batches: Batch[] = [];
  const openBatches = new Map<string, Batch>();
  const seenKeys = new Set<string>();
  for (const row of rows) {
    const key = valuesOf(row, primaryKey).join();
    if (seenKeys.has(key)) openBatches.clear();
    seenKeys.add(key);

    const columns = givenColumns(table, row);
    const shape = columns.join();
    let batch = openBatches.get(shape);
    if (!batch) {
      batch = { sql: sqlFor(table, columns), paramSets: [] };
      openBatches.set(shape, batch);
      batches.push(batch);
    }
    batch.paramSets.push(valuesOf(row, columns));
  }
  return batches;
}

async function writeRows(table: TableName, rows: readonly object[], sqlFor: typeof upsertSql, db?: LocalDb) {
  if (rows.length === 0) return;
  const write = async (db: LocalDb) => {
    for (const part of chunk(rows as readonly Values[], ROWS_PER_MESSAGE)) {
      for (const { sql, paramSets } of toBatches(table, part, sqlFor)) await db.runMany(sql, paramSets);
    }
  };
  await withDbTransaction(write, { db, label: `write ${table}` });
}

/** `insertRow` for many rows, in one transaction and few messages. */
export const insertRows = <T extends TableName>(table: T, rows: readonly NewRow<T>[], db?: LocalDb): Promise<void> =>
  writeRows(table, rows, insertSql, db);

/** Likewise, but whatever row is there already stays as it is. */
export const addMissingRows = (table: TableName, rows: readonly object[], db?: LocalDb): Promise<void> =>
  writeRows(table, rows, (name, columns) => `${insertSql(name, columns)} ON CONFLICT DO NOTHING`, db);

/** `upsertRow` for many rows, likewise. */
export const upsertRows = <T extends TableName>(
  table: T,
  rows: readonly Partial<Row<T>>[],
  db?: LocalDb,
): Promise<void> => writeRows(table, rows, upsertSql, db);
