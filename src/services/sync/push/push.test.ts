/*
 * Drives the push of the outbox against a test database and a scripted cloud, and checks what was
 * sent, in which order, and what is left on the device. A test queues rows, sets the replies
 * through `answer` or `answerEach`, calls `pushOutbox`, then reads `sent`, the outbox and the
 * local tables. `beforeEach` empties `sent` and goes back to a cloud that accepts what it gets, so
 * no reply leaks into the next test. `answer` is looked up when a request arrives, so a test can
 * swap it between two pushes or from inside a reply. The last two tests call the batching
 * functions directly.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { DAY_MS, MINUTE_MS, nowIso, toIso } from '#lib/time.ts';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { clockAheadMs, lastCloudTime } from '#services/cloud/clock.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { markSynced } from '#services/outbox/marks.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { escalateExhaustedPushRows } from '#services/outbox/reclaim.ts';
import { getSummary } from '#services/outbox/summary.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { insertUnsentSale, outboxRow, queueChange } from '#tests/outbox.ts';
import { pretendSignedIn } from '#tests/session.ts';
import { runLocalDataIntegrity } from '../healers/integrity.ts';
import { pushBatchesIsolatingFailures, splitPushBatches } from './batches.ts';
import { flushOutboundBeforeBootstrap } from './flush.ts';
import { pushOutbox } from './push.ts';
import type { PushResult } from './types.ts';

type Operation = { id: string; entity_type: string; entity_id: string; payload: any };

const db = useTestDatabase();
const times = { created_at: nowIso(), updated_at: nowIso() };
/**
 * One entry per request, in the order of arrival: `sent[1]` is the second request, and
 * `sent.flat()` lists the rows without regard to batches.
 */
let sent: Operation[][];
/**
 * May return a plain body, a `Response` or a promise that rejects, which stands for a lost
 * connection.
 */
let answer: (operations: Operation[]) => unknown;

/**
 * Success is the default and the result of `resultOf` is laid over it, so `{}` or undefined
 * accepts a row and `{ success: false }` refuses it.
 */
function answerEach(resultOf: (operation: Operation) => Partial<PushResult> | undefined) {
  answer = (operations) => ({ results: operations.map((each) => ({ id: each.id, success: true, ...resultOf(each) })) });
}

beforeEach(async () => {
  sent = [];
  answerEach(() => ({}));
  resetDevice(({ body }) => {
    // Noted before the reply is made, so a request that ends in an error counts too, and a reply
    // can already look itself up in `sent`.
    sent.push(body.operations);
    return answer(body.operations);
  });
  await pretendSignedIn();
});

test('customers and visits go before the sales that name them, and an accepted record is marked as in the cloud', async () => {
  await insertUnsentSale('t1');
  // The marker matters to this device alone. The payload expected below is empty, so the push has
  // to strip it. The entity id carries the store, while the local row is plain `t1`.
  await queueChange('transactions', 'store-1:t1', { local_parent_missing_since: 'x' });
  await queueChange('agent_visits', 'v1');
  await queueChange('customers', 'c1');
  expect(await pushOutbox()).toMatchObject({ processed: 3, succeeded: 3 });
  // The rows were queued as sale, visit, customer and leave in the opposite order, so the type of
  // a record outranks its age in the queue.
  expect(sent.flat().map((each) => [each.entity_id, each.payload])).toEqual([
    ['c1', {}],
    ['v1', {}],
    ['store-1:t1', {}],
  ]);
  expect(await getRow('transactions', 't1')).toMatchObject({ synced: 1, upload_intent: 0 });
  expect(await listOpenQueueItems()).toEqual([]);
});

test('while the create of a record is refused, a colleague’s edit of it waits, and uses up no attempt', async () => {
  const create = await queueChange('products', 'p1', { name: 'Rice' });
  const edit = await queueChange('products', 'p1', { price_cents: 5, base_version: 0 }, { operation: 'update' });
  answerEach(() => ({ success: false, error: 'The cloud could not save this change (40001).' }));
  await pushOutbox();
  expect(sent.flat().map(({ id }) => id)).toEqual([create]);
  // Still pending with 0 attempts: the edit was held back, not sent and refused.
  expect(await outboxRow(edit)).toMatchObject({ sync_status: 'pending', push_attempts: 0 });

  answerEach(() => ({}));
  await pushOutbox();
  // `slice(1)` skips the refused request. Within one push the create is answered first, and the
  // edit then follows in a request of its own.
  expect(sent.slice(1).map((rows) => rows.map(({ id }) => id))).toEqual([[create], [edit]]);
});

test('an edit that waits only for the answer to its create goes up in the same push', async () => {
  await queueChange('products', 'p1', { name: 'Rice' });
  // Runs from 1 to 499, so with the create 500 rows lie ahead of the edit, which makes it the
  // 501st. The push has to look at the queue again after its first answers to reach it.
  for (let n = 1; n < 500; n += 1) await queueChange('agent_visits', `v${n}`);
  await queueChange('products', 'p1', { price_cents: 5, base_version: 0 }, { operation: 'update' });
  expect(await pushOutbox()).toMatchObject({ processed: 501, succeeded: 501 });
  expect(sent.flat().at(-1)).toMatchObject({ entity_id: 'p1', payload: { price_cents: 5 } });
});

// The customer is the 501st row. Sorting just the oldest rows would leave it behind the sales, so
// the order has to hold across the whole queue.
test('a customer goes first also from the end of a long queue', async () => {
  for (let sale = 0; sale < 500; sale += 1) await queueChange('transactions', `t${sale}`);
  await queueChange('customers', 'c1');
  await pushOutbox();
  expect(sent[0]?.slice(0, 3).map((each) => each.entity_id)).toEqual(['c1', 't0', 't1']);
});

// The time a request may take grows with its size: after 30 seconds the large one is still allowed
// to finish, while the small one has been aborted.
test.each([
  [200_000, 1],
  [200, 0],
])('a request of %i bytes that takes half a minute gets %i through', async (bytes, succeeded) => {
  await queueChange('transactions', 't1', { notes: 'x'.repeat(bytes) });
  // Fakes the timeouts alone. `Date` stays real, so timestamps written during the push remain
  // ordinary ones.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  resetDevice(async ({ body }, signal) => {
    // Moving the fake clock from inside the reply fires the push's own timeout if it is shorter
    // than 30 seconds. The next line turns that abort into a failed request.
    await vi.advanceTimersByTimeAsync(30_000);
    signal.throwIfAborted();
    return answer(body.operations);
  });
  await pretendSignedIn();
  expect(await pushOutbox()).toMatchObject({ succeeded });
});

/**
 * What a refused row should look like. Passing 0 attempts states that the refusal must not bring
 * the row closer to running out of them.
 */
const failed = (reason: OutboxRow['retry_policy_reason'], attempts = 1) =>
  ({ sync_status: 'failed', retry_policy_reason: reason, push_attempts: attempts }) as const;

// Pairs a refusal with the state of the row after it. `success: true` with `applied: false` still
// counts as a failure. A database fault is recognised by its code in lower case (`40p01`) as well
// as inside the message (`57014`). Refusals that wait for a parent cost no attempt, and a
// superseded order is closed as synced, because the cloud's state wins.
test.each<[string, Partial<PushResult>, Partial<OutboxRow>]>([
  ['products', { error: 'No' }, failed(null)],
  ['products', { success: true, applied: false }, { ...failed(null), last_error: 'Server did not save this change' }],
  [
    'products',
    { code: 'PERMISSION_DENIED', error: 'This phone is not allowed to edit products.' },
    failed('non_retriable'),
  ],
  ['transactions', { code: '40p01', error: 'deadlock' }, failed('server_fault')],
  ['transactions', { error: 'canceling statement (57014)' }, failed('server_fault')],
  ['transactions', { code: 'STORE_NOT_SELLING', error: 'Closed' }, failed('store_not_selling')],
  ['transactions', { reason: 'store_session_mismatch', retriable: true }, failed('waiting_for_parent', 0)],
  ['credit_transactions', { needs_review: true, code: 'LEDGER_ID_TAKEN' }, failed('needs_review')],
  ['credit_transactions', { reason: 'cod_short_supply_sale_missing' }, failed('waiting_for_parent', 0)],
  ['payment_allocations', { reason: 'allocation_parent_missing', retriable: true }, failed('waiting_for_parent', 0)],
  [
    'payment_allocations',
    { reason: 'allocation_rejected', code: 'ALLOCATION_OVER_ORDER', server_row: {} },
    failed('needs_review'),
  ],
  ['payment_allocations', { reason: 'allocation_decider_unverified' }, failed('needs_review', 0)],
  ['orders', { error: 'fulfillment_superseded' }, { sync_status: 'synced', conflict_resolution: 'server_wins' }],
])('a row of %s refused with %j', async (entityType, result, expected) => {
  // Starts with a reason left from an earlier failure, so the cases that expect null also prove
  // that a new refusal clears the old reason.
  const id = await queueChange(entityType, 'x', {}, { retry_policy_reason: 'server_fault' });
  // The result comes last, so the case with `success: true` overrides the false before it.
  answerEach(() => ({ success: false, ...result }));
  await pushOutbox();
  expect(await outboxRow(id)).toMatchObject(expected);
  // A row that was refused by itself is not tried again within the same push.
  expect(sent).toHaveLength(1);
});

// The three outages reach the push by different ways: a rejected fetch, a status that asks to come
// back later, and a general server error. None of them says anything about the sale itself.
test.each([
  ['a dead line', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['HTTP 503', () => Response.json({ error: 'Later' }, { status: 503 })],
  ['HTTP 500', () => Response.json({ error: 'Oops' }, { status: 500 })],
])('%s never sends a sale to Review, however long it lasts', async (_, outage) => {
  await queueChange('transactions', 't1');
  await queueChange('transactions', 't2');
  answer = outage;
  for (let cycle = 0; cycle < 8; cycle += 1) await pushOutbox();
  // Moves rows that have used up their attempts to Review. Calling it after eight failed cycles
  // shows that an outage does not use them up.
  await escalateExhaustedPushRows();
  // `processing: 0` matters as well: a row left in that state would look as if its request were
  // still running.
  expect(await getSummary()).toMatchObject({ processing: 0, synced: 0, needsReview: 0 });
});

test('the share of a payment waits for the payment, and asks for a decision only if that does not help', async () => {
  const paymentId = await queueChange('credit_transactions', 'k1');
  const shareId = await queueChange('payment_allocations', 'a1', { credit_transaction_id: 'k1', sale_id: 't1' });
  const refuse = (result: Partial<PushResult>) => ({ success: false, ...result });
  const isMissing = refuse({ retriable: true, reason: 'allocation_parent_missing' });
  // The payment is parked for a person, while its share is told that the payment is missing.
  answerEach((each) => (each.entity_id === 'k1' ? refuse({ needs_review: true }) : isMissing));
  for (let push = 0; push < 30; push += 1) await pushOutbox();
  // Thirty pushes make one request of two rows. After it the payment is in Review and the share
  // waits for it on this device, without asking the cloud again.
  expect(sent.map((batch) => batch.length)).toEqual([2]);
  // Both types are critical, yet neither row counts: the payment is no longer on its way, and the
  // flush leaves out rows that wait for a parent.
  expect(await flushOutboundBeforeBootstrap()).toEqual({ remainingCritical: 0 });

  // With the payment settled nothing on this device holds the share back, so from here on a
  // repeated "missing" comes from the cloud and patience runs out.
  await markSynced(paymentId);
  const reasonAfter = async (pushes: number) => {
    for (let push = 0; push < pushes; push += 1) await pushOutbox();
    return (await outboxRow(shareId))?.retry_policy_reason;
  };
  // The array is evaluated from left to right, so the second figure is taken after 5 + 30 = 35
  // pushes.
  expect([await reasonAfter(5), await reasonAfter(30)]).toEqual(['waiting_for_parent', 'needs_review']);
});

test('an order is cancelled in the cloud only after the refund that was made before', async () => {
  // `payment_ref` ties the refund to sale `t1`, the same sale that the cancellation names in
  // `sale_id`. Without that link the two rows would be unrelated.
  const refund = { payment_ref: 't1', metadata: { type: 'return' } };
  await queueChange('transactions', 'store-1:r1', { transaction: refund });
  await queueChange('order_cancellations', 't1', { sale_id: 't1' });
  answerEach(() => ({ success: false, error: 'Busy' }));
  await pushOutbox();
  answerEach(() => ({}));
  await pushOutbox();
  // The first push sends the refund alone and is refused. The second sends it again, and the
  // cancellation follows in a separate request once the refund is accepted.
  expect(sent.map((batch) => batch.map((each) => each.entity_id))).toEqual([['store-1:r1'], ['store-1:r1'], ['t1']]);
});

test('an order counts as sent once the cloud has all that was done to it, though no news of it follows', async () => {
  await insertRow('sales', { id: 't1', store_id: 'store-1', synced: 0, placed_at: nowIso(), ...times });
  await queueChange('order_cancellations', 't1', { sale_id: 't1' });
  await queueChange('sales', 't1', { id: 't1', notes: 'Too late' });
  // Of the two changes to `t1` the cancellation is accepted and the edit refused, so one is still
  // open and the sale must stay unsynced.
  answerEach(({ entity_type }) => (entity_type === 'sales' ? { success: false, error: 'Busy' } : {}));
  await pushOutbox();
  expect(await getRow('sales', 't1')).toMatchObject({ synced: 0 });
  answerEach(() => ({}));
  await pushOutbox();
  // The replies hold no copy of the sale, so the flag has to come from the outbox having nothing
  // open for `t1`.
  expect(await getRow('sales', 't1')).toMatchObject({ synced: 1 });
});

test('a change of a sale asks for no choice before the sale has gone up', async () => {
  // The sale is queued as `store-1:t1` and its change as `t1` with the store in the payload, so
  // the two have to be matched across both forms of the id.
  await queueChange('transactions', 'store-1:t1', {}, { ...failed('server_fault', 6), last_conflict_at: nowIso() });
  const id = await queueChange('sales', 't1', { store_id: 'store-1' });
  answerEach(() => ({ success: false, retriable: true, reason: 'sale_missing' }));
  for (let push = 0; push < 30; push += 1) await pushOutbox();
  // Thirty pushes were enough to send the share above to Review once its payment was settled. Here
  // the sale itself has not gone up, so its change keeps waiting at 0 attempts.
  expect(await outboxRow(id)).toMatchObject(failed('waiting_for_parent', 0));
});

test('a payment that overtakes its refused sale is sent again behind it, under a new id', async () => {
  await queueChange('transactions', 'store-1:t1', { status: 'unpaid' });
  await queueChange(
    'transactions',
    't1',
    { status: 'paid', transaction: { store_id: 'store-1' } },
    { operation: 'update' },
  );
  // Accepts the payment and refuses the sale it belongs to, though both went up in one request
  // with the sale in front.
  answerEach(({ payload }) => ({ success: payload.status === 'paid' }));
  await pushOutbox();
  answerEach(() => ({}));
  await pushOutbox();
  expect(sent[1]!.map((each) => each.payload.status)).toEqual(['unpaid', 'paid']);
  // A repeated id can get its first answer again instead of being applied, so the payment needs a
  // fresh id to take effect behind the sale.
  expect(sent[1]![1]!.id).not.toBe(sent[0]![1]!.id);
  expect(await listOpenQueueItems()).toEqual([]);
});

test.each([
  ['store_products', 's:p1', { is_active: false }, { is_active: true }],
  ['store_product_sell_options', 's:p1:u', { sell_price_cents: 500 }, { sell_price_cents: 600 }],
])('what waits in Review of %s is given up once a later change has gone up', async (table, id, first, second) => {
  // Each change records what stood before it: the second one restores what the first had replaced.
  await queueChange(table, id, { ...first, local_before: second });
  await queueChange(table, id, { ...second, local_before: first });
  // This `id` is the operation's and hides the table's `id`. The request is in `sent` before its
  // reply is made, so `sent[0]![0]!` is the earlier change, and that one is put up for review.
  answerEach(({ id }) => (id === sent[0]![0]!.id ? { success: false, needs_review: true } : {}));
  await pushOutbox();
  // Two rows sent and none open: the later change already decides the value, so nobody is asked
  // about the earlier one.
  expect([sent.flat().length, await listOpenQueueItems()]).toEqual([2, []]);
});

test('a payment whose first answer shows that it was saved before its sale is sent once more', async () => {
  await queueChange('transactions', 't1', { status: 'unpaid' });
  await queueChange('transactions', 't1', { status: 'paid' }, { operation: 'update' });
  // The payment gets 08:00 and the sale 08:01. Both are accepted, but the times show that the
  // cloud saved them in the wrong order.
  answerEach(({ payload }) => ({ server_timestamp: `2026-03-02T08:0${payload.status === 'paid' ? 0 : 1}:00.000Z` }));
  await pushOutbox();
  // 08:02 lies after the sale's 08:01, so the second answer settles the payment and it does not go
  // round again.
  answerEach(() => ({ server_timestamp: '2026-03-02T08:02:00.000Z' }));
  await pushOutbox();
  // The sale is not repeated, since nothing was wrong with it.
  expect(sent[1]?.map((each) => each.payload.status)).toEqual(['paid']);
  expect(sent[1]![0]!.id).not.toBe(sent[0]![1]!.id);
  expect(await listOpenQueueItems()).toEqual([]);
});

test.each([
  ['inventory', 'quantity', { server_inventory: { product_id: 'p1', quantity: 10 } }],
  [
    'inventory_balances',
    'quantity_base',
    { server_location_balance: { product_id: 'p1', store_id: 's', location_id: 'l', quantity_after: 10 } },
  ],
])('%s takes the cloud’s figure less what was sold while the push was on its way', async (table, column, result) => {
  await queueChange('inventory', 's:p1', { quantity_change: -1, location_id: 'l' });
  answer = async ([first]) => {
    // The line goes dead as soon as the first request is being answered, so the second movement
    // cannot go up in the same push and stays open.
    answer = () => Promise.reject(new TypeError('Failed to fetch'));
    await queueChange('inventory', 's:p1', { quantity_change: -2, location_id: 'l' });
    return { results: [{ id: first!.id, success: true, ...result }] };
  };
  await pushOutbox();
  // The cloud's 10 knows of the first movement but not of the -2 that was queued meanwhile, so the
  // device must show 10 - 2 = 8. Writing 10 would put sold goods back on the shelf.
  expect(await db.all(`SELECT ${column} AS quantity FROM ${table}`)).toEqual([{ quantity: 8 }]);
});

test('a movement that the feed brought before its upload was answered gets its first answer again, which is old news', async () => {
  await insertRow('inventory', { product_id: 'p1', store_id: 's', quantity: 17, version: 3 });
  const id = await queueChange('inventory', 's:p1', { adjustment_id: 'm', quantity_change: 6 });
  // Marks the row as one that the feed has already brought back, although the answer to its upload
  // never arrived.
  await updateRow('sync_queue', id, { server_timestamp: nowIso() }, db);
  const yesterday = toIso(Date.now() - DAY_MS);
  // An older state than the device holds: version 2 against 3, and a day old. Taking it over would
  // turn 17 back into 18.
  const server_inventory = { product_id: 'p1', quantity: 18, version: 2, updated_at: yesterday };
  answerEach(() => ({ server_timestamp: yesterday, server_inventory }));
  await pushOutbox();
  expect(await listOpenQueueItems()).toEqual([]);
  expect(await db.all('SELECT quantity, version FROM inventory')).toEqual([{ quantity: 17, version: 3 }]);
  // The repeated answer carries yesterday's time, which says nothing about the cloud's clock now
  // and must not be remembered as such.
  expect(lastCloudTime()).toBeNull();
});

test('a till that has lost its last writes in a power cut sends them again, and goes on by its own clock', async () => {
  await queueChange('customers', 'c1');
  const server_timestamp = toIso(Date.now() - DAY_MS);
  // `server_timestamp` is when the row was first saved, a day ago, while `server_time` is the
  // present. Measuring the clock by the former would make this till seem a day ahead.
  answer = ([{ id }]: any) => ({ results: [{ id, success: true, server_timestamp }], server_time: nowIso() });
  await pushOutbox();
  expect(clockAheadMs()).toBeLessThan(MINUTE_MS);
});

test('a sale that was rung up while somebody counted comes off the count, though its own upload is refused', async () => {
  const [looked, sold, saved] = ['2026-03-02T08:00:00.000Z', '2026-03-02T08:01:00.000Z', '2026-03-02T08:02:00.000Z'];
  const counted = { id: 'm', product_id: 'p1', store_id: 's', adjustment_type: 'manual', reference_type: 'count' };
  await insertRow('inventory_adjustments', { ...counted, created_at: saved });
  await queueChange('inventory', 's:p1', { adjustment_id: 'sale', quantity_change: -2, timestamp: sold });
  // The metadata holds the moment of looking, 08:00, while the movement itself is stamped 08:02.
  // The sale at 08:01 falls between them, and by the later time alone it would seem to be part of
  // the 50 already.
  const metadata = countMetadata({ quantity: 50, at: looked });
  await queueChange('inventory', 's:p1', { adjustment_id: 'm', quantity_change: 9, timestamp: saved, metadata });
  answerEach(({ payload }) => ({
    success: payload.adjustment_id === 'm',
    server_inventory: { product_id: 'p1', quantity: 50 },
  }));
  await pushOutbox();
  // 50 counted less the 2 sold afterwards gives 48, even though the cloud refused the sale and
  // sent 50 with both answers.
  expect(await db.all('SELECT quantity FROM inventory')).toEqual([{ quantity: 48 }]);
});

test("the own ledger does not outvote a figure that holds a colleague's movement, which is still to be fetched", async () => {
  await insertRow('inventory', { product_id: 'p1', store_id: 's', quantity: 22 });
  const own = { id: 'm', product_id: 'p1', store_id: 's', adjustment_type: 'sale', quantity_after: 22, ...times };
  await insertRow('inventory_adjustments', own);
  await queueChange('inventory', 's:p1', { quantity_change: -3 });
  answerEach(() => ({ server_inventory: { product_id: 'p1', quantity: 18 } }));
  await pushOutbox();
  // This repair runs over the local figures after the push. The newest ledger entry still says 22,
  // and the repair must not put that back over the cloud's 18.
  await runLocalDataIntegrity({ trigger: 'startup', storeId: 's' });
  expect(await db.all('SELECT quantity FROM inventory')).toEqual([{ quantity: 18 }]);
});

test("what a van still has to send is not taken off a legacy outlet's floor", async () => {
  await insertRow('inventory_locations', { id: 'van', store_id: 's', location_type: 'agent_bag' });
  await queueChange('inventory', 's:p1', { quantity_change: -1 });
  answer = async ([first]) => {
    answer = () => Promise.reject(new TypeError('Failed to fetch'));
    // Queued while the first request is under way, as in the test that ends at 8, but for the van.
    // The cloud's 10 is the figure for the floor, so the open -2 must leave it alone.
    await queueChange('inventory', 's:p1', { quantity_change: -2, location_id: 'van' });
    return { results: [{ id: first!.id, success: true, server_inventory: { product_id: 'p1', quantity: 10 } }] };
  };
  await pushOutbox();
  expect(await db.all('SELECT quantity FROM inventory')).toEqual([{ quantity: 10 }]);
});

test('a customer whom the cloud knew already becomes that customer, with sales, debt and the open cart', async () => {
  const repointLiveCartAndParked = vi.fn();
  outboxHooks.hang({ repointLiveCartAndParked });
  await insertRow('customers', { id: 'new', store_id: 's', name: 'Ama', credit_balance_cents: 300, ...times });
  await insertRow('customers', { id: 'old', store_id: 's', name: 'Ama', credit_balance_cents: 50, ...times });
  await insertUnsentSale('t1', { customer_id: 'new' });
  await queueChange('customers', 'new');
  // The cloud answers the upload of `new` with the customer it already had. The balance of 999 is
  // a decoy that must not be taken over.
  answerEach(() => ({
    winner_id: 'old',
    row: { id: 'old', store_id: 's', name: 'Ama Owusu', credit_balance_cents: 999 },
  }));
  await pushOutbox();
  // The name comes from the cloud, but the debt is the sum of both local records, 300 + 50 = 350.
  // The list is the whole table, so it also shows that `new` is gone.
  expect(await db.all('SELECT id, name, credit_balance_cents AS owes FROM customers')).toEqual([
    { id: 'old', name: 'Ama Owusu', owes: 350 },
  ]);
  expect(await getRow('transactions', 't1')).toMatchObject({ customer_id: 'old' });
  expect(repointLiveCartAndParked).toHaveBeenCalledWith('new', 'old');
});

test('a lost merge that is answered again brings the customer as they were then, and undoes nothing since', async () => {
  const since = { name: 'Ama Owusu', notes: 'Ring twice', total_visits: 3, version: 5 };
  await insertRow('customers', { id: 'new', store_id: 's', name: 'Ama' });
  await insertRow('customers', { id: 'old', store_id: 's', ...since });
  await queueChange('customers', 'new');
  // The answer dates from version 4, while the device already has version 5. The merge still
  // removes `new`, but the older name must not replace the later one.
  answerEach(() => ({ winner_id: 'old', row: { id: 'old', store_id: 's', name: 'Ama', version: 4 } }));
  await pushOutbox();
  expect(await db.all('SELECT name, notes, total_visits, version FROM customers')).toEqual([since]);
});

/**
 * A change that is stored as settled and is not waiting to go up. It has to survive an answer just
 * as an open one does.
 */
const keptHere = { sync_status: 'synced', conflict_resolution: 'kept_here' } as const;
/**
 * The record as the cloud saw it before the local change. It serves customers and shares alike, so
 * it holds both the old `notes` and the old `status`.
 */
const asItWas = { id: 'x', store_id: 's', name: 'Ama', notes: null, status: 'pending', version: 2 };

test.each<[string, 'customers' | 'payment_allocations', string, object, object, Partial<OutboxRow>?]>([
  ['notes on a customer', 'customers', 'x', { notes: 'Ring twice' }, { row: asItWas }],
  ['notes for this device alone', 'customers', 'x', { notes: 'Ring twice' }, { row: asItWas }, keptHere],
  ['notes on a customer with whom a new one is merged', 'customers', 'new', { notes: 'Ring twice' }, { row: asItWas }],
  ['shares of a payment', 'payment_allocations', 'x', { status: 'reversed' }, { server_row: asItWas }],
])('%s that are changed during an upload outlast its answer', async (_, table, sentId, change, result, state) => {
  // Both customers exist in each case. Where `new` is uploaded, the answer names `x`, which makes
  // it a merge into the record being edited.
  for (const id of ['x', 'new']) await insertRow('customers', { id, store_id: 's', name: 'Ama' });
  const share = { id: 'x', store_id: 's', customer_id: 'x', credit_transaction_id: 'k1', sale_id: 't1' };
  await insertRow('payment_allocations', { ...share, amount_cents: 500 });
  await queueChange(table, sentId);
  answer = async ([first]) => {
    answer = () => Promise.reject(new TypeError('Failed to fetch'));
    // Table and outbox are both changed before the reply returns, so the push has to look for
    // newer changes when it applies the answer, not when it sends.
    await updateRow(table, 'x', change);
    await queueChange(table, 'x', change, { operation: 'update', ...state });
    return { results: [{ id: first!.id, success: true, ...result }] };
  };
  await pushOutbox();
  expect(await getRow(table, 'x')).toMatchObject(change);
});

test('the cloud’s short-supply amount replaces this device’s and moves the balance by the difference', async () => {
  // The id is derived from the sale, so the device and the cloud mean the same entry and the
  // amounts can be compared.
  const row = {
    id: codShortSupplyCreditIdForSale('t1'),
    store_id: 's',
    customer_id: 'c',
    transaction_id: 't1',
    type: 'adjustment',
  };
  await insertRow('customers', { id: 'c', store_id: 's', name: 'Ama', credit_balance_cents: 800, ...times });
  await insertRow('credit_transactions', { ...row, amount_cents: -200, ...times });
  await queueChange('credit_transactions', row.id);
  answerEach(() => ({ server_row: { ...row, amount_cents: -250 } }));
  await pushOutbox();
  // The amount goes from -200 to -250, a difference of -50, so the balance moves from 800 to 750.
  // Booking the full -250 again would give 550.
  expect(await getRow('customers', 'c')).toMatchObject({ credit_balance_cents: 750 });
});

test.each([
  ['compensateRejectedReturn', 'transactions', { code: 'OVER_RETURN' }],
  [
    'reconcilePaymentAllocationAfterPushReject',
    'payment_allocations',
    { reason: 'allocation_rejected', code: 'ALLOCATION_OVER_ORDER' },
  ],
])('a refusal that %s undoes is settled only once that has succeeded', async (hook, entityType, result) => {
  // Undoing works for `good` and fails for `bad`, so the two rows of one push must end
  // differently.
  outboxHooks.hang({ [hook]: async (id: string) => (id === 'bad' ? Promise.reject(new Error('locked')) : undefined) });
  for (const id of ['good', 'bad'])
    await queueChange(entityType, id, { transaction: { metadata: { type: 'return' } } });
  answerEach(() => ({ success: false, ...result }));
  await pushOutbox();
  // `bad` stays open, because closing it would lose the refusal while its local effects are still
  // in place.
  expect(await listOpenQueueItems()).toMatchObject([{ entity_id: 'bad' }]);
  expect((await getSummary()).needsReview).toBe(1);
});

test('where the clock runs ahead, the reversal of a refused share goes up once', async () => {
  const share = { credit_transaction_id: 'k1', sale_id: 't1' };
  outboxHooks.hang({
    reconcilePaymentAllocationAfterPushReject: async () => {
      // Queues the reversal in the middle of the push, for the same share whose refusal is being
      // handled.
      await queueChange('payment_allocations', 'a1', { ...share, status: 'reversed' });
    },
  });
  await queueChange('payment_allocations', 'a1', share);
  // Earlier than the local time at which the reversal was queued. That gap comes from the clocks
  // and must not be read as the cloud having saved it too early, or it would be sent again.
  const anHourAgo = new Date(Date.now() - 3_600_000).toISOString();
  answerEach(({ payload }) =>
    payload.status === 'reversed'
      ? { server_timestamp: anHourAgo }
      : { success: false, reason: 'allocation_rejected', code: 'ALLOCATION_OVER_ORDER' },
  );
  await pushOutbox();
  await pushOutbox();
  expect(await listOpenQueueItems()).toEqual([]);
});

test('a refused return counts as being sent until it is undone, so that a page that dies first sends it again', async () => {
  await queueChange('transactions', 'back', { transaction: { metadata: { type: 'return' } } });
  answerEach(() => ({ success: false, code: 'SALE_VOIDED' }));
  let meanwhile: unknown;
  outboxHooks.hang({
    compensateRejectedReturn: async () => {
      // Reads the queue from within the undoing, the one moment at which the state in between can
      // be seen.
      meanwhile = await listOpenQueueItems();
    },
  });
  await pushOutbox();
  expect(meanwhile).toMatchObject([{ entity_id: 'back', sync_status: 'processing' }]);
  expect(await listOpenQueueItems()).toEqual([]);
});

/**
 * A 409 refuses the whole request and lists the rows at fault. The version 4 given here is why
 * merged orders and products expect version 5.
 */
const conflictOn = (operations: Operation[], server: object) =>
  Response.json(
    { error: 'conflict', conflicts: operations.map(({ id }) => ({ id, server, server_version: 4 })) },
    { status: 409 },
  );

// The columns are type, local change, cloud's record and merged payload, where null means Review.
// Stock of 7 with a movement of -3 becomes 4. The product keeps the edited name but the cloud's
// stock of 8. `shipped` is further than `packed`, so it stays. `cancelled` against `completed` is
// a dispute over money, a deleted product is not revived, and `store_settings` has no rule.
test.each([
  ['inventory', { quantity_change: -3 }, { quantity_after: 7 }, { quantity_before: 7, quantity_after: 4 }],
  [
    'customers',
    { town: 'Ho', total_visits: 1 },
    { town: 'Wa', total_visits: 9, version: 4 },
    { town: 'Ho', total_visits: 9, version: 4 },
  ],
  [
    'products',
    { name: 'Rice', stock_quantity: 1 },
    { name: 'Ryce', sku: 'R', stock_quantity: 8 },
    { name: 'Rice', sku: 'R', stock_quantity: 8, version: 5 },
  ],
  [
    'orders',
    { fulfillment_status: 'shipped' },
    { fulfillment_status: 'packed' },
    { fulfillment_status: 'shipped', version: 5 },
  ],
  [
    'transactions',
    { transaction: { payment_status: 'completed' } },
    { payment_status: 'pending' },
    { transaction: { payment_status: 'completed' } },
  ],
  ['transactions', { transaction: { payment_status: 'cancelled' } }, { payment_status: 'completed' }, null],
  ['products', { name: 'Rice' }, { deleted_at: '2026-01-01' }, null],
  ['store_settings', {}, {}, null],
])('a conflict on %s, %j against %j, holds up no neighbour', async (entityType, local, server, merged) => {
  await queueChange(entityType, 'x', local);
  await queueChange('sales', 'neighbour');
  answer = (operations) => {
    // Swaps the reply from inside the first one, so the conflict occurs once and the next request
    // is accepted.
    answerEach(() => ({}));
    return conflictOn(
      operations.filter((each) => each.entity_id === 'x'),
      server,
    );
  };
  await pushOutbox();
  // Matching an array also checks its length: the neighbour goes up again next to the merged row,
  // or alone when that row is parked.
  expect(sent[1]!.map((each) => each.payload)).toMatchObject(merged ? [merged, {}] : [{}]);
  expect(await getSummary()).toMatchObject({ pending: 0, needsReview: merged ? 0 : 1 });
});

test('a push that is cut short leaves the rows behind as they were', async () => {
  for (let n = 0; n < 500; n += 1) await queueChange('agent_visits', `v${n}`);
  // A row with an earlier failure shows best whether anything was touched, since a careless reset
  // would wipe its error.
  const behind = [await queueChange('products', 'p1', {}, { sync_status: 'failed', last_error: 'No such unit' })];
  behind.push(await queueChange('transactions', 't1'));
  const before = await Promise.all(behind.map(outboxRow));
  // `sent` already includes the current request, so four are accepted and the fifth fails. At 100
  // rows per batch that makes the 400 successes.
  answer = (operations) =>
    sent.length < 5
      ? { results: operations.map(({ id }) => ({ id, success: true })) }
      : Promise.reject(new TypeError('Failed to fetch'));
  expect(await pushOutbox()).toMatchObject({ succeeded: 400, interruptedBy: expect.any(ApiError) });
  expect(await Promise.all(behind.map(outboxRow))).toEqual(before);
});

test('a conflict that never ends goes to Review', async () => {
  await queueChange('products', 'p1');
  // An empty record can still be merged, so each round produces a new version to send. What ends
  // the loop is the limit on attempts in `settleConflict`, within a single push.
  answer = (operations) => conflictOn(operations, {});
  await pushOutbox();
  expect((await getSummary()).needsReview).toBe(1);
});

test('a flush takes rows that a killed page left, and counts the money that is still waiting', async () => {
  // Taken up by a page that has just died. The flush must not wait for the row to grow old before
  // it sends it again.
  await queueChange('transactions', 'left', {}, { sync_status: 'processing', processing_started_at: nowIso() });
  await queueChange('transactions', 'refused');
  await queueChange('products', 'refused');
  answerEach(({ entity_id }) => ({ success: entity_id === 'left' }));
  // `left` goes up, and of the two refused rows the sale counts while the product is not a
  // critical type.
  expect(await flushOutboundBeforeBootstrap()).toEqual({ remainingCritical: 1 });
  // Without the table the count fails, and the flush then reports 1 instead of claiming that no
  // money is waiting.
  await db.exec('DROP TABLE sync_queue');
  expect(await flushOutboundBeforeBootstrap()).toEqual({ remainingCritical: 1 });
});

test.each<[string, () => unknown]>([
  ['nothing', () => null],
  ['204', () => new Response(null, { status: 204 })],
  ['an empty record', () => ({})],
  ['an empty list', () => ({ results: [] })],
  ['400 to every request', () => Response.json({ error: 'No' }, { status: 400 })],
])('%s is no answer: it sends no sale to Review, however often it comes', async (_, noAnswer) => {
  for (const id of ['t1', 't2', 't3']) await queueChange('transactions', id);
  answer = noAnswer;
  for (let cycle = 0; cycle < 8; cycle += 1) {
    // Nothing counts as processed, because no row got a verdict. The push ends with an error of
    // the connection to the cloud.
    expect(await pushOutbox()).toMatchObject({ processed: 0, interruptedBy: expect.any(ApiError) });
  }
  // Nor does a till that is refused everything search for the bad row each time.
  expect(sent.length).toBeLessThan(15);
  // After eight cycles the sales are as they were when queued, so the next good answer takes them
  // all.
  expect(await listOpenQueueItems()).toMatchObject(Array(3).fill({ sync_status: 'pending', push_attempts: 0 }));
  answerEach(() => ({}));
  expect(await pushOutbox()).toMatchObject({ succeeded: 3 });
});

test('batches are bounded by rows and by bytes', () => {
  expect(splitPushBatches(Array(201).fill('')).map((batch) => batch.length)).toEqual([100, 100, 1]);
  // The sign takes three bytes in UTF-8, so 200,000 of them weigh 600,000. The long item gets a
  // batch of its own instead of being dropped, and because the order is kept, `a` before it also
  // travels alone.
  expect(splitPushBatches(['a', '₵'.repeat(200_000), 'b', 'c']).map((batch) => batch.length)).toEqual([1, 1, 2]);
});

// Letters are rows, strings are batches. On 400 a bad batch is halved until the culprit is found:
// `abcde`, `abc`, `de`, `d`, `e`. On 413 this goes on for later batches too. On 500 the first
// failing batch is split, but when `cd` fails as well the call stops and leaves `cde` unsent. On
// 503 nothing is split, and `bcd` stays unsent.
test.each([
  [400, ['abcde'], 'd', ['abcde', 'abc', 'de', 'd', 'e'], undefined],
  [500, ['ab', 'cd', 'e'], 'ac', ['ab', 'a', 'b', 'cd'], 'cde'],
  [413, ['ab', 'cd'], 'ac', ['ab', 'a', 'b', 'cd', 'c', 'd'], undefined],
  [503, ['a', 'bc', 'd'], 'b', ['a', 'bc'], 'bcd'],
])('HTTP %i on batches %j with bad rows %s', async (status, batches, bad, expectedCalls, unsent) => {
  const calls: string[] = [];
  const response = await pushBatchesIsolatingFailures(
    batches.map((batch) => [...batch].map((id) => ({ id }))),
    async (batch) => {
      // Noted before the throw, so failed calls are part of the expected order.
      calls.push(batch.map(({ id }) => id).join(''));
      if (batch.some(({ id }) => bad.includes(id))) throw new ApiError('No', status);
      return { results: batch.map(({ id }) => ({ id, success: true })) };
    },
  );
  expect(calls).toEqual(expectedCalls);
  // Undefined when every row got a verdict, so leftover rows can be told from refused ones.
  expect(response.unsent?.ids.join('')).toBe(unsent);
  // Only rows with a verdict are listed here: a bad row found by splitting carries the status in
  // its error, while one left unsent does not appear.
  for (const { id, error } of response.results) {
    expect(error).toBe(bad.includes(id) ? `Server refused this change (HTTP ${status}): No` : undefined);
  }
});
