/*
 * Drives the outbox against a test database, from queuing a change through retries and Review to
 * purging and the healing of ids. Rows are put into a chosen state with `queueChange`, the
 * function under test runs, and the queue is then read back through the outbox's own queries or
 * plain SQL. The tests share the database, the clock, the hooks and the attention store, so the
 * device is reset before each test, and clock and hook are put back after it. Ages are given in
 * minutes relative to the current clock.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { setAppState } from '#db/app-state.ts';
import { insertRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { MINUTE_MS, nowIso, nowMs, setClock, toIso } from '#lib/time.ts';
import { sweepOrphanedLocalWrites } from '#services/sales/transactions/outbox-sweep.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { insertUnsentSale, outboxRow, queueChange } from '#tests/outbox.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { saveOutboxAuthorToken } from './author-token.ts';
import { compactDuplicateOrderUpdates } from './compaction.ts';
import { enqueue } from './enqueue.ts';
import { outboxHooks } from './hooks.ts';
import { enqueueStoreSettingsSync, hasPendingLocalSaleOnDb } from './offered.ts';
import { markAllocationParentMissing } from './parent-wait.ts';
import { healLocalPlaceholderIds, uuidForLocalPlaceholder } from './placeholder-ids.ts';
import { purgeSynced } from './purge.ts';
import { countOpenQueueForStore, getPending, listOpenQueueItems } from './queries.ts';
import { escalateExhaustedPushRows, reclaimServerFaultRows, reclaimStuckProcessing } from './reclaim.ts';
import { isLocalSchemaFaultStuck, reclaimLocalSchemaFaultRows } from './schema-faults.ts';
import { getSummary } from './summary.ts';
import type { OutboxRow } from './types.ts';

const db = useTestDatabase();
/**
 * A negative number gives a time ahead of the clock: `ago(-60)` is an hour from now, as after the
 * clock was set back.
 */
const ago = (minutes: number) => toIso(nowMs() - minutes * MINUTE_MS);
const openIds = async () => (await listOpenQueueItems()).map((row) => row.id);
const edit = { entityType: 'products', entityId: 'p1', operation: 'update', payload: {} } as const;

beforeEach(() => void resetDevice());
// One test stops the clock at 0 and another hangs a hook that refuses to queue. Left in place,
// either would carry over into the tests that follow.
afterEach(() => {
  setClock();
  outboxHooks.hang({ assertCanMutateOffline: async () => {} });
});

test('a change is queued under its author, and rolls back with its transaction, superseding nothing', async () => {
  await pretendSignedIn();
  await saveOutboxAuthorToken('store-1', 'user-1', 'proof');
  const first = await enqueue(edit);
  // The second edit is of the same record, so had it been committed it would have superseded
  // `first`. That `first` is still open afterwards shows that the superseding was undone together
  // with the insert.
  const failing = withDbTransaction(async (db) => {
    // This `db` is the transaction's and hides the outer one. Handing it over is what ties the
    // queued row to the rollback.
    await enqueue(edit, db);
    throw new Error('disk full');
  });
  await expect(failing).rejects.toThrow('disk full');
  expect(await listOpenQueueItems()).toMatchObject([
    { id: first, created_by_user_id: 'user-1', outbox_author_token: 'proof' },
  ]);
});

test('an edit supersedes waiting edits of its record, but no create and nothing that the cloud may still get', async () => {
  const create = await queueChange('products', 'p1');
  const inFlight = await queueChange('products', 'p1', {}, { operation: 'update', sync_status: 'processing' });
  // The error text marks a push whose reply was lost. The cloud may have applied this edit or may
  // still do so, so it must stay in the queue, unlike the failed one below.
  const unanswered = await queueChange('products', 'p1', {}, { operation: 'update', last_error: 'No answer came' });
  const failed = await queueChange('products', 'p1', {}, { operation: 'update', sync_status: 'failed' });
  const other = await queueChange('products', 'p2', {}, { operation: 'update' });
  const newest = await enqueue(edit);
  expect(await openIds()).toEqual([create, inFlight, unanswered, other, newest]);
  // A superseded row is not deleted. It is closed as synced, and `conflict_resolution` tells it
  // apart from one that the cloud took.
  expect(await outboxRow(failed)).toMatchObject({ sync_status: 'synced', conflict_resolution: 'superseded' });
});

test('what is taken back goes up all the same where an earlier step has yet to change it', async () => {
  const step = (is_active: boolean) => ({
    id: 'c1',
    is_active,
    base_version: 1,
    local_before: { is_active: !is_active },
  });
  const about = { entityType: 'customers', entityId: 'c1', operation: 'update' } as const;
  const found = await queueChange('customers', 'c1', step(false), {
    operation: 'update',
    last_error: 'No answer came',
  });
  // The two new steps go from true to false and back to true, so between them nothing seems left
  // to send. But `found` may still set false in the cloud, so `last` must go up with true. The
  // middle step is superseded, as `last` replaces it.
  await enqueue({ ...about, payload: step(false) });
  const last = await enqueue({ ...about, payload: step(true) });
  expect(await openIds()).toEqual([found, last]);
  expect(JSON.parse((await outboxRow(last))?.payload ?? '')).toMatchObject({ is_active: true });
});

test('a read-only device queues nothing unless the writer insists', async () => {
  outboxHooks.hang({ assertCanMutateOffline: () => Promise.reject(new Error('view only')) });
  await expect(enqueue(edit)).rejects.toThrow('view only');
  // The open list holds exactly the one id returned here, which also shows that the refused call
  // above left no row behind.
  expect([await enqueue({ ...edit, assertPolicy: false })]).toEqual(await openIds());
});

test('rows leave in the order they were made, also when the clock was set back in between', async () => {
  const create = await queueChange('transactions', 's:1');
  // Times taken from this clock lie in 1970, before those of the create. Sorting by time would
  // send the update ahead of the record it changes, so the order must come from the rowid.
  setClock(() => 0);
  const update = await queueChange('transactions', 's:1');
  expect((await getPending(10)).map((row) => row.id)).toEqual([create, update]);
});

// Each case gives the state of one failed row, and whether it is then sendable and counted for
// Review. The two are independent: a version conflict is both, and a server fault that is still
// resting is neither. Six attempts alone lead to Review, but with a server fault they don't. Its
// rest ends somewhere between 9 and 11 minutes, and a conflict time ahead of the clock doesn't
// hold the row back.
test.each<[string, Partial<OutboxRow>, { sent: number; review: number }]>([
  ['five attempts', { push_attempts: 5 }, { sent: 1, review: 0 }],
  ['six attempts', { push_attempts: 6 }, { sent: 0, review: 1 }],
  ['a version conflict', { retry_policy_reason: 'version_conflict' }, { sent: 1, review: 1 }],
  [
    'a resting server fault',
    { push_attempts: 6, last_error: 'error 42703', last_conflict_at: ago(9) },
    { sent: 0, review: 0 },
  ],
  [
    'a rested server fault',
    { push_attempts: 6, last_error: 'error 42703', last_conflict_at: ago(11) },
    { sent: 1, review: 0 },
  ],
  [
    'a server fault from before the clock was set back',
    { push_attempts: 6, last_error: 'error 42703', last_conflict_at: ago(-9999) },
    { sent: 1, review: 0 },
  ],
  [
    'a parked server fault',
    { retry_policy_reason: 'needs_review', last_error: 'column x does not exist' },
    { sent: 1, review: 0 },
  ],
])('after housekeeping, a failed row with %s', async (_, state, expected) => {
  await queueChange('customers', 'c1', {}, { sync_status: 'failed', ...state });
  await reclaimServerFaultRows();
  await escalateExhaustedPushRows();
  expect({ sent: (await getPending(9)).length, review: (await getSummary()).needsReview }).toEqual(expected);
});

test('rows of a dead push come back after their lease, or at once without one', async () => {
  // Four rows are being sent: started three minutes ago, without a start time, one minute ago, and
  // an hour ahead of the clock. The default lease frees two of them, and a lease of zero the other
  // two, so neither a missing nor a future start time keeps a row stuck for good.
  for (const started of [ago(3), null, ago(1), ago(-60)]) {
    await queueChange('sales', 's', {}, { sync_status: 'processing', processing_started_at: started });
  }
  expect(await reclaimStuckProcessing()).toBe(2);
  expect(await reclaimStuckProcessing('flush', { leaseMs: 0 })).toBe(2);
});

test('a row held for a missing column asks for a repair at the tenth run, and is freed by one', async () => {
  await queueChange(
    'products',
    'p1',
    {},
    { sync_status: 'failed', last_error: 'no such column: x', last_conflict_at: ago(5) },
  );
  // The check comes before each run, so it still answers false after nine runs. Only the tenth
  // raises the request for a repair.
  for (let run = 1; run <= 10; run += 1) {
    expect(await isLocalSchemaFaultStuck()).toBe(false);
    await reclaimLocalSchemaFaultRows();
  }
  expect(await getPending(1)).toEqual([]);
  expect(useSyncAttentionStore.getState().reason).toBe('schema_drift');

  // The repair is stamped now, later than the row's fault of five minutes ago, so the row is worth
  // another try. Freeing it also withdraws the request for attention.
  await setAppState('schema:last_heal_at', nowIso());
  expect(await reclaimLocalSchemaFaultRows()).toBe(1);
  expect([await isLocalSchemaFaultStuck(), useSyncAttentionStore.getState().reason]).toEqual([false, null]);
});

test('the wait for a parent counts from its first miss and ends in Review', async () => {
  const id = await queueChange('payment_allocations', 'a1');
  const after = (hours: number) =>
    markAllocationParentMissing(id, 'Waiting', { now: nowMs() + hours * 60 * MINUTE_MS });
  // The calls run in this order and the first stamps the payload. At 23 hours the wait is below
  // the limit of one day, at 25 it is past it. Had each miss restarted the count, the third would
  // have seen a wait of two hours and answered 'retry'. Parking alone adds to `push_attempts`,
  // hence 1 and not 3.
  expect([await after(0), await after(23), await after(25)]).toEqual(['retry', 'retry', 'parked']);
  expect(await outboxRow(id)).toMatchObject({ push_attempts: 1, retry_policy_reason: 'needs_review' });
});

test('of an order’s edits the furthest stage survives, the last made among equals, with fresh attempts', async () => {
  const update = { operation: 'update', sync_status: 'failed', push_attempts: 6 } as const;
  const ids = [];
  for (const fulfillment_status of ['packed', 'ready', 'processing', undefined]) {
    ids.push(await queueChange('orders', 'o1', { fulfillment_status }, update));
  }
  expect(await compactDuplicateOrderUpdates()).toBe(3);
  // `ids[1]` is the edit to 'ready'. The later 'processing' is an earlier stage, and the last edit
  // names none, so neither may pull the order back. The six attempts of the survivor are
  // forgotten.
  expect(await getPending(9)).toMatchObject([{ id: ids[1], push_attempts: 0 }]);
});

test('the purge takes old and surplus synced rows and no open one', async () => {
  const open = await queueChange('sales', 's', {}, { created_at: ago(9999) });
  const ids = [];
  for (const minutes of [90, 3, 2, 1])
    ids.push(await queueChange('sales', 's', {}, { sync_status: 'synced', synced_at: ago(minutes) }));
  // The row of 90 minutes falls to the cut-off. Three synced rows are left where two may stay, so
  // the oldest, of 3 minutes, goes as surplus: two in all. The open row is far older than the
  // cut-off, but age counts for synced rows only.
  expect(await purgeSynced(ago(60), { maxSyncedRows: 2 })).toBe(2);
  expect((await db.all<OutboxRow>('SELECT id FROM sync_queue ORDER BY rowid')).map((row) => row.id)).toEqual([
    open,
    ids[2],
    ids[3],
  ]);
});

test('a waiting sale counts for its outlet and is pending under either of its ids', async () => {
  for (const [id, entityId] of [
    ['a', 'a'],
    ['b', 'store-1:b'],
  ] as const) {
    // With `upload_intent` set the sale would be pending even without a row. At 0 the answer
    // depends on the queue alone. The outlet isn't passed in, so it is read from the stored sale
    // to form "store-1:b".
    await insertUnsentSale(id, { upload_intent: 0 });
    expect(await hasPendingLocalSaleOnDb(db, id)).toBe(false);
    await queueChange('transactions', entityId, { transaction: { store_id: 'store-1' } });
    expect(await hasPendingLocalSaleOnDb(db, id)).toBe(true);
  }
  expect([await countOpenQueueForStore('store-1'), await countOpenQueueForStore('store-2')]).toEqual([2, 0]);
});

test('the sweep queues again only sales that were rung up here and have no row', async () => {
  await insertUnsentSale('lost');
  await insertUnsentSale('foreign', { upload_intent: 0 });
  await insertUnsentSale('queued');
  await queueChange('transactions', 'queued');
  // 'foreign' has no upload intent and 'queued' has an open row, so neither is even scanned.
  // 'lost' is queued under its outlet and its id.
  expect(await sweepOrphanedLocalWrites()).toEqual({ scanned: 1, requeued: 1, failed: 0, unconfirmed: 1, deferred: 0 });
  expect((await listOpenQueueItems()).map((row) => row.entity_id)).toEqual(['queued', 'store-1:lost']);
});

test('a healed sale keeps its lines and its upload', async () => {
  const placeholder = 'local-17-ab';
  const uuid = uuidForLocalPlaceholder(placeholder);
  await insertUnsentSale(placeholder);
  await insertRow('transaction_items', { id: 'line', transaction_id: placeholder, created_at: nowIso() });
  const id = await queueChange(
    'transactions',
    `store-1:${placeholder}`,
    { items: [{ sale: placeholder }] },
    { push_attempts: 6 },
  );

  // Two columns are rewritten, the sale's own id and the reference in its line. The upload counts
  // separately, as requeued.
  expect(await healLocalPlaceholderIds()).toEqual({ rewritten: 2, requeued: 1 });
  // The 15th character is the UUID's version, 5, and the 20th its variant, one of 8, 9, a or b.
  expect(uuid).toMatch(/^.{14}5.{4}[89ab]/);
  expect(await db.all('SELECT t.id FROM transactions t JOIN transaction_items i ON i.transaction_id = t.id')).toEqual([
    { id: uuid },
  ]);
  expect(await outboxRow(id)).toMatchObject({
    entity_id: `store-1:${uuid}`,
    payload: `{"items":[{"sale":"${uuid}"}]}`,
    push_attempts: 0,
  });
  // A second run finds no placeholder left and changes nothing, so healing can be repeated.
  expect(await healLocalPlaceholderIds()).toEqual({ rewritten: 0, requeued: 0 });
});

test('an allocation to the earlier balance moves to its own table, once for each payment', async () => {
  const sale_id = '__earlier_balance__';
  const payment = {
    store_id: 's',
    customer_id: 'c',
    credit_transaction_id: 'pay',
    amount_cents: 5,
    created_at: nowIso(),
    updated_at: nowIso(),
  };
  // Both allocations name the same payment. 'a1' moves, then 'a2' finds the payment taken and is
  // dropped, and its upload is closed with it.
  for (const id of ['a1', 'a2']) {
    await insertRow('payment_allocations', { id, sale_id, ...payment });
    await queueChange('payment_allocations', id, { id, sale_id });
  }
  await healLocalPlaceholderIds();
  expect(
    await db.all('SELECT id FROM payment_balance_allocations UNION ALL SELECT id FROM payment_allocations'),
  ).toEqual([{ id: 'a1' }]);
  expect(await listOpenQueueItems()).toMatchObject([
    { entity_type: 'payment_balance_allocations', payload: '{"id":"a1"}' },
  ]);
});

test('settings go up as they stand: “never lock” stays 0', async () => {
  const settings = {
    auto_lock_minutes: 0,
    sync_interval_minutes: 0,
    tax_configuration: '{"rate":15}',
    receipt_template: 'plain',
  };
  await upsertRow('store_settings', { store_id: 's', ...settings });
  await enqueueStoreSettingsSync('s');
  await enqueueStoreSettingsSync('unknown');
  // Zero is a real choice for the lock but not for the sync interval, which goes up as 15. The tax
  // settings are stored as text and sent as an object. The unknown outlet queues nothing.
  expect((await listOpenQueueItems()).map((row) => JSON.parse(row.payload))).toMatchObject([
    { auto_lock_minutes: 0, sync_interval_minutes: 15, tax_configuration: { rate: 15 }, receipt_template: 'plain' },
  ]);
});
