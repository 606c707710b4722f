import { getRow, insertRow, updateRow, upsertRows } from '#db/rows.ts';
import { type Row, type TableName, tableOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { errorThen, nowIso, parseTimeMs, toIso } from '#lib/time.ts';
import { isNarrowed } from '#lib/trade/people/queued-proof.ts';
import { asRecord, firstText, type JsonRecord, pick } from '#lib/values.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { clockAheadMs, clockSetMs, lastCloudTime, setSinceMs } from '../cloud/clock.ts';
import { findOutboxAuthorToken } from './author-token.ts';
import { editPayload, isEdit, isOutletChange, joinEdits, LOCAL_BEFORE, withStep } from './edit-payload.ts';
import { payloadStoreId } from './entity.ts';
import { outboxHooks } from './hooks.ts';
import { releaseKept } from './kept-here.ts';
import { FRESH_START, markSuperseded, NO_CLOCK, patchOutboxRows, withOutboxWrite } from './marks.ts';
import { selectOutboxRows } from './queries.ts';
import { isInDoubt, isListingRefused, isRemoval, SQL_OPEN, SQL_QUEUE_ORDER } from './rules.ts';
import type { OutboxEntry, OutboxRow } from './types.ts';

export const CUSTOMER_SUPERSEDED = 'Superseded by newer local customer intent';
export const ORDER_SUPERSEDED = 'Superseded by newer local order status';

/** The notes on steps that have become part of the next one. */
const JOINED_NOTES: Partial<Record<string, string>> = {
  products: 'Superseded by newer local product intent',
  customers: CUSTOMER_SUPERSEDED,
  orders: ORDER_SUPERSEDED,
};

/** An update without a base version is the whole row, which replaces the one before. */
const WHOLE_ROWS = ['products', 'customers'];

/** A payment, a delivery fee, or what an order was packed short of, settles money when it arrives, and so goes up by itself. */
function settlesMoney(entityType: string, payload: unknown): boolean {
  const { delivery_payment_status, metadata } = asRecord(payload);
  if (entityType === 'transactions' || delivery_payment_status === 'collected') return true;
  const { fee_taken_cents, shortPick } = asRecord(metadata);
  return Boolean(fee_taken_cents) || (entityType === 'sales' && Boolean(shortPick));
}

/** Whether the record's unsent steps go up as one. */
const isJoined = ({ entityType, operation, payload }: OutboxEntry): boolean =>
  (operation === 'update' || operation === 'upsert') &&
  !isRemoval(payload) &&
  (isEdit(payload) ? !settlesMoney(entityType, payload) : WHOLE_ROWS.includes(entityType));

export const newOutboxRowId = (): string => `sync_${newSyncUuid()}`;

/**
 * Queues a change for the cloud and returns the id of the row that holds it. Pass the `db` of the transaction that
 * makes the change.
 */
export async function enqueue(change: OutboxEntry, db?: LocalDb): Promise<string> {
  if (change.assertPolicy !== false) await outboxHooks.assertCanMutateOffline(db);
  const moment = thisMoment();
  const author = await authorOf(change);
  return withOutboxWrite(async (db) => {
    const entry = await withItsOutlet(change, db);
    const row = rowOf(entry, author, moment);
    const created_at = await queueTimeOf(entry, moment.created_at, db);
    const last = isJoined(entry) ? await findStepToJoin(entry, row, db) : null;
    if (isEdit(entry.payload)) await releaseKept(entry, author, db);
    const payload = last ? await joinToStep(last, entry, db) : entry.payload;
    const queued = { ...row, payload: JSON.stringify(payload), created_at };
    if (payload) await insertRow('sync_queue', queued, db);
    return payload || !last ? row.id : last.id;
  }, db);
}

/** Queues what was changed of a stored row, and nothing if that says the same. Call it in the writer's transaction. */
export async function enqueueEdit<T extends TableName>(
  table: T,
  before: Row<T>,
  changes: object,
  db: LocalDb,
  { opened, ...options }: Pick<OutboxEntry, 'clientTimestamp' | 'assertPolicy'> & { opened?: object } = {},
): Promise<void> {
  const payload = editPayload(table, before, changes, opened);
  const entityId = Object.values(pick(before, tableOf(table).primaryKey)).join(':');
  if (payload) await enqueue({ ...options, entityType: table, entityId, operation: 'update', payload }, db);
}

/**
 * Changes a stored row, and queues that. Nothing is written when the changes say the same. A form passes on what it was
 * `opened` with, so that a colleague whose change came meanwhile, and is typed over, is told.
 */
export async function editRow<T extends TableName>(
  table: T,
  stored: Row<T>,
  changes: Partial<Row<T>>,
  db: LocalDb,
  opened?: object,
): Promise<void> {
  if (!editPayload(table, stored, changes)) return;
  await updateRow(table, pick(stored, tableOf(table).primaryKey) as Partial<Row<T>>, changes, db);
  await enqueueEdit(table, stored, changes, db, { opened });
}

/** Queues many changes of the signed-in user in one step. They replace no older ones: new rows, or steps of a count. */
export async function enqueueAll(entries: readonly OutboxEntry[], db: LocalDb): Promise<void> {
  if (entries.some((entry) => entry.assertPolicy !== false)) await outboxHooks.assertCanMutateOffline(db);
  const moment = thisMoment();
  const author = await currentAuthor();
  const rows = entries.map((entry) => rowOf(entry, author, moment));
  await withOutboxWrite((db) => upsertRows('sync_queue', rows, db), db);
}

/**
 * The cloud takes a row without an outlet for one of the outlet that sends it. The Control Centre may work for another
 * business, whose units and volume prices would be refused there. A window with none open can't tell which outlet sends.
 */
async function withItsOutlet(entry: OutboxEntry, db: LocalDb): Promise<OutboxEntry> {
  const payload = asRecord(entry.payload);
  const productId = firstText(payload.product_id);
  const open = useAuthStore.getState().selectedStore;
  if (!productId || (open && !open.merchant_id) || payloadStoreId(payload)) return entry;
  const product = await getRow('products', productId, db);
  const isOthers = product?.store_id && product.merchant_id && product.merchant_id !== open?.merchant_id;
  return isOthers ? { ...entry, payload: { ...payload, tenant_id: product.store_id } } : entry;
}

/** Read at once: the clock may be set while the change waits for its turn. */
const thisMoment = () => ({
  created_at: nowIso(),
  made_after: lastCloudTime(),
  clock_ahead_ms: clockAheadMs(),
  clock_set_ms: clockSetMs(),
});

const rowOf = (
  entry: OutboxEntry,
  author: Awaited<ReturnType<typeof authorOf>>,
  moment: ReturnType<typeof thisMoment>,
) => ({
  id: newOutboxRowId(),
  entity_type: entry.entityType,
  entity_id: entry.entityId,
  operation: entry.operation,
  payload: JSON.stringify(entry.payload),
  client_timestamp: entry.clientTimestamp ?? moment.created_at,
  sync_status: entry.syncStatus ?? 'pending',
  conflict_resolution: entry.conflictResolution ?? null,
  created_by_user_id: author.userId,
  outbox_author_token: author.token,
  ...moment,
});

export const currentAuthor = () => authorOf({});

async function authorOf(entry: Partial<OutboxEntry>) {
  const userId = entry.createdByUserId ?? useAuthStore.getState().user?.id ?? null;
  return { userId, token: entry.outboxAuthorToken ?? (await findOutboxAuthorToken(activeStoreId(), userId)) };
}

/** The cloud orders edits by this time, so it must rise even when the clock is set back, or a late copy would win. */
async function queueTimeOf(entry: OutboxEntry, now: string, db: LocalDb): Promise<string> {
  const { entityType, payload } = entry;
  if (!isEdit(payload) && !isOutletChange(entityType, payload) && !WHOLE_ROWS.includes(entityType)) return now;
  const last = await db.first<{ created_at: string }>(
    `SELECT created_at FROM sync_queue WHERE entity_type = ? AND entity_id = ? ORDER BY ${SQL_QUEUE_ORDER} DESC LIMIT 1`,
    [entityType, entry.entityId],
  );
  return toIso(Math.max(Date.parse(now), (parseTimeMs(last?.created_at) ?? 0) + 1));
}

type Author = Pick<OutboxRow, 'created_by_user_id' | 'outbox_author_token'>;

/** One row has one clock, which corrects all its times. After a start without a network nobody knows whether it was set. */
function wasClockSet(row: OutboxRow): boolean {
  const [now, then] = [clockAheadMs(), row.clock_ahead_ms];
  return setSinceMs(row) !== 0 || (then !== null && (now === null || errorThen(then, now) !== now));
}

/** What was sold between two prices must reach the cloud between them, or it seems to have been sold too cheaply. */
const PRICED = ['products', 'product_uom_stacks'];

const wasSoldSince = async ({ id }: OutboxRow, db: LocalDb): Promise<boolean> =>
  (await db.first(
    `SELECT 1 FROM sync_queue WHERE rowid > (SELECT rowid FROM sync_queue WHERE id = ?) AND entity_type = 'transactions'`,
    [id],
  )) !== null;

/** The record's last step, if the same person made it, and the cloud has neither got it nor is being sent it. */
async function findStepToJoin(
  { entityType, entityId, payload }: OutboxEntry,
  author: Author,
  db: LocalDb,
): Promise<OutboxRow | null> {
  const open = await selectOutboxRows(`entity_type = ? AND entity_id = ? AND ${SQL_OPEN}`, [entityType, entityId], db);
  const refused = open.find((row) => row.operation === 'create' && row.retry_policy_reason === 'non_retriable');
  if (refused && isEdit(payload) && !isListingRefused(refused)) return gatherInCreate(refused, open, author, db);
  const last = open.at(-1);
  if (!last || last.created_by_user_id !== author.created_by_user_id || last.sync_status === 'processing') return null;
  if (isInDoubt(last) || isRemoval(last.payload) || isListingRefused(last) || settlesMoney(entityType, last.payload))
    return null;
  // What was proven of it as they signed out names its words.
  if (last.outbox_author_token && isNarrowed(last.outbox_author_token)) return null;
  if (wasClockSet(last) || (PRICED.includes(entityType) && (await wasSoldSince(last, db)))) return null;
  const isCreate = last.operation === 'create';
  return (isCreate ? isEdit(payload) : isEdit(last.payload) === isEdit(payload)) ? last : null;
}

/**
 * Later steps wait for the create, so whoever mends what it was refused for frees them all by making them part of it.
 * It then goes up as theirs.
 */
async function gatherInCreate(
  create: OutboxRow,
  open: readonly OutboxRow[],
  { created_by_user_id, outbox_author_token }: Author,
  db: LocalDb,
): Promise<OutboxRow> {
  const waiting = open.filter(
    (row) => row !== create && isEdit(row.payload) && !isRemoval(row.payload) && !isInDoubt(row),
  );
  const payload = waiting.reduce((record, row) => withStep(record, asRecord(row.payload)), asRecord(create.payload));
  await markSuperseded(
    waiting.map(({ id }) => id),
    JOINED_NOTES[create.entity_type] ?? 'Superseded by the create of this record',
    db,
  );
  const gathered = { payload: JSON.stringify(payload), created_by_user_id, outbox_author_token, ...NO_CLOCK };
  await patchOutboxRows(create.id, gathered, db);
  return { ...create, ...gathered };
}

/** A till that had lost its last writes finds them again behind what was done there since. */
async function readEarlierSteps({ id, entity_type, entity_id }: OutboxRow, db: LocalDb): Promise<JsonRecord> {
  const where = `entity_type = ? AND entity_id = ? AND id <> ? AND ${SQL_OPEN}`;
  const rows = await selectOutboxRows(where, [entity_type, entity_id, id], db);
  return Object.assign({}, ...rows.map(({ payload }) => asRecord(payload)));
}

/** The two steps as one, for a row of its own. Null when there is nothing more to send than what `last` holds now. */
async function joinToStep(last: OutboxRow, { entityType, payload }: OutboxEntry, db: LocalDb): Promise<object | null> {
  if (last.operation === 'create') {
    const record = withStep(asRecord(last.payload), asRecord(payload));
    await patchOutboxRows(last.id, { ...FRESH_START, payload: JSON.stringify(record), ...NO_CLOCK }, db);
    return null;
  }
  await markSuperseded(last.id, JOINED_NOTES[entityType] ?? 'Superseded by the next change of this record', db);
  const [first, second] = [asRecord(last.payload), asRecord(payload)];
  if (isEdit(payload)) return joinEdits(first, second, await readEarlierSteps(last, db));
  const before = { ...asRecord(second[LOCAL_BEFORE]), ...asRecord(first[LOCAL_BEFORE]) };
  return LOCAL_BEFORE in second ? { ...second, [LOCAL_BEFORE]: before } : payload;
}
