// Applies changes of the cloud: a table at a time, in bulk, and never over something that is still unsent.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { type TableName, tableOf } from '#db/schema/index.ts';
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import { CONFIRM_CARD_PAYMENTS } from '#lib/trade/money/facts-from-notes.ts';
import { asRecord, firstNumber, type JsonRecord } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { withKeptHere } from '#services/outbox/kept-here.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import type { Applier, ApplyContext } from './applier.ts';
import { settleArrivedMovements, settleCounted } from './arrived-movements.ts';
import type { SyncChange } from './change.ts';
import {
  dropLettersOf,
  type ParkedChange,
  PROVISIONAL,
  pendingLocalReason,
  quarantineUnknownSyncChange,
  recordDeferredChanges,
  SAVED_SINCE,
} from './dead-letters.ts';
import { writeIsolatingFailures } from './isolate-failures.ts';
import { readLocalWork } from './local-work.ts';
import { readOwnSaves } from './own-saves.ts';
import { isSavedLater, readStored, textOf, valuesOf } from './stored-rows.ts';
import { APPLIERS, applierOf, groupChangesByTable } from './tables/index.ts';

/** A change whose row is complete enough to be written, and whose `entity_id` is the row's key. */
export type ReadyChange = SyncChange & { entity_id: string; data: JsonRecord };

interface BatchResult {
  applied: number;
  changedTables: Set<TableName>;
}

/** `hasMore`: the cloud has further changes to send after these. */
export async function openApplyContext(
  db: LocalDb,
  storeId?: string | null,
  { hasMore = false } = {},
): Promise<ApplyContext> {
  return {
    db,
    work: await readLocalWork(db),
    ownSaves: hasMore ? await readOwnSaves(db) : undefined,
    now: nowIso(),
    storeId: storeId ?? (await secureStorage.getCurrentStoreId()),
  };
}

/** Null for a change that names no row, or brings none. */
export function prepareChange(applier: Applier, change: SyncChange, now: string): ReadyChange | null {
  const data = { ...change.data };
  const at = change.server_timestamp ?? now;
  if (change.operation === 'delete') data.deleted_at ||= at;
  else if (Object.keys(data).length === 0) return null;
  if (!applier.keyOf(data)) data.id = change.entity_id;
  data.updated_at ||= change.server_timestamp;
  data.version = change.version ?? data.version;
  const key = applier.keyOf(data);
  return key ? { ...change, entity_id: key, data } : null;
}

/** It would put back what the cloud has saved from here since. */
const isOvertaken = ({ recordOf }: Applier, row: JsonRecord, { ownSaves }: ApplyContext): boolean =>
  (parseTimeMs(row.updated_at) ?? Infinity) < (ownSaves?.get(recordOf(row)) ?? 0);

/** What was typed here and waits, perhaps in Review, stays, as does what was left here; all else follows the cloud. */
export async function withOwnEdits(
  { table, keyOf }: Applier,
  rows: readonly JsonRecord[],
  { work, db }: ApplyContext,
): Promise<readonly JsonRecord[]> {
  const edits = work.editsOf(table);
  const shown = work.isAnyKeptHere ? await withKeptHere(table, rows, keyOf, db) : rows;
  return edits.size === 0 ? shown : shown.map((row) => ({ ...row, ...edits.get(keyOf(row)) }));
}

/** Which of the rows are not the cloud's as a whole, and are written again once the unsent is sent. */
export function findProvisional(applier: Applier, context: ApplyContext): (row: JsonRecord) => boolean {
  const isProvisional = applier.findProvisional?.(context);
  const edits = context.work.editsOf(applier.table);
  return (row) => edits.has(applier.keyOf(row)) || Boolean(isProvisional?.(row));
}

/** Returns, for each of the changes, why it must wait; null when it need not. */
export async function findWaits(applier: Applier, changes: readonly ReadyChange[], context: ApplyContext) {
  const { table, parent } = applier;
  const rows = changes.map((change) => change.data);
  const isHeld = await applier.findHeld(rows, context);
  const edits = context.work.editsOf(table);
  const parents = parent && (await readStored(context.db, parent.table, valuesOf(rows, parent.column)));
  return ({ operation, data, entity_id }: ReadyChange): string | null => {
    const isRemoval = operation === 'delete';
    if (!(isRemoval && applier.removesRegardless)) {
      const mayMerge = !data.deleted_at && edits.has(entity_id);
      if (isHeld(data) && !mayMerge) return pendingLocalReason(table, entity_id);
      if (isOvertaken(applier, data, context)) return SAVED_SINCE;
    }
    const parentId = parent && !isRemoval ? textOf(data[parent.column]) : '';
    return parentId && !parents?.has(parentId) ? `DEFERRED_MISSING_PARENT:${parent?.table}:${parentId}` : null;
  };
}

/** All of the changes or none. They name different rows, so removals may go first and make room. */
export function writeChanges(applier: Applier, changes: readonly ReadyChange[], context: ApplyContext): Promise<void> {
  const rowsOf = (removed: boolean) =>
    changes.filter((change) => (change.operation === 'delete') === removed).map((change) => change.data);
  const [removed, written] = [rowsOf(true), rowsOf(false)];
  return withSavepoint(context.db, async () => {
    if (removed.length > 0) await applier.remove(removed, context);
    if (written.length === 0) return;
    await applier.write(await withOwnEdits(applier, written, context), context);
  });
}

async function writeAllThatCanBe(
  applier: Applier,
  changes: ReadyChange[],
  context: ApplyContext,
): Promise<ParkedChange[]> {
  const failures = await writeIsolatingFailures(changes, (part) => writeChanges(applier, part, context));
  return failures.map(({ row: change, error }) => {
    console.warn('[backgroundSync] Failed to apply change, routing to DLQ:', change.table, change.operation, error);
    return { change, reason: reportOf(error) };
  });
}

/** Rows are whole, so of several changes of one row only the last matters; a removal also needs the row before it. */
function inRounds(changes: readonly ReadyChange[]): ReadyChange[][] {
  const last = new Map<string, ReadyChange>();
  const beforeRemoval = new Map<string, ReadyChange>();
  for (const change of changes) {
    const earlier = last.get(change.entity_id);
    if (change.operation !== 'delete') beforeRemoval.delete(change.entity_id);
    else if (earlier && earlier.operation !== 'delete') beforeRemoval.set(change.entity_id, earlier);
    last.delete(change.entity_id);
    last.set(change.entity_id, change);
  }
  return [[...beforeRemoval.values()], [...last.values()]].filter((round) => round.length > 0);
}

/** Those that are not older than what is stored. A change that does not say its age counts as new. */
export async function withoutOlder<T extends ReadyChange>(
  { table, ageColumn, keyOf }: Applier,
  changes: readonly T[],
  db: LocalDb,
): Promise<readonly T[]> {
  const [firstKey = 'id'] = tableOf(table).primaryKey;
  if (!ageColumn) return changes;
  const stored = await db.all<JsonRecord>(`SELECT * FROM ${table} WHERE ${firstKey} IN ${SQL_LIST}`, [
    listOf(
      valuesOf(
        changes.map((change) => change.data),
        firstKey,
      ),
    ),
  ]);
  const ageOf = (row: JsonRecord | undefined) =>
    ageColumn === 'version' ? firstNumber(row?.version) : parseTimeMs(row?.updated_at);
  const here = new Map(stored.map((row) => [keyOf(row), row]));
  return changes.filter(({ entity_id, data }) => {
    const row = here.get(entity_id);
    return (ageOf(data) ?? Infinity) >= (ageOf(row) ?? -Infinity) || isSavedLater(data, row);
  });
}

/** Writes what may be written and parks the rest. Returns the keys of the rows that were left unwritten. */
async function applyRound(applier: Applier, changes: ReadyChange[], context: ApplyContext): Promise<string[]> {
  const waitOf = await findWaits(applier, changes, context);
  const waiting = changes.flatMap((change) => {
    const reason = waitOf(change);
    return reason ? [{ change, reason }] : [];
  });
  const free = changes.filter((change) => !waitOf(change));
  const unwritten = [...waiting, ...(await writeAllThatCanBe(applier, free, context))];
  const unwrittenKeys = unwritten.map(({ change }) => textOf(change.entity_id));

  const isProvisional = findProvisional(applier, context);
  const provisional = free
    .filter((change) => isProvisional(change.data) && !unwrittenKeys.includes(change.entity_id))
    .map((change) => ({ change, reason: PROVISIONAL }));
  const keys = changes.map((change) => change.entity_id);
  await dropLettersOf(context.db, applier.table, keys);
  await recordDeferredChanges(context.db, [...unwritten, ...provisional]);
  return unwrittenKeys;
}

/** A transaction that came without its `sales` row gets one made here. */
async function projectMissingSales(db: LocalDb, transactionIds: string[]): Promise<void> {
  const missing = await db.all<{ id: string; store_id: string }>(
    `SELECT id, store_id FROM transactions t
     WHERE id IN ${SQL_LIST} AND deleted_at IS NULL AND NOT EXISTS (SELECT 1 FROM sales WHERE id = t.id)`,
    [listOf(transactionIds)],
  );
  for (const { id, store_id } of missing) {
    await withSavepoint(db, () => legacyLocalToSales(db, store_id, id)).catch((error) =>
      console.warn('[backgroundSync] missing-sale materialize from transaction failed', id, error),
    );
  }
}

/** It comes after the payment and its share. */
const tellsOfCard = ({ table, data }: SyncChange): boolean =>
  table === 'transactions' && Boolean(asRecord(data?.metadata).card_paid_cents);

/** Inside the caller's transaction. A change that fails leaves nothing behind but its dead letter. */
export async function applyChanges(changes: readonly SyncChange[], opened: ApplyContext): Promise<BatchResult> {
  const result: BatchResult = { applied: 0, changedTables: new Set() };
  const moved = changes.filter(({ table }) => table === 'inventory_adjustments');
  const context = await settleArrivedMovements(
    opened,
    moved.map(({ entity_id, data }) => ({ id: entity_id, ...data })),
  );
  let transactionIds: string[] = [];
  for (const [table, ofTable] of groupChangesByTable(changes)) {
    const applier = APPLIERS.get(table);
    if (!applier) {
      for (const change of ofTable) await quarantineUnknownSyncChange(context.db, change);
      continue;
    }
    const ready = ofTable.flatMap((change) => prepareChange(applier, change, context.now) ?? []);
    if (ready.length < ofTable.length) console.warn('[backgroundSync] Skipping change with no data:', table);
    const news = await withoutOlder(applier, ready, context.db);
    let unwritten = new Set<string>();
    for (const round of inRounds(news)) unwritten = new Set(await applyRound(applier, round, context));

    const written = news.map((change) => change.entity_id).filter((key) => !unwritten.has(key));
    if (written.length === 0) continue;
    result.applied += written.length;
    for (const changed of [applier.table, ...applier.touches]) result.changedTables.add(changed);
    if (table === 'transactions') transactionIds = written;
  }
  await settleCounted(
    context.db,
    moved.map(({ data }) => data),
  );
  if (transactionIds.length > 0) await projectMissingSales(context.db, transactionIds);
  if (changes.some(tellsOfCard)) await context.db.run(CONFIRM_CARD_PAYMENTS);
  return result;
}

/** True when the change was handled; false when it was skipped, or parked to be tried again. */
export function applyChangeToDatabase(db: LocalDb, change: SyncChange): Promise<boolean> {
  return withDbTransaction(async (db) => (await applyChanges([change], await openApplyContext(db))).applied > 0, {
    db,
  });
}

/** Adopts the cloud's rows whatever is unsent: for answers to a push, and for a person's "keep the cloud's". */
export function writeServerRows(db: LocalDb, table: TableName, rows: readonly JsonRecord[]): Promise<void> {
  return withDbTransaction(
    async (db) => {
      const applier = applierOf(table);
      // Uploads are of every outlet on the device, so the open one says nothing about these rows.
      await applier.write(rows, { db, work: await readLocalWork(db), now: nowIso(), storeId: null });
    },
    { db },
  );
}
