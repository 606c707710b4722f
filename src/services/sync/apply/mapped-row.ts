// From a row of the cloud to a row of the device, for any table, by what the schema declares.
import { coerceValue } from '#db/schema/coerce.ts';
import { type ColumnSpec, NOW } from '#db/schema/declare.ts';
import { type ColumnName, type Row, type TableName, tableOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { chunk, type JsonRecord } from '#lib/values.ts';

type Stored = string | number | null;
type Reader = (row: JsonRecord, now: string) => unknown;

/** Where a table departs from "every column takes the value of the same name". */
export interface RowMapping<T extends TableName = TableName> {
  from?: { [C in ColumnName<T>]?: Reader };
  /** Written on insert only, as `created_at` mostly is. */
  skipOnUpdate?: readonly ColumnName<T>[];
  /** `created_at` follows the cloud, which corrects what a wrong clock has dated. */
  isDatedByCloud?: boolean;
  preserveIfNull?: readonly ColumnName<T>[];
  /** A cloud without these columns sends back what was written here with them. */
  preserveIfMissing?: readonly ColumnName<T>[];
  /** An empty string or a null gives the column's default. */
  blankIsMissing?: boolean;
}

/** Few enough to be mapped and packed without a hitch on the page. */
const ROWS_PER_TRIP = 1000;

const COMMON_READERS: Record<string, Reader> = {
  store_id: (row) => (row.store_id === undefined ? row.tenant_id : row.store_id),
  tenant_id: (row) => row.tenant_id ?? row.store_id,
  created_at: (row, now) => row.created_at || row.updated_at || now,
  updated_at: (row, now) => row.updated_at || now,
  synced: () => 1,
};

function columnsOf<T extends TableName>(table: T, mapping: RowMapping<T>) {
  return Object.entries(tableOf(table).columns)
    .filter(([, { spec }]) => !spec.deviceOnly)
    .map(([columnName, { spec }]) => {
      const name = columnName as ColumnName<T>;
      const read: Reader = mapping.from?.[name] ?? COMMON_READERS[name] ?? ((row) => row[name]);
      return { name, resolve: resolverOf(spec, read, mapping.blankIsMissing) };
    });
}

/** Rows are whole: what is missing or unreadable goes back to the default. */
function resolverOf(spec: ColumnSpec, read: Reader, blankIsMissing = false) {
  const takesNull = spec.nullable && spec.kind !== 'flag' && !blankIsMissing;
  return (row: JsonRecord, now: string): Stored => {
    const value = read(row, now);
    if (value === null && takesNull) return null;
    const stored = blankIsMissing && value === '' ? null : coerceValue(spec.kind, value);
    return stored ?? (spec.default === NOW ? now : (spec.default ?? null));
  };
}

function buildMappedUpsertSql<T extends TableName>(table: T, names: ColumnName<T>[], mapping: RowMapping<T>): string {
  const { primaryKey } = tableOf(table);
  const untouched = [...primaryKey, ...(mapping.isDatedByCloud ? [] : ['created_at']), ...(mapping.skipOnUpdate ?? [])];
  const preserved = [...(mapping.preserveIfNull ?? []), ...(mapping.preserveIfMissing ?? [])];
  const updates = names
    .filter((name) => !untouched.includes(name))
    .map((name) =>
      preserved.includes(name) ? `${name} = COALESCE(excluded.${name}, ${name})` : `${name} = excluded.${name}`,
    );
  return `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})
    ON CONFLICT (${primaryKey.join(', ')}) DO UPDATE SET ${updates.join(', ')}`;
}

/** The rows as they would be stored. */
export function mapRows<T extends TableName>(
  table: T,
  rows: readonly JsonRecord[],
  mapping: RowMapping<T>,
  now: string,
): Row<T>[] {
  const columns = columnsOf(table, mapping);
  return rows.map((row) => Object.fromEntries(columns.map(({ name, resolve }) => [name, resolve(row, now)])) as Row<T>);
}

/** Inserts or updates the rows, thousands in one round trip. Columns of the device alone are never touched. */
export async function applyMappedRows<T extends TableName>(
  db: LocalDb,
  table: T,
  rows: readonly JsonRecord[],
  mapping: RowMapping<T> = {},
  now = nowIso(),
): Promise<void> {
  const columns = columnsOf(table, mapping);
  const names = columns.map(({ name }) => name);
  const preserveIfMissing = mapping.preserveIfMissing?.filter((name) => !rows.some((row) => name in row));
  const sql = buildMappedUpsertSql(table, names, { ...mapping, preserveIfMissing });
  // The page maps the next part while the worker writes the last.
  let writing: Promise<unknown> | undefined;
  for (const part of chunk(rows, ROWS_PER_TRIP)) {
    const values = part.map((row) => columns.map(({ resolve }) => resolve(row, now)));
    await writing;
    writing = db.runMany(sql, values);
  }
  await writing;
}
