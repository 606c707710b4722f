// Look-ups and writes for many rows at a time, each in one round trip.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { ColumnName, Row, TableName } from '#db/schema/index.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { parseTimeMs } from '#lib/time.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';

export const textOf = (value: unknown): string => firstText(value) ?? '';

/** The distinct strings that the rows hold in a column. */
export function valuesOf(rows: readonly JsonRecord[], column: string): string[] {
  const values = new Set<string>();
  for (const row of rows) values.add(textOf(row[column]));
  values.delete('');
  return [...values];
}

/** The stored rows with these ids, by id. */
export async function readStored<T extends TableName, C extends ColumnName<T> = never>(
  db: LocalDb,
  table: T,
  ids: readonly string[],
  columns: readonly C[] = [],
): Promise<Map<string, Pick<Row<T>, C>>> {
  if (ids.length === 0) return new Map();
  const sql = `SELECT ${['id', ...columns].join(', ')} FROM ${table} WHERE id IN ${SQL_LIST}`;
  const rows = await db.all<Pick<Row<T>, C> & { id: string }>(sql, [listOf(ids)]);
  return new Map(rows.map((row) => [row.id, row]));
}

/** Runs the statement once for each row, with the values of the named fields. */
export async function runForEach(
  db: LocalDb,
  sql: string,
  rows: readonly JsonRecord[],
  fields: readonly string[],
): Promise<void> {
  if (rows.length === 0) return;
  const values = rows.map((row) => fields.map((field) => row[field]) as SqlParams);
  await db.runMany(sql, values);
}

/**
 * The cloud dates each save, so this is news whatever its version says: after it was set back to a backup, it counts those anew.
 * The device may have more of them by an event than it had read of the feed.
 */
export const isSavedLater = (row: JsonRecord, stored: JsonRecord | undefined): boolean =>
  (parseTimeMs(row.updated_at) ?? -Infinity) > (parseTimeMs(stored?.updated_at) ?? Infinity);
