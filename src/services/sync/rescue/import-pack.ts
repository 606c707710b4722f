// Puts a pack's rows back. All of them or none: a sale without its outbox rows would lose its stock movements.
import { introspectLocalSchema } from '#db/introspection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow, insertRow, placeholders, updateRow } from '#db/rows.ts';
import { coerceRow, coerceValue } from '#db/schema/coerce.ts';
import { enteredColumns, isTableName, tableOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb, SqlValue } from '#db/types.ts';
import { errorThen, nowIso, parseTimeMs } from '#lib/time.ts';
import { CONFIRM_CARD_PAYMENTS, withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { CALLED_OFF, UNDONE } from '#lib/trade/orders/called-off.ts';
import {
  asRecord,
  asRecords,
  firstNumber,
  firstText,
  isEqual,
  isRecord,
  type JsonRecord,
  parseJson,
  pick,
} from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { clockSetMs, likelyClockAheadMs, toLikelyCloudTime } from '#services/cloud/clock.ts';
import { resolveAndValidateCreditTransactionScope } from '#services/customers/ledger/credit-scope.ts';
import { putBackUnsentMovements } from '#services/inventory/unsent-stock.ts';
import { isEdit, LOCAL_BEFORE, replacedFields, toWire } from '#services/outbox/edit-payload.ts';
import { queueRecordId } from '#services/outbox/entity.ts';
import { markSuperseded, patchOutboxRows } from '#services/outbox/marks.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { isRemoval } from '#services/outbox/rules.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { openApplyContext } from '../apply/apply-change.ts';
import { readStored, textOf, valuesOf } from '../apply/stored-rows.ts';
import { applierOf } from '../apply/tables/index.ts';
import { moveBalances, readLedgerEntries } from '../apply/tables/ledger.ts';
import { summarizeQueuedChange } from '../health/change-summary.ts';
import { lookUpQueuedFacts } from '../health/queued-facts.ts';
import {
  checksumOf,
  type ImportCounts,
  isStepAhead,
  type QueueEntry,
  RELATED,
  type RelatedTable,
  type RescuePack,
  UnusablePackError,
} from './pack.ts';

/** Each of their rows moves stock or money of its own, so a newer one replaces no older one. */
const ADDITIVE_TYPES = ['inventory', 'inventory_adjustments', 'transactions'];

/** A pending row with one of these would be neither sent nor shown in Review. The cloud judges it afresh. */
const PARKING_REASONS = ['needs_review', 'non_retriable'];

const EDITS: unknown[] = ['update', 'upsert'];

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

const toSqlValue = (value: unknown) =>
  (typeof value === 'object' && value !== null ? JSON.stringify(value) : value) as SqlValue;

/** The pack may be older than the one spelling of payment methods, too. */
function storedValue(table: RelatedTable, column: string, value: unknown): SqlValue {
  const isMethod = tableOf(table).columns[column]?.spec.kind === 'method';
  return isMethod ? coerceValue('method', value) : toSqlValue(value);
}

/** As it is read: SQLite takes the first of two members with one name, and all others the last. */
const payloadText = ({ payload }: QueueEntry) => String(JSON.stringify(parseJson(String(toSqlValue(payload || '{}')))));

async function withResolvedStore(row: JsonRecord, storeId: string, db: LocalDb): Promise<JsonRecord | null> {
  const customer = await getRow('customers', firstText(row.customer_id) ?? '', db);
  const scope = resolveAndValidateCreditTransactionScope({ ...row, contextStoreId: storeId, customer }, null);
  if (scope.ok) return { ...row, store_id: scope.storeId, tenant_id: undefined };
  console.warn('[EmergencyRescue] Skipping credit row with invalid scope', row.id, scope.error);
  return null;
}

const ENTRIES_OF = `SELECT customer_id, type, amount_cents, cheque_details, deleted_at FROM credit_transactions
  WHERE customer_id IN ${SQL_LIST}`;

/**
 * A customer who is here already owes what the cloud says, which leaves out the ledger rows of the pack. One who comes with
 * it owes what the rows say that are here by then: the download or the feed brings the others, and counts them.
 */
async function withBalancesInStep(pack: RescuePack, db: LocalDb, insert: () => Promise<number>): Promise<number> {
  const { credit_transactions: entries = [], customers = [] } = pack.related;
  const ids = valuesOf(customers, 'id');
  const alreadyHere = await readStored(db, 'customers', [...ids, ...valuesOf(entries, 'customer_id')]);
  const readTheirs = async () =>
    (await readLedgerEntries(db, valuesOf(entries, 'id'))).filter((row) => alreadyHere.has(textOf(row.customer_id)));
  const before = await readTheirs();
  const inserted = await insert();
  const ofNew = await db.all<JsonRecord>(ENTRIES_OF, [listOf(ids.filter((id) => !alreadyHere.has(id)))]);
  await moveBalances(db, before, [...(await readTheirs()), ...ofNew]);
  return inserted;
}

/** Whether a sale's rows replace those that are here. Either side may have voided it since. */
async function compareSales(
  { exportedAt, clock, related: { transactions = [] } }: RescuePack,
  isLater: boolean,
  db: LocalDb,
) {
  const packed = new Map(transactions.map((row) => [textOf(row.id), row]));
  const here = await readStored(db, 'transactions', [...packed.keys()], ['version', 'payment_status']);
  // The clock may have been set in between.
  const packedAt = toLikelyCloudTime(exportedAt, { clock_ahead_ms: clock?.aheadMs, clock_set_ms: clock?.setMs });
  const madeSince = (await listOpenQueueItems(db)).filter(
    (row) => row.entity_type === 'transactions' && toLikelyCloudTime(row.created_at, row) > packedAt,
  );
  const changedSince = new Set(madeSince.map((row) => queueRecordId(row.entity_type, row.entity_id)));
  return (id: string): boolean => {
    const [row, stored] = [packed.get(id), here.get(id)];
    if (!row || !stored) return isLater;
    if (changedSince.has(id)) return false;
    if (isLater) return true;
    const isVoided = CALLED_OFF.includes(row.payment_status) && !CALLED_OFF.includes(stored.payment_status);
    return isVoided && (firstNumber(row.version) ?? 0) >= (stored.version ?? 0);
  };
}

async function insertRelated(pack: RescuePack, isLater: boolean, db: LocalDb): Promise<number> {
  const { tables } = await introspectLocalSchema(db, { includeTables: RELATED.map(({ table }) => table) });
  const isLaterSale = await compareSales(pack, isLater, db);
  let inserted = 0;
  for (const { table, column: key, ids } of RELATED) {
    for (const given of pack.related[table] ?? []) {
      const isNewer = ids === 'sales' ? isLaterSale(textOf(given[key])) : isLater && table !== 'customers';
      const verb = isNewer ? 'INSERT OR REPLACE' : 'INSERT OR IGNORE';
      const whole = withFactsFromNotes(table, table === 'customers' ? { ...given, credit_balance_cents: 0 } : given);
      const row = table === 'credit_transactions' ? await withResolvedStore(whole, pack.storeId, db) : whole;
      // The pack may be older than an update that dropped or renamed a column.
      const columns = Object.keys(tables[table]?.columns ?? {}).filter((column) => row?.[column] !== undefined);
      if (!row || columns.length === 0) continue;
      const sql = `${verb} INTO ${quoted(table)} (${columns.map(quoted)}) VALUES (${placeholders(columns)})`;
      const values = columns.map((column) => storedValue(table, column, row[column]));
      inserted += (await db.run(sql, values)).changes;
    }
  }
  await db.run(CONFIRM_CARD_PAYMENTS);
  return inserted;
}

const recordOf = ({ entity_type, entity_id }: Pick<QueueEntry, 'entity_type' | 'entity_id'>) =>
  `${entity_type}/${entity_id}`;

/**
 * Whether the cloud would take the edit for new, and undo what was changed since the pack was made. What the pack itself
 * changes once more goes up after it: `ofRecord` is all that it holds for the record.
 */
async function isOvertaken(entry: QueueEntry, ofRecord: QueueEntry[], pack: RescuePack, db: LocalDb) {
  const { entity_type = '', entity_id = '', operation, payload } = entry;
  const isSingleRow = isTableName(entity_type) && tableOf(entity_type).primaryKey.length === 1;
  if (!isSingleRow || !EDITS.includes(operation) || entity_type === 'transactions') return false;
  const row = await getRow(entity_type, entity_id, db);
  if (!row) return false;
  const edit = asRecord(payload);
  if (!isEdit(edit)) {
    // The pack's own row may be dated after the pack: the clock was put right in between.
    const packed = asRecords(asRecord(pack.related)[entity_type]).find(({ id }) => id === entity_id);
    const { updated_at } = row as JsonRecord;
    const isLater = (parseTimeMs(updated_at) ?? 0) > (parseTimeMs(pack.exportedAt) ?? Infinity);
    return isLater && updated_at !== packed?.updated_at;
  }
  const [stored, before] = [toWire(entity_type, row), asRecord(edit[LOCAL_BEFORE])];
  const later = ofRecord.slice(ofRecord.indexOf(entry)).map(({ payload }) => asRecord(payload));
  const isOfPack = (name: string) =>
    [before, ...later].some((values) => name in values && isEqual(stored[name], values[name]));
  return !Object.keys(before).every(isOfPack);
}

/** Two unsent edits of one record both go up, unless they set the same field. */
function isReplacedBy({ payload }: QueueEntry, newer: OutboxRow): boolean {
  const [edit, newerEdit] = [asRecord(payload), asRecord(newer.payload)];
  if (!isEdit(edit) || !isEdit(newerEdit) || isRemoval(edit)) return true;
  const fields = replacedFields(newerEdit);
  return replacedFields(edit).some((name) => fields.includes(name));
}

const ORDER_TYPES = ['sales', 'orders'];

async function showFields({ entity_type = '', entity_id = '', payload }: QueueEntry, fields: string[], db: LocalDb) {
  const isOfRow = isTableName(entity_type) && tableOf(entity_type).primaryKey.length === 1;
  // Whatever was changed of the order before that, it is off.
  const sale = ORDER_TYPES.includes(entity_type) && (await getRow('sales', entity_id, db));
  if (sale && UNDONE.includes(sale.lifecycle_status)) return;
  if (isOfRow && entity_type !== 'transactions')
    await updateRow(entity_type, entity_id, coerceRow(entity_type, pick(asRecord(payload), fields)), db);
}

/** Another device's changes, with the error that their times have told as if this clock had dated them. */
function datedHere({ queue, clock }: RescuePack): QueueEntry[] {
  return queue.map((entry) => {
    const { clock_ahead_ms: then = null, clock_set_ms } = entry;
    const setSinceMs = clock && typeof clock_set_ms === 'number' ? clock.setMs - clock_set_ms : 0;
    const errorMs = errorThen(then, clock?.aheadMs ?? then ?? 0, setSinceMs);
    return {
      ...entry,
      clock_ahead_ms: errorMs,
      clock_set_ms: clockSetMs() + errorMs - (likelyClockAheadMs() ?? 0),
    };
  });
}

interface ImportOptions {
  skipChecksum?: boolean;
  /** The database has lost what the pack holds, so nothing here is newer. */
  isLater?: boolean;
}

async function insertQueue(pack: RescuePack, isLater: boolean, db: LocalDb) {
  const { queue } = pack;
  // Read beforehand: an order and its next step, both in the pack, must not shut each other out.
  const replacing = (isLater ? [] : await listOpenQueueItems(db)).filter(
    (row) => !ADDITIVE_TYPES.includes(row.entity_type) && !queue.some((entry) => entry.id === row.id),
  );
  const [packed, newerOf] = [Map.groupBy(queue, recordOf), Map.groupBy(replacing, recordOf)];
  const wasOvertaken = async (entry: QueueEntry) =>
    !isLater && (await isOvertaken(entry, packed.get(recordOf(entry)) ?? [], pack, db));
  const overtaken: QueueEntry[] = [];
  const inserted: QueueEntry[] = [];
  for (const entry of queue) {
    const { id, entity_type, entity_id, operation, retry_policy_reason: reason } = entry;
    if (!id || !entity_type || !entity_id || !operation) continue;
    const known = await getRow('sync_queue', id, db);
    if (isLater && known && known.sync_status !== 'synced' && isStepAhead(entry, known)) {
      await updateRow('sync_queue', id, { payload: payloadText(entry) }, db);
      await showFields(entry, isTableName(entity_type) ? enteredColumns(entity_type) : [], db);
      inserted.push(entry);
      continue;
    }
    if (known) {
      // It went on from here, but what was changed since does not go back.
      if (isEdit(asRecord(entry.payload)) && (await wasOvertaken(entry))) overtaken.push(entry);
      continue;
    }
    const newer = newerOf.get(recordOf(entry)) ?? [];
    // What has been changed here is here.
    if (operation === 'create' && newer.length > 0) continue;
    if (newer.some((row) => isReplacedBy(entry, row)) || (await wasOvertaken(entry))) {
      overtaken.push(entry);
      continue;
    }
    const wasSent = entry.sync_status === 'processing' || entry.last_error || entry.retry_count;
    await insertRow(
      'sync_queue',
      {
        id,
        entity_type,
        entity_id,
        operation,
        payload: payloadText(entry),
        client_timestamp: entry.client_timestamp ?? nowIso(),
        // The cloud may hold it already; without a note the row would pass for one that never left the device.
        last_error: wasSent ? 'Restored from a backup' : null,
        last_server_version: entry.last_server_version,
        last_conflict_at: entry.last_conflict_at,
        retry_policy_reason: reason && !PARKING_REASONS.includes(reason) ? reason : null,
        created_by_user_id: entry.created_by_user_id,
        restored_at: nowIso(),
        created_at: entry.created_at ?? nowIso(),
        made_after: entry.made_after,
        clock_ahead_ms: entry.clock_ahead_ms,
        clock_set_ms: entry.clock_set_ms,
      },
      db,
    );
    inserted.push(entry);
  }
  return { inserted, overtaken };
}

/** A database that has only lost its last writes shows what was done since. In a new one the download sees to that. */
async function showRestored(entries: QueueEntry[], isLater: boolean, db: LocalDb): Promise<void> {
  const moved = entries.filter((entry) => entry.entity_type === 'inventory');
  await putBackUnsentMovements(
    moved.map(({ clock_ahead_ms = null, clock_set_ms = null, ...entry }) => ({
      id: String(entry.id),
      entity_id: String(entry.entity_id),
      payload: payloadText(entry),
      clock_ahead_ms,
      clock_set_ms,
    })),
    db,
  );
  const removed = entries.filter((entry) => entry.operation === 'delete');
  const context = await openApplyContext(db);
  for (const { entity_type = '', entity_id, payload } of removed) {
    if (!isTableName(entity_type)) continue;
    await applierOf(entity_type).remove([{ id: entity_id, deleted_at: context.now, ...asRecord(payload) }], context);
  }
  // What was changed here before the lost writes were back comes after them.
  for (const entry of isLater ? await listOpenQueueItems(db) : entries) {
    const edit = asRecord(entry.payload);
    if (isEdit(edit)) await showFields(entry, replacedFields(edit), db);
  }
}

/**
 * What was changed here before the lost writes were back comes after them in the cloud too, though this database had an
 * older version of the record by then. What is open here again, and was not when the pack was made, had gone up or become
 * part of the next step.
 */
async function letFollow({ queue }: RescuePack, lost: QueueEntry[], db: LocalDb): Promise<void> {
  const baseOf = ({ payload }: Pick<QueueEntry, 'payload'>) => firstNumber(asRecord(payload).base_version) ?? 0;
  const madeAt = (entry: QueueEntry | OutboxRow) => toLikelyCloudTime(entry.created_at ?? '', entry);
  const [packedIds, lostOf] = [new Set(queue.map(({ id }) => id)), Map.groupBy(lost, recordOf)];
  for (const row of await listOpenQueueItems(db)) {
    const ofRecord = lostOf.get(recordOf(row)) ?? [];
    if (packedIds.has(row.id) || ofRecord.length === 0 || !isEdit(asRecord(row.payload))) continue;
    if (ofRecord.some((entry) => madeAt(entry) > madeAt(row))) {
      await markSuperseded(row.id, 'Replaced by a change that was restored from a backup', db);
      continue;
    }
    const base_version = Math.max(...ofRecord.map(baseOf));
    if (baseOf(row) < base_version)
      await patchOutboxRows(row.id, { payload: JSON.stringify({ ...asRecord(row.payload), base_version }) }, db);
    // The next step joins the last in the queue.
    await db.run('UPDATE sync_queue SET rowid = (SELECT MAX(rowid) + 1 FROM sync_queue) WHERE id = ?', [row.id]);
  }
}

async function namesOf(entries: QueueEntry[]): Promise<string[] | undefined> {
  if (entries.length === 0) return undefined;
  const rows = entries.map((entry) => ({ ...entry, payload: payloadText(entry) }) as OutboxRow);
  const facts = await lookUpQueuedFacts(rows);
  const titles = rows.map(
    (row, index) => summarizeQueuedChange(row.entity_type, row.operation, row.payload, facts[index]).title,
  );
  return [...new Set(titles)];
}

export async function importRescuePack(
  given: RescuePack,
  storeId: string,
  { skipChecksum = false, isLater = false }: ImportOptions = {},
): Promise<ImportCounts> {
  const isOwn = given.deviceId === (await getOrCreateDeviceId());
  const pack = isOwn ? given : { ...given, queue: datedHere(given) };
  if (pack.storeId !== storeId) throw new UnusablePackError('This backup is for another store.');
  if (!skipChecksum && checksumOf(pack) !== pack.checksum) {
    throw new UnusablePackError('Backup checksum failed — the file may be corrupted or edited.');
  }
  if (!pack.queue.every((entry) => isRecord(parseJson(payloadText(entry))))) {
    throw new UnusablePackError('This backup is damaged: one of its uploads cannot be read. Nothing was restored.');
  }
  const { overtaken, ...counts } = await withDbTransaction(
    async (db) => {
      const relatedInserted = await withBalancesInStep(pack, db, () => insertRelated(pack, isLater, db));
      const { inserted, overtaken } = await insertQueue(pack, isLater, db);
      if (isLater) await letFollow(pack, inserted, db);
      await showRestored(inserted, isLater, db);
      const queueInserted = inserted.length;
      return { queueInserted, queueSkipped: pack.queue.length - queueInserted, relatedInserted, overtaken };
    },
    { label: 'rescue:import-queue' },
  );
  return { ...counts, leftOut: await namesOf(overtaken) };
}
