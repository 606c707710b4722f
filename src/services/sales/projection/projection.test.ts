/*
 * Runs the projection of transactions into sales, and the reconcilers that mend single columns,
 * against a test database. The helpers write a transaction, an order and a sale under the same id
 * `t` in store `s`, so rows made by them belong together without further linking. A test seeds
 * what it needs, runs a pass and reads the row back. Passes return how many rows they changed, and
 * several tests run one twice to show that it settles at 0.
 */
import { expect, test } from 'vitest';
import { getRow, insertRow, updateRow, upsertRows } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { useTestDatabase } from '#tests/database.ts';
import { legacyLocalToSales } from './legacy-local-to-sales.ts';
import {
  reconcileOnlineSaleFulfillment,
  reconcilePosFulfillmentFromMetadata,
  reconcileSalesSyncedFlag,
} from './reconcile-sales.ts';

const db = useTestDatabase();
const json = JSON.stringify;
/**
 * `synced: 1` is relied on by the last test, since a sale is marked as sent only if its
 * transaction is.
 */
const SALE = { id: 't', store_id: 's', total_cents: 900, payment_status: 'completed', synced: 1 };
const MARKETPLACE = json({ platform: 'marketplace' });

const addTransaction = (row: Partial<Row<'transactions'>> = {}) => insertRow('transactions', { ...SALE, ...row });
/**
 * The marketplace source makes the projected sale `online_b2c`; without it the platform would fall
 * back to `api`.
 */
const addOrder = (row: Partial<Row<'orders'>>) =>
  upsertRows('orders', [
    { id: 't', store_id: 's', total_cents: 900, order_date: '2026-01-01', source: MARKETPLACE, ...row },
  ]);
/**
 * Sets no channel, platform or stage, so a test that leaves them out works with the column
 * defaults.
 */
const addSale = (row: Partial<Row<'sales'>> = {}) =>
  insertRow('sales', { id: 't', store_id: 's', placed_at: '2026-01-01T00:00:00.000Z', ...row });
const sale = () => getRow('sales', 't');

// Line `b` is deleted, so only `a` may reach `sale_items`. The second run returns 0 because the
// sale is there already.
test("a till's transaction gets its sale and its live lines, once", async () => {
  await upsertRows('stores', [{ id: 's', name: 'Ikeja', currency_code: 'NGN' }]);
  await addTransaction({ metadata: json({ discount_cents: 100, tax_breakdown: { components: [] } }) });
  await insertRow('transaction_items', { id: 'a', transaction_id: 't', quantity: 2 });
  await insertRow('transaction_items', { id: 'b', transaction_id: 't', deleted_at: '2026-01-01' });
  expect(await legacyLocalToSales(db, 's')).toBe(1);
  expect(await sale()).toMatchObject({
    channel: 'in_store',
    currency: 'NGN',
    discount_cents: 100,
    tax_breakdown: '{"components":[]}',
    amount_paid_cents: 900,
    lifecycle_status: 'completed',
  });
  expect(await db.all('SELECT id, base_quantity FROM sale_items')).toEqual([{ id: 'a', base_quantity: 2 }]);
  expect(await legacyLocalToSales(db, 's')).toBe(0);

  // With its lines gone but the sale still present, naming the transaction isn't enough to rebuild
  // them; `repairProjection` is needed.
  await db.run('DELETE FROM sale_items');
  expect(await legacyLocalToSales(db, 's', 't')).toBe(0);
  expect(await legacyLocalToSales(db, 's', 't', { repairProjection: true })).toBe(1);
  expect(await getRow('sale_items', 'a')).not.toBeNull();
});

// After the order come the buyer's status, the store's funds and the lifecycle. In the last row
// the payment is only `pending`, but recognised revenue makes it `paid` and its funds `received`
// despite the dispute, while the order's own status makes the sale `cancelled`.
test.each<[string, Partial<Row<'orders'>> | null, string, string, string]>([
  ['settled', null, 'paid', 'received', 'open'],
  ['initiated', null, 'pending', 'not_received', 'open'],
  ['odd', null, 'unpaid', 'not_received', 'open'],
  ['refunded', null, 'refunded', 'received', 'returned'],
  ['partially_refunded', null, 'partially_refunded', 'received', 'completed'],
  ['pending', { status: 'pending', payment_method: 'cod' }, 'unpaid', 'not_received', 'open'],
  ['completed', { status: 'completed', escrow_status: 'disputed' }, 'paid', 'held', 'open'],
  [
    'pending',
    { status: 'cancelled', escrow_status: 'disputed', revenue_recognized: 1 },
    'paid',
    'received',
    'cancelled',
  ],
])('a payment that is %s, with the order %j', async (payment_status, order, ...expected) => {
  await addTransaction({ payment_status });
  // A null order leaves the table empty, which sends the projection down its path for a
  // transaction alone.
  if (order) await addOrder(order);
  await legacyLocalToSales(db, 's');
  const found = await sale();
  expect([found?.buyer_payment_status, found?.store_funds_status, found?.lifecycle_status]).toEqual(expected);
});

// The total is 900 throughout. Store credit moves the status but is not money received: 200 in
// cash with 300 in credit counts as 200, and credit alone as 0. Of 1000 handed over, 100 is
// change, so 900 counts.
test.each<[string, Partial<Row<'transactions'>>, object, string, number]>([
  ['a part payment', {}, { isPartial: true, amountReceivedCents: 200, creditApplied: 300 }, 'partially_paid', 200],
  ['a cheque', { payment_method: 'cheque' }, {}, 'pending', 0],
  ['a sale with change', {}, { amountReceivedCents: 1000 }, 'paid', 900],
  ['a debt after store credit', { payment_status: 'pending' }, { creditApplied: 300 }, 'partially_paid', 0],
])('of %s no more counts as paid than came in', async (_, tender, metadata, buyer_payment_status, paid) => {
  // `tender` is spread after the cash default, so the cheque row can replace the method.
  await addTransaction({ payment_method: 'cash', ...tender, metadata: json(metadata) });
  await legacyLocalToSales(db, 's');
  expect(await sale()).toMatchObject({ buyer_payment_status, amount_paid_cents: paid });
});

// The negative total of -400 is stored as a refund of 400, and `payment_ref` names the sale it
// belongs to.
test('a return becomes no sale, and stops counting once it is cancelled', async () => {
  await addTransaction({ total_cents: -400, payment_ref: 'sold', metadata: json({ type: 'return' }) });
  expect([await legacyLocalToSales(db, 's'), await legacyLocalToSales(db, 's')]).toEqual([1, 0]);
  expect(await sale()).toBeNull();
  const expected = { sale_id: 'sold', total_refund_cents: 400, status: 'completed' };
  expect(await getRow('sale_returns', 't')).toMatchObject(expected);
  // Cancelling keeps the row in `sale_returns` and turns its status to `failed`.
  await updateRow('transactions', 't', { payment_status: 'cancelled' });
  await legacyLocalToSales(db, 's');
  expect(await getRow('sale_returns', 't')).toMatchObject({ status: 'failed' });
});

// The stage is stored under another word than the order's, `ready` as `packed`. The blank cashier
// on the transaction is projected as undefined, so `ama` stays.
test.each([
  ['ready', 'packed'],
  ['out_for_delivery', 'shipped'],
])('a marketplace sale follows a newer order that is %s and keeps its cashier', async (stage, fulfillment_status) => {
  await addTransaction({ cashier_id: '' });
  await addOrder({ fulfillment_status: stage });
  await addSale({ cashier_id: 'ama' });
  await legacyLocalToSales(db, 's', 't');
  expect(await sale()).toMatchObject({ cashier_id: 'ama', fulfillment_status, channel: 'online_b2c' });
});

// The payment is `completed`, yet the stage `placed` reopens the sale. With no customer on the
// transaction, the delivery mode alone keeps it from becoming `not_required`.
test('a sale to be delivered later gets its stage', async () => {
  await addTransaction({ metadata: json({ fulfillment_mode: 'deliver_later' }) });
  await addSale({ lifecycle_status: 'completed' });
  expect(await legacyLocalToSales(db, 's')).toBe(1);
  expect(await sale()).toMatchObject({ fulfillment_status: 'placed', lifecycle_status: 'open' });
});

// The first sample meets no sales at all and so projects all 3500. After one is deleted, a single
// pass may miss the gap; the sum over four passes must be exactly 1, so it is found and mended
// only once.
test('a sample that finds a missing sale goes on to all of them', async () => {
  await upsertRows(
    'transactions',
    Array.from({ length: 3500 }, (_, n) => ({ ...SALE, id: `t${n}` })),
  );
  expect(await legacyLocalToSales(db, 's', null, { reach: 'sample' })).toBe(3500);
  await db.run(`DELETE FROM sales WHERE id = 't1200'`);
  let healed = 0;
  for (let pass = 0; pass < 4; pass++) healed += await legacyLocalToSales(db, 's', null, { reach: 'sample' });
  expect(healed).toBe(1);
});

// `not_required` on the order does not count as a real stage, and there is no transaction to ask,
// so the sale falls back to `placed`.
test.each([
  ['packed', 'packed'],
  ['not_required', 'placed'],
])('an online sale without a stage whose order is %s', async (fulfillment_status, expected) => {
  await addOrder({ fulfillment_status });
  await addSale({ channel: 'online_b2b' });
  expect(await reconcileOnlineSaleFulfillment()).toBe(1);
  expect(await sale()).toMatchObject({ fulfillment_status: expected });
});

// A voided sale is left alone whatever the metadata says, and broken JSON must yield no stage
// rather than make the whole update fail.
test.each([
  ['open', json({ fulfillmentStatus: 'delivered' }), 'completed'],
  ['voided', json({ fulfillmentStatus: 'delivered' }), 'voided'],
  ['open', json({ fulfillmentStatus: 'cancelled' }), 'cancelled'],
  ['open', '{broken', 'open'],
])('a till sale that is %s, with the metadata %s, ends %s', async (lifecycle_status, metadata, expected) => {
  await addTransaction({ metadata });
  await addSale({ lifecycle_status, fulfillment_status: 'placed' });
  await reconcilePosFulfillmentFromMetadata();
  expect(await sale()).toMatchObject({ lifecycle_status: expected });
});

// The queue names its entity `s:t`, and the part after the colon is the sale's id. An order's
// waiting entry holds the sale back just as its own would.
test('a sale counts as sent only when nothing of it waits', async () => {
  await addTransaction();
  await addSale({ synced: 0 });
  await insertRow('sync_queue', { id: 'q', entity_type: 'orders', entity_id: 's:t', operation: 'update' });
  expect(await reconcileSalesSyncedFlag()).toBe(0);
  await updateRow('sync_queue', 'q', { sync_status: 'synced' });
  expect(await reconcileSalesSyncedFlag()).toBe(1);
});
