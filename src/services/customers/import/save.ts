// Saving imported customers, a chunk to a transaction, so that the till keeps selling meanwhile.
import { localDataEvents } from '#db/events.ts';
import { upsertRows } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import { enteredColumns } from '#db/schema/index.ts';
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { sleep } from '#lib/async.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { chunk, errorMessage } from '#lib/values.ts';
import { enqueueAll } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { assignCreateOwnership } from '../books/scope.ts';
import { customerColumns, organisationOf } from '../customer-records.ts';
import { storeCountryCode } from '../duplicates.ts';
import type { ImportRecord } from './classify.ts';

/**
 * Rows in one transaction, unless the caller asks for another size.
 */
const CHUNK_SIZE = 250;
const REDRAW_PAUSE_MS = 16;

type OutletRecord = ImportRecord & { store_id: string };

interface ImportItem {
  row: number;
  record: OutletRecord;
}

export interface ImportResult {
  row: number;
  status: 'imported' | 'failed' | 'not_started';
  customerId?: string;
  error?: string;
}

/**
 * Counts rows, apart from chunk and chunks; chunk starts at 1.
 */
export type ImportProgress = Record<'done' | 'total' | 'imported' | 'failed' | 'chunk' | 'chunks', number>;

interface BatchOptions {
  importBatchId?: string;
  chunkSize?: number;
  shouldStop?(): boolean;
  onProgress?(progress: ImportProgress): void;
}

/**
 * Shared by all chunks of one import, so that their customers carry the same batch and creator.
 */
interface Batch {
  batchId: string;
  createdBy: string | null;
}

/** Every column stands in every row, so that all rows go into one statement. */
const BLANK = Object.fromEntries(enteredColumns('customers').map((column) => [column, null]));

/**
 * Later spreads win: nulls first, then what the file gave, then the fixed values, so that no
 * column of the file can set an id or a balance. Only an explicit false makes a customer inactive;
 * a record that says nothing of it is active.
 */
function customerRowOf(record: OutletRecord, country: string, createdBy: string | null) {
  const now = nowIso();
  return {
    ...BLANK,
    ...customerColumns(record, country),
    ...organisationOf(record),
    id: newOutletId(record.store_id),
    store_id: record.store_id,
    name: record.name,
    total_purchases_cents: 0,
    credit_balance_cents: 0,
    total_visits: 0,
    is_active: record.is_active === false ? 0 : 1,
    created_by: createdBy,
    created_at: now,
    updated_at: now,
  };
}

/** All of them with their outbox rows, or none. They go to the pool: nobody owns them. */
async function insertImportedCustomers(items: ImportItem[], batch: Batch, db: LocalDb): Promise<ImportResult[]> {
  // Looked up once, for the outlet of the first item, and applied to all of them. The items of one
  // call must therefore belong to one outlet.
  const country = await storeCountryCode(items[0]?.record.store_id ?? '', db);
  // Each customer is made once, before any writing, so that the table, the outbox and the result
  // all name the same id.
  const made = items.map(({ row, record }) => ({
    row,
    record,
    customer: customerRowOf(record, country, batch.createdBy),
  }));
  // The order matters here too: the customer's own columns overwrite those of the profile, and the
  // last lines turn is_active from 0 or 1 into a boolean. Nulls are left out of what is sent.
  const payloads = made.map(({ row, record, customer }) => ({
    // The cloud keeps the terms on the business's profile.
    ...(customer.party_type === 'business' && { kind: 'business', ...enteredRow('customer_profiles', record) }),
    ...Object.fromEntries(Object.entries(customer).filter(([, value]) => value !== null)),
    id: customer.id,
    is_default: false,
    is_active: customer.is_active === 1,
    import_batch_id: batch.batchId,
    import_source_row: row,
  }));
  // If either write fails, both are undone, while the transaction around them stays usable. The
  // row-by-row second try in saveRows depends on that.
  return withSavepoint(db, async (db) => {
    const rows = made.map(({ customer }) => customer);
    await upsertRows('customers', rows, db);
    await enqueueAll(
      payloads.map((payload) => ({ entityType: 'customers', entityId: payload.id, operation: 'create', payload })),
      db,
    );
    return made.map(({ row, customer }) => ({ row, status: 'imported', customerId: customer.id }));
  });
}

/** At once where that works, which is many times quicker; else row by row, so that a bad one costs only itself. */
async function saveRows(items: ImportItem[], batch: Batch, db: LocalDb): Promise<ImportResult[]> {
  try {
    return await insertImportedCustomers(items, batch, db);
  } catch (error) {
    const results: ImportResult[] = [];
    for (const item of items) {
      // A failed batch is split into calls of one item each, and a failing call of one ends the
      // recursion. With 250 rows and one bad one, the first try saves nothing and the second gives
      // 249 imported and 1 failed, in the order of the items.
      if (items.length > 1) {
        results.push(...(await saveRows([item], batch, db)));
      } else {
        console.error('Import Error Row:', item.row, error);
        results.push({ row: item.row, status: 'failed', error: errorMessage(error, 'Could not save row') });
      }
    }
    return results;
  }
}

/**
 * Bad rows are already dealt with in saveRows; what is caught here is the transaction itself
 * failing. It takes back the rows that had succeeded within it, so the whole chunk is reported as
 * failed and the import goes on with the next.
 */
async function saveChunk(
  items: ImportItem[],
  batch: Batch,
  index: number,
  gather: Set<string>,
): Promise<ImportResult[]> {
  try {
    const label = `importCustomers:${batch.batchId}:${index}`;
    return await withDbTransaction((db) => saveRows(items, batch, db), { label, gather });
  } catch (cause) {
    const error = errorMessage(cause, 'Could not save this chunk');
    return items.map(({ row }) => ({ row, status: 'failed', error }));
  }
}

/**
 * Works through the chunks one after another and gives back one result for each row given, in the
 * same order. A failed chunk does not undo the earlier ones, which are committed by then.
 */
export async function importCustomersBatch(
  given: readonly (ImportItem | OutletRecord)[],
  actor: { actorUserId?: string | null; actorRole?: string | null } = {},
  { importBatchId, chunkSize = CHUNK_SIZE, shouldStop, onProgress }: BatchOptions = {},
) {
  const batch = { batchId: importBatchId ?? newSyncUuid(), createdBy: assignCreateOwnership(actor).created_by };
  // Bare records are numbered from 1 by their position; items keep the source row they came with.
  const items = given.map((item, index) => ('record' in item ? item : { row: index + 1, record: item }));
  // A size of zero or less becomes 1.
  const chunks = chunk(items, Math.max(1, chunkSize));
  const results: ImportResult[] = [];
  const tables = new Set<string>();
  const count = (status: ImportResult['status']) => results.filter((result) => result.status === status).length;

  for (const [index, rows] of chunks.entries()) {
    // Asked before each chunk, so a chunk under way is finished first. The loop goes on instead of
    // breaking off, to give the remaining rows their result; shouldStop must keep saying yes, or
    // saving resumes with the next chunk.
    if (shouldStop?.()) {
      results.push(...rows.map(({ row }) => ({ row, status: 'not_started' as const })));
      continue;
    }
    results.push(...(await saveChunk(rows, batch, index, tables)));
    const counts = { done: results.length, total: items.length, imported: count('imported'), failed: count('failed') };
    onProgress?.({ ...counts, chunk: index + 1, chunks: chunks.length });
    // Gives the screen time to draw the progress, and other work a turn, before the next
    // transaction.
    await sleep(REDRAW_PAUSE_MS);
  }

  const success = count('imported');
  // Told once, after the last chunk, and not at all if nothing was saved. The tables are those
  // gathered by the transactions.
  if (success > 0) {
    localDataEvents.emit({ tables: [...tables], source: 'local-write', reason: 'customer-import' });
    requestSync();
  }
  return { batchId: batch.batchId, success, failed: count('failed'), notStarted: count('not_started'), results };
}

/**
 * Copies each record, so the checked ones stay as they were.
 */
export const atOutlet = (storeId: string, items: { row: number; record: ImportRecord }[]): ImportItem[] =>
  items.map(({ row, record }) => ({ row, record: { ...record, store_id: storeId } }));
