// The one way in which rows are written: it raises the version and tells the log.

import * as catalog from '#db/schema/catalog.ts';
import { coerceValue } from '#db/schema/coerce.ts';
import { type ColumnSpec, NOW } from '#db/schema/declare.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { parseTimeMs } from '#lib/time.ts';
import { type JsonRecord, parseJson } from '#lib/values.ts';
import { MOST_CENTS, MOST_QUANTITY } from '../contract/words.ts';
import { isSentDown } from './audiences.ts';
import type { Cloud } from './cloud.ts';
import { type Filter, makeRow, matchSql, type Stored, type StoredRow } from './database.ts';
import { noteFieldChanges } from './field-changes.ts';
import { notePastPrices } from './past-prices.ts';
import { invalid } from './refusal.ts';
import { hasColumn, oncePerTable, type Patch, type Row, type TableName, tableOf } from './tables.ts';
import { keyOf } from './wire.ts';

export interface SaveOptions {
  /** The version that a device gave its own copy; the cloud's must lie above it. */
  above?: number | null;
  /** Counts as a change even when no column differs, as when only its lines did. */
  touch?: boolean;
  /** What the row tells of happened earlier than it said. Else nothing changes when a row was made. */
  isBackdated?: boolean;
}

/** Whole numbers above 2^53 can't be read again, nor can sums. So a barcode in a field for money must not get in. */
const MOST: Partial<Record<ColumnSpec['kind'], number>> = {
  cents: MOST_CENTS,
  integer: Number.MAX_SAFE_INTEGER,
  real: MOST_QUANTITY,
};

/** By how many versions a device can be ahead with its own changes. */
const MOST_AHEAD = 1e6;

/** What is added up here stops at the limit: refused would be the next row, which is right. */
const SUMS = ['customers.total_purchases_cents', 'customers.credit_balance_cents'];

function readable(table: TableName, name: string, value: Stored, most = Infinity): Stored {
  if (typeof value !== 'number' || Math.abs(value) <= most) return value;
  if (SUMS.includes(`${table}.${name}`)) return Math.sign(value) * most;
  throw invalid(name, `The ${name.replaceAll('_', ' ')} is too large.`);
}

function toStored(table: TableName, name: string, { kind }: ColumnSpec, value: unknown): Stored {
  if (kind === 'json' && value !== null)
    return JSON.stringify(typeof value === 'string' ? (parseJson(value) ?? value) : value);
  return readable(table, name, coerceValue(kind, value), MOST[kind]);
}

const specsOf = oncePerTable((table) =>
  Object.entries(tableOf(table).columns).map(([name, { spec }]) => ({ name, spec })),
);

const catalogFigures = oncePerTable((table) =>
  Object.hasOwn(catalog, table)
    ? specsOf(table).filter(({ name, spec }) => ['cents', 'real'].includes(spec.kind) && name !== 'stock_quantity')
    : [],
);

/**
 * At a price below zero a till would take a sale for a return, and a pack of nothing holds no goods. What stood there
 * before may be carried along.
 */
function assertSellable(table: TableName, values: StoredRow, before: StoredRow | undefined): void {
  for (const { name } of catalogFigures(table)) {
    const value = values[name];
    const isTooSmall = typeof value === 'number' && (name === 'conversion_factor' ? value <= 0 : value < 0);
    if (isTooSmall && value !== before?.[name]) throw invalid(name, `The ${name.replaceAll('_', ' ')} is too small.`);
  }
}

/** The columns that a patch may name. */
const patchable = oncePerTable(
  (table) =>
    new Map(
      specsOf(table).flatMap(({ name, spec }) =>
        spec.deviceOnly || name === 'version' || name === 'updated_at' ? [] : [[name, spec]],
      ),
    ),
);

/** What a patch sets a column to; undefined if it doesn't name it, or gives a null where none is allowed. */
function storedValue(table: TableName, patch: object, name: string, columns = patchable(table)): Stored | undefined {
  const value = (patch as JsonRecord)[name];
  const spec = value === undefined ? undefined : columns.get(name);
  if (!spec) return undefined;
  const stored = toStored(table, name, spec, value);
  return stored === null && !spec.nullable ? undefined : stored;
}

/** Sets what the patch says of the known columns, as it is stored. */
function setStored(row: StoredRow, table: TableName, patch: object): StoredRow {
  const columns = patchable(table);
  for (const name of Object.keys(patch)) {
    const stored = storedValue(table, patch, name, columns);
    if (stored !== undefined) row[name] = stored;
  }
  return row;
}

/** The known columns of a patch as they are stored. */
export const storedValues = (table: TableName, patch: object): StoredRow => setStored({}, table, patch);

const isStamp = ({ name, spec }: { name: string; spec: ColumnSpec }): boolean =>
  spec.default === NOW || name === 'created_at' || name === 'updated_at';

/** What a row holds of which nothing is said, but for the time in `stamps`. Something has to be said of what it `needs`. */
const unsaid = oncePerTable((table) => {
  const specs = specsOf(table);
  const fallbacks = specs.map((each) => (isStamp(each) ? null : ((each.spec.default as Stored | undefined) ?? null)));
  return {
    row: makeRow(table, fallbacks),
    stamps: specs.filter(isStamp).map(({ name }) => name),
    needs: specs.flatMap((each, at) =>
      each.spec.nullable || isStamp(each) || fallbacks[at] !== null ? [] : each.name,
    ),
  };
});

function blankRow(table: TableName, now: string): StoredRow {
  const row = { ...unsaid(table).row };
  for (const name of unsaid(table).stamps) row[name] = now;
  return row;
}

function assertWhole(table: TableName, row: StoredRow): void {
  const missing = unsaid(table).needs.find((name) => row[name] === null);
  if (missing) throw invalid(missing, `The ${missing.replaceAll('_', ' ')} is missing.`);
}

const placeOf = (table: TableName, id: Stored | undefined): string => `${table}:${id}`;

/** Of what had this id before and has another one now. */
function leftFrom({ db, memory }: Cloud, table: TableName, id: Stored | undefined): Row<'left_ids'> | undefined {
  memory.hasLeftIds ??= db.first('SELECT 1 FROM left_ids LIMIT 1') !== undefined;
  return memory.hasLeftIds ? db.get('left_ids', placeOf(table, id)) : undefined;
}

/** Undefined where nothing has ever left this id. */
export function presentIdOf(cloud: Cloud, table: TableName, id: string): string | undefined {
  const next = leftFrom(cloud, table, id)?.present_id;
  return next ? (presentIdOf(cloud, table, next) ?? next) : undefined;
}

/** Makes the row, or changes the columns that the patch names. */
export function save<T extends TableName>(cloud: Cloud, table: T, patch: Patch<T>, options: SaveOptions = {}): Row<T> {
  const key = tableOf(table).primaryKey.map((name) => storedValue(table, patch, name) ?? null);
  const before = cloud.db.byKey(table, key) as StoredRow | undefined;
  const now = cloud.nowIso();
  const row = setStored(before ? { ...before } : blankRow(table, now), table, patch);
  if (before) {
    if ('created_at' in row && !options.isBackdated) row.created_at = before.created_at ?? null;
    if (!options.touch && Object.keys(patch).every((name) => row[name] === before[name])) return before as Row<T>;
  } else {
    assertWhole(table, row);
    // The device's clock may run ahead. What a price is, and was, hangs on when it was made.
    if ((parseTimeMs(row.created_at) ?? 0) > cloud.now()) row.created_at = now;
  }

  assertSellable(table, row, before);
  if ('updated_at' in row) row.updated_at = now;
  if ('version' in row) {
    const last = before ? before.version : leftFrom(cloud, table, key[0])?.last_version;
    // Writes that are logged as one change are one version.
    const next = Number(last ?? 0) + (before && cloud.hasUnloggedChange(table, row) ? 0 : 1);
    const above = Math.trunc(options.above ?? 0);
    row.version = above < next + MOST_AHEAD ? Math.max(next, above + 1) : next;
  }
  cloud.db.put(table, row, before);
  noteFieldChanges(cloud, table, row, before);
  notePastPrices(cloud, table, before, row);

  const operation = row.deleted_at ? 'delete' : before ? 'update' : 'create';
  if (isSentDown(table)) cloud.noteChange({ table, operation, row, before });
  return row as Row<T>;
}

/** A new row, with a new id unless the patch brings one. */
export const create = <T extends TableName>(cloud: Cloud, table: T, patch: Patch<T>): Row<T> =>
  save(cloud, table, { ...patch, id: (patch as { id?: unknown }).id ?? newSyncUuid() });

/**
 * Ids that every device makes alike can be worked out by anybody, and used for something else before. What stands there
 * then goes on under a new id, which this returns. Devices keep what is gone with its version, and take only what is newer
 * under that id: the record whose id it is comes with a version above.
 */
export function moveAside<T extends TableName>(
  cloud: Cloud,
  table: T,
  row: Row<T> & { id: string },
  id = newSyncUuid(),
): string {
  const heard = cloud.db.number(`SELECT rowid FROM ${table} WHERE id = ?`, row.id);
  create(cloud, table, { ...row, id } as Patch<T>);
  remove(cloud, table, { id: row.id } as Filter<T>);
  cloud.logChanges();
  const left = cloud.db.byKey(table, [row.id]) as StoredRow | undefined;
  cloud.memory.hasLeftIds = true;
  const last_version = Number(left?.version ?? 0);
  save(cloud, 'left_ids', { id: placeOf(table, row.id), last_version, present_id: id });
  cloud.db.run(`DELETE FROM ${table} WHERE id = ?`, row.id);
  // It is no newer for that to whoever asks what was heard first.
  cloud.db.run(`UPDATE ${table} SET rowid = ? WHERE id = ?`, heard, id);
  return id;
}

/** For bulk loads: no device hears of it, so the caller must expire the cursors. */
export function insertUnlogged<T extends TableName>(cloud: Cloud, table: T, row: Filter<T>, at: string): void {
  cloud.db.put(table, { ...blankRow(table, at), ...(row as StoredRow) });
}

/** Deletes the live rows that match: by their mark where they have one, else for good. */
export function remove<T extends TableName>(cloud: Cloud, table: T, filter: Filter<T>): void {
  const deleted_at = cloud.nowIso();
  for (const row of cloud.db.where(table, filter) as StoredRow[]) {
    if (hasColumn(table, 'deleted_at')) {
      if (!row.deleted_at) save(cloud, table, { ...row, deleted_at } as Patch<T>);
      continue;
    }
    if (isSentDown(table)) {
      cloud.noteChange({ table, operation: 'delete', row: { ...row, deleted_at } });
      cloud.logChanges();
    }
    cloud.db.run(`DELETE FROM ${table} AS t WHERE ${matchSql(tableOf(table).primaryKey)}`, ...keyOf(table, row));
  }
}

/** From now on `winner_id` stands for the id of a record of that kind, which may have had no row. */
export function mergeId(
  cloud: Cloud,
  table: 'customers' | 'global_units' | 'product_categories',
  id: string,
  winner_id: string,
): void {
  save(cloud, 'merged_ids', { id: `${table}:${id}`, winner_id });
}

/** The id that stands for this one today: its own, unless its row was merged into another. */
export function survivorId<Id extends string | null>(cloud: Cloud, table: TableName, id: Id): string | Id {
  const winner = cloud.db.get('merged_ids', `${table}:${id}`)?.winner_id;
  return winner ? survivorId(cloud, table, winner) : id;
}
