// What the steps of an import share: clearing an outlet's rows and writing the cloud's, both around what is unsent.

import { breaksConstraint } from '#db/errors.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { TableName } from '#db/schema/index.ts';
import { withSavepoint } from '#db/transaction.ts';
import { reportOf } from '#lib/attempt.ts';
import type { RowBatches } from '#lib/shelved-rows.ts';
import { asRecords, chunk, firstNumber, type JsonRecord } from '#lib/values.ts';
import type { ApplyContext } from '../../apply/applier.ts';
import { withOwnEdits } from '../../apply/apply-change.ts';
import { dropLettersOf, pendingLocalReason, recordDeferredChanges } from '../../apply/dead-letters.ts';
import { writeIsolatingFailures } from '../../apply/isolate-failures.ts';
import { textOf } from '../../apply/stored-rows.ts';
import { applierOf } from '../../apply/tables/index.ts';

const ROWS_PER_STEP = 5000;

/** Nothing works without one of these, so a bad one fails the whole download. */
const ESSENTIAL_TABLES: readonly TableName[] = ['stores', 'store_settings', 'inventory_locations'];

/** Too many to be tried one by one, and written several lists at a time. What can't be stored is told beforehand. */
const LONG_HISTORIES: readonly TableName[] = ['transactions', 'sales', 'credit_transactions'];

export const canBeStored = (table: TableName, row: JsonRecord): boolean =>
  table === 'credit_transactions'
    ? firstNumber(row.amount_cents) !== null
    : asRecords(row.items).every((line) => textOf(line.id) !== '');

export type Rows = readonly JsonRecord[];

export interface ImportStep {
  /** What is being saved, as a person would call it. */
  subject: string;
  saved: number;
  total: number;
  /** Of the whole import. */
  fraction: number;
}

export interface ImportRun extends ApplyContext {
  storeId: string;
  onSaved?(subject: string, count: number, saved: number, total: number): void;
}

/** Deletes the outlet's rows of a table, but for those with an unsent change. */
export async function clearOutletRows({ db, storeId, work }: ImportRun, table: TableName): Promise<void> {
  const sql = `DELETE FROM ${table} WHERE store_id = ? AND id NOT IN ${SQL_LIST}`;
  await db.run(sql, [storeId, listOf(work.idsOf(table))]);
}

export const withStore = (rows: Rows, storeId: string): JsonRecord[] =>
  rows.map((row) => (row.store_id ? row : { ...row, store_id: row.tenant_id ?? storeId }));

export const liveRows = (rows: Rows): JsonRecord[] => rows.filter((row) => !row.deleted_at);

/** Keeps the cloud's rows to be applied later; the feed will not bring them again. */
export async function parkRows({ db }: ImportRun, table: TableName, rows: Rows, reason?: string): Promise<void> {
  if (rows.length === 0) return;
  const { keyOf } = applierOf(table);
  await dropLettersOf(db, table, rows.map(keyOf));
  await recordDeferredChanges(
    db,
    rows.map((data) => ({
      change: { table, operation: data.deleted_at ? 'delete' : 'update', entity_id: keyOf(data), data },
      reason: reason ?? pendingLocalReason(table, keyOf(data)),
    })),
  );
}

export async function inSteps(run: ImportRun, subject: string, rows: Rows, write: (rows: Rows) => Promise<void>) {
  let saved = 0;
  for (const part of chunk(rows, ROWS_PER_STEP)) {
    await write(part);
    saved += part.length;
    run.onSaved?.(subject, part.length, saved, rows.length);
  }
}

/** So that of a long list only a part is in memory. It counts on through the batches, as if they were one. */
export async function inBatches(
  run: ImportRun,
  list: RowBatches,
  write: (run: ImportRun, rows: Rows) => Promise<void>,
  atOnce = 1,
): Promise<void> {
  let saved = 0;
  const onSaved: ImportRun['onSaved'] = (subject, count) => {
    saved += count;
    run.onSaved?.(subject, count, saved, list.length);
  };
  const writing = new Set<Promise<unknown>>();
  try {
    // The next is read while the last are written.
    for (const rows of list.takeBatches()) {
      if (writing.size === atOnce) await Promise.race(writing);
      // A failed one stays, so that the next wait meets it.
      const batch: Promise<unknown> = write({ ...run, onSaved }, rows).then(() => writing.delete(batch));
      writing.add(batch);
    }
    await Promise.all(writing);
  } finally {
    // The transaction ends with this import, and nothing may come after it.
    await Promise.allSettled(writing);
  }
}

async function writeOrPark(run: ImportRun, table: TableName, rows: Rows, write: (rows: Rows) => Promise<void>) {
  const writeAllOrNone = (part: Rows) => withSavepoint(run.db, () => write(part));
  for (const { row, error } of await writeIsolatingFailures(rows, writeAllOrNone, breaksConstraint)) {
    console.warn('[LocalStoreService] Failed to import a row, routing to DLQ:', table, row.id, error);
    await parkRows(run, table, [row], reportOf(error));
  }
}

/** Writes the rows as the feed would, or with `write`. Parks those that are invalid or would overwrite unsent work. */
export async function importRows(
  run: ImportRun,
  table: TableName,
  subject: string,
  rows: Rows,
  write = (part: Rows): Promise<void> => applierOf(table).write(part, run),
): Promise<void> {
  const applier = applierOf(table);
  const named = rows.filter(applier.keyOf);
  const isHeld = await applier.findHeld(named, run);
  const edits = run.work.editsOf(table);
  const isMerged = (row: JsonRecord) => edits.size > 0 && edits.has(applier.keyOf(row));
  await parkRows(
    run,
    table,
    named.filter((row) => isHeld(row) || isMerged(row)),
  );
  const written = named.filter((row) => !isHeld(row) || isMerged(row));
  let free = await withOwnEdits(applier, written, run);
  if (LONG_HISTORIES.includes(table)) {
    const incomplete = free.filter((row) => !canBeStored(table, row));
    if (incomplete.length > 0) free = free.filter((row) => canBeStored(table, row));
    await parkRows(run, table, incomplete, 'The row is incomplete');
  }
  const isWrittenWhole = [...ESSENTIAL_TABLES, ...LONG_HISTORIES].includes(table);
  await inSteps(run, subject, free, isWrittenWhole ? write : (part) => writeOrPark(run, table, part, write));
}
