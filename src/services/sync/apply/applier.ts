// How rows from the cloud are written to a table: the default, and what a table may override.
import { type TableName, tableOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { LocalWork } from './local-work.ts';
import { applyMappedRows, type RowMapping } from './mapped-row.ts';
import { type OwnSaves, recordOf } from './own-saves.ts';
import { readStored, runForEach, textOf } from './stored-rows.ts';

export interface ApplyContext {
  db: LocalDb;
  /** The outlet whose feed or snapshot this is. */
  storeId: string | null;
  now: string;
  work: LocalWork;
  /** Given while the cloud has more to send: a state from before such a save is not the record's last. */
  ownSaves?: OwnSaves;
}

type Rows = readonly JsonRecord[];
type Writer = (rows: Rows, context: ApplyContext) => Promise<void>;
type RowTest = (row: JsonRecord) => boolean;

export interface Applier {
  table: TableName;
  /** Other tables that its writes change. */
  touches: readonly TableName[];
  /** The row's key, as the outbox also uses it; empty when a part of it is missing. */
  keyOf(row: JsonRecord): string;
  /** Which of the rows would overwrite something that this device has not sent. */
  findHeld(rows: Rows, context: ApplyContext): RowTest | Promise<RowTest>;
  /** Which of the rows are written with unsent changes laid over them, and so again once those are sent. */
  findProvisional?(context: ApplyContext): RowTest;
  /** What the row belongs to among the device's own saves. */
  recordOf(row: JsonRecord): string;
  /** The parent row; a change is parked until its parent is on the device. */
  parent?: { table: TableName; column: string };
  /** A removal goes through even while the row has an unsent change. */
  removesRegardless?: boolean;
  /** Only the cloud sets this column here, so a change with a lower value than is stored is dropped. */
  ageColumn?: 'version' | 'updated_at';
  write: Writer;
  /** The rows carry the time of their removal as `deleted_at`. */
  remove: Writer;
}

export const keyFrom =
  (...columns: string[]) =>
  (row: JsonRecord): string => {
    const parts = columns.map((column) =>
      textOf(column === 'store_id' ? (row.store_id ?? row.tenant_id) : row[column]),
    );
    return parts.includes('') ? '' : parts.join(':');
  };

export const nothingHeld = (): RowTest => () => false;

export const mapped =
  <T extends TableName>(table: T, mapping?: RowMapping<T>): Writer =>
  (rows, { db, now }) =>
    applyMappedRows(db, table, rows, mapping, now);

export const deleteRows =
  (table: TableName): Writer =>
  (rows, { db }) =>
    runForEach(db, `DELETE FROM ${table} WHERE id = ?`, rows, ['id']);

export const markDeleted =
  (table: TableName, { switchOff = false } = {}): Writer =>
  (rows, { db }) => {
    const [key = 'id'] = tableOf(table).primaryKey;
    const sql = `UPDATE ${table} SET deleted_at = ?, updated_at = ?${switchOff ? ', is_active = 0' : ''} WHERE ${key} = ?`;
    return runForEach(db, sql, rows, ['deleted_at', 'deleted_at', key]);
  };

/**
 * A change that waits holds the cloud's row back only where this device has the row itself. After a repair it has the
 * change alone, and the record would be missing for as long as nobody decides about it.
 */
export async function findChangedHere(
  table: TableName,
  keyOf: Applier['keyOf'],
  rows: Rows,
  { db, work }: ApplyContext,
): Promise<RowTest> {
  const unsent = rows.map(keyOf).filter((key) => work.idsOf(table).has(key));
  const hasId = tableOf(table).primaryKey.join() === 'id';
  const here = hasId ? await readStored(db, table, unsent) : new Set(unsent);
  const removed = work.removedIdsOf(table);
  const held = new Set([...here.keys(), ...removed]);
  return (row: JsonRecord) => held.size > 0 && held.has(keyOf(row));
}

/** A table that mirrors the cloud's: rows are upserted, wait for their own outbox row, and are marked when deleted. */
export function mirror(table: TableName, differences: Partial<Applier> = {}): Applier {
  const keyOf = differences.keyOf ?? keyFrom(...tableOf(table).primaryKey);
  return {
    table,
    touches: [],
    keyOf,
    findHeld: (rows, context) => findChangedHere(table, keyOf, rows, context),
    recordOf: (row) => recordOf(table, keyOf(row)),
    write: mapped(table),
    remove: markDeleted(table),
    ...differences,
  };
}
