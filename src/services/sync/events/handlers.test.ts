// The handlers on a downloaded outlet. No pull runs here, so whatever arrives has come by an event.
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { MINUTE_MS, nowMs, toIso } from '#lib/time.ts';
import { findFloorLocationId } from '#services/inventory/floor-stock.ts';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { setSalesNativeOplogCapability } from '#services/sales/sync-capabilities.ts';
import { voidTransaction } from '#services/sales/transactions/void-sale.ts';
import { DEMO_OUTLETS, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { readBalance } from '#tests/stocked-outlet.ts';
import { movement, sale } from '../../../../cloud/testing/operations.ts';
import { writeServerRows } from '../apply/apply-change.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { readPullCursor, writePullCursor } from '../pull/pull-cursor.ts';
import { type PullRun, readPages } from '../pull/pull-run.ts';
import { getSyncRecoveryState } from '../recovery/recovery-state.ts';
import { syncCycleEnded } from '../signals.ts';
import { socketService } from '../socket/socket-service.ts';
import { applyCatchupEvents, onBootstrapRequired, onCatchup } from './catch-up.ts';
import { onCreditUpdate, onCustomerUpdate } from './customer-events.ts';
import { onFiscalUpdate } from './fiscal-events.ts';
import { onInventoryUpdate, onProductDelete, onProductUpdate } from './goods-events.ts';
import { initializeRealtimeSyncHandlers } from './handlers.ts';
import { schedulePullAfterSocketEvent } from './handling.ts';
import { onOrderUpdate, onSaleUpdate, onTransactionCreated, onTransactionUpdated } from './sale-events.ts';

/**
 * Checks that socket events change the local rows when they should and leave them alone when they
 * should not. Before each test the device is reset, abena signs in, the outlet is downloaded and a
 * customer named c is added. Most tests then hand an event straight to its handler and read the
 * rows back, while a few go through the real socket service against the test cloud. Starting a
 * sync is replaced by mocks, so a test can count the pulls asked for without one running. The time
 * up to which the feed was read outlives a test and is set back after each.
 */
const triggers = vi.hoisted(() => ({ triggerThrottledSync: vi.fn(async () => null), requestSync: vi.fn() }));
// Vitest moves this call above the imports, so the mocks it uses have to be made by vi.hoisted.
// The rest of the module stays real.
vi.mock('#services/outbox/triggers.ts', async (original) => ({ ...(await original<object>()), ...triggers }));

const db = useTestDatabase();
const cloud = useTestCloud();
const store_id = DEMO_OUTLETS.adum.id;
const rice = demoProductId('NP-101');
/**
 * Minutes count from now: 0 is the present, 1 is later than what the setup has stored.
 */
const inMinutes = (minutes: number) => toIso(nowMs() + minutes * MINUTE_MS);
/**
 * Makes a row count as unsent. The entity id must have the form its handler asks for, which for
 * inventory is store and product joined by a colon.
 */
const queue = (entity_type: string, entity_id: string) =>
  insertRow('sync_queue', { id: newSyncUuid(), entity_type, entity_id, operation: 'update' });
/** Of a row that was made here and has none, the cloud's first version is the same row. */
const nextVersion = async (table: 'products' | 'customers', id: string) =>
  ((await getRow(table, id))?.version ?? 1) + 1;
const balanceOf = async (id: string) => (await getRow('customers', id))?.credit_balance_cents;
/**
 * An event for a pending transaction of 900 cents. What is passed in replaces or adds to the
 * changes, while the id beside them stays t.
 */
const created = (changes = {}) => ({
  id: 't',
  changes: { store_id, total_cents: 900, payment_status: 'pending', version: 1, ...changes },
});
/** As a pull does. */
const readUntil = (server_time: string) =>
  readPages({ storeId: store_id } as PullRun, '0', {
    // The page is empty, yet its server time moves the mark that late events are measured against.
    request: async () => ({ changes: [], server_time }),
    onRefusal: async () => null,
    endOf: () => '1',
    apply: async () => null,
  });
/**
 * Known only once the outlet is downloaded, so it is filled in before each test.
 */
let location_id: string;

// The order matters: the session is needed for the download, and the floor location can be looked
// up only after it.
beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('abena', 'adum');
  await downloadAndBootstrapStore(store_id);
  await insertRow('customers', { id: 'c', store_id, name: 'Kofi' });
  location_id = (await findFloorLocationId(db, store_id))!;
  // Stands last, so that syncs asked for during the setup are not counted in a test.
  vi.clearAllMocks();
});

afterEach(async () => {
  socketService.disconnect();
  // The mark is not kept in the database. Left in the future by one test, it would make the next
  // one's new rows look like rows already taken back.
  await readUntil(toIso(0));
});

test('a till that was removed while in use hears its outlet again once the cloud has served it', async () => {
  initializeRealtimeSyncHandlers();
  await socketService.connect();
  await expect.poll(socketService.isConnected).toBe(true);
  await cloud.emit('device:removed', undefined, { store_id });
  await expect.poll(socketService.getState).toBe('disconnected');

  // Sends the end of a cycle by hand. The two calls differ only in whether a pull ran.
  const cycle = (pullRan: boolean) =>
    syncCycleEnded.emit({
      result: { ...skippedResult('manual', undefined), pullRan },
      storeId: store_id,
      mayCall: false,
    });
  // A cycle without a pull does not show that the cloud serves this device again, so the socket
  // stays closed.
  cycle(false);
  expect(socketService.getState()).toBe('disconnected');
  cycle(true);
  await expect.poll(socketService.isConnected).toBe(true);
});

test('a burst of events shares one pull, and events that never pause do not put it off', async () => {
  // Only these timers are faked, so that the waiting can be stepped through while the rest of the
  // clock stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  // Sends events 100 ms apart, then waits 300 ms more for a pull that is still due after the last
  // one.
  const pullsAfter = async (events: number) => {
    triggers.triggerThrottledSync.mockClear();
    for (let event = 0; event < events; event++) {
      schedulePullAfterSocketEvent('sale:update');
      await vi.advanceTimersByTimeAsync(100);
    }
    await vi.advanceTimersByTimeAsync(300);
    return triggers.triggerThrottledSync.mock.calls.length;
  };
  // Five events take half a second and share one pull. Sixty take six seconds: waiting for a pause
  // would give one pull and answering each event would give sixty, so three shows that a long
  // burst is served along the way.
  expect([await pullsAfter(5), await pullsAfter(60)]).toEqual([1, 3]);
});

test("another till's sale and its stock arrive over the socket, and an echo is ignored", async () => {
  initializeRealtimeSyncHandlers();
  await socketService.connect();
  await expect.poll(() => triggers.triggerThrottledSync).toHaveBeenCalled();
  // Connecting asks for a sync of its own. It is awaited and cleared, so that the call expected
  // further down belongs to the sale.
  triggers.triggerThrottledSync.mockClear();
  const [id, before] = [newSyncUuid(), await readBalance(db, rice, location_id)];
  // The sale and its stock movement are pushed under another sign-in, so what reaches this till
  // comes over the socket.
  await (await cloud.signIn('kwabena')).push(sale(id), movement(-2));
  await expect.poll(() => readBalance(db, rice, location_id)).toBe(before - 2);
  const [{ version, total_cents }] = await cloud.rows('sales', { id });
  await expect.poll(() => getRow('sales', id)).toMatchObject({ version, total_cents });
  expect((await getRow('sales', id))?.source).not.toContain('local_backfill');
  expect(await db.all('SELECT id FROM sale_items WHERE sale_id = ?', [id])).toHaveLength(1);
  await expect.poll(() => triggers.triggerThrottledSync).toHaveBeenCalledWith(5000, 'manual');

  // The event is a minute newer and states a different quantity. Its origin, this very device, is
  // the one reason left to ignore it.
  const echo = { origin_device_id: socketService.getDeviceId(), changes: { location_quantity: 1 } };
  await onInventoryUpdate({ id: rice, store_id, location_id, timestamp: inMinutes(1), ...echo });
  expect(await readBalance(db, rice, location_id)).toBe(before - 2);
});

test('during a cycle nothing is written, and another cycle follows it', async () => {
  // Tells the handlers that a cycle is running. The flag is taken back at the end, or later tests
  // would find their events held off.
  syncEvents.emit(true);
  onTestFinished(() => syncEvents.emit(false));
  await onTransactionCreated(created());
  expect(await getRow('transactions', 't')).toBeNull();
  // The cycle would bring the product back as it was before, without its stock.
  await onProductDelete({ id: rice, retired: true });
  expect(await getRow('products', rice)).toMatchObject({ deleted_at: null });
  // One request for each of the two events that were not written.
  expect(triggers.requestSync).toHaveBeenCalledTimes(2);
});

test('no event overwrites what is unsent', async () => {
  // Takes a picture of what the events below aim at, including whether a transaction or an order
  // named t exists.
  const read = async () => [
    await getRow('products', rice),
    await getRow('customers', 'c'),
    await readBalance(db, rice, location_id),
    await db.all(`SELECT id FROM transactions WHERE id = 't' UNION SELECT id FROM orders WHERE id = 't'`),
  ];
  const before = await read();
  await queue('products', rice);
  await queue('customers', 'c');
  await queue('inventory', `${store_id}:${rice}`);
  // No ledger row k exists here; the open outbox entry alone must hold the event back.
  await queue('credit_transactions', 'k');
  await queue('orders', 't');
  // The events come with a later time and the next version, so none can be refused for its age and
  // the outbox must be what stops them.
  const newer = { timestamp: inMinutes(1) };
  await onProductUpdate({
    id: rice,
    ...newer,
    version: await nextVersion('products', rice),
    changes: { name: 'Other' },
  });
  await onCustomerUpdate({
    id: 'c',
    ...newer,
    version: await nextVersion('customers', 'c'),
    changes: { name: 'Other' },
  });
  // The event names no store, so the open one is used, which is also the store in the queued key.
  await onInventoryUpdate({ id: rice, location_id, ...newer, changes: { location_quantity: 1 } });
  await onCreditUpdate({ changes: { id: 'k', customer_id: 'c', store_id, amount_cents: 5 } });
  // Just the order t is queued, yet the transaction and sale handlers must hold back too, because
  // the three share one id.
  for (const handle of [onTransactionCreated, onSaleUpdate, onOrderUpdate]) await handle(created({ id: 't' }));
  expect(await read()).toEqual(before);
});

test('a product and a customer take the carried columns of a higher version only', async () => {
  const version = await nextVersion('products', rice);
  // A null for spec_values leaves the stored empty object, and an id among the changes does not
  // rename the row.
  await onProductUpdate({ id: rice, version, changes: { price_cents: 1, spec_values: null, id: 'other' } });
  // Same version again, so the price stays 1 and does not become 2.
  await onProductUpdate({ id: rice, version, changes: { price_cents: 2 } });
  expect(await getRow('products', rice)).toMatchObject({ price_cents: 1, spec_values: '{}', version });
  await onCustomerUpdate({ customerId: 'c', version: 2, changes: { town: 'Ho', total_visits: null } });
  // Without a version the event counts as version 0, so the town stays Ho.
  await onCustomerUpdate({ customerId: 'c', changes: { town: 'Wa' } });
  expect(await getRow('customers', 'c')).toMatchObject({ name: 'Kofi', town: 'Ho', total_visits: 0 });
});

// The number is added to the next version. With 1 stored, next is 2: adding 1 gives 3, so version
// 2 was never heard of, while adding 0 gives the right version but with columns that the handlers
// do not write.
test.each([
  ['that follows a change unheard of', 1, {}],
  ['of more than it writes', 0, { profile_id: 'p', image_url: 'i' }],
])('a change %s waits for the whole row, lest the next edit undo the rest', async (_, missed, more) => {
  const read = async () => [await getRow('products', rice), await getRow('customers', 'c')];
  const before = await read();
  const changes = { name: 'Other', ...more };
  await onProductUpdate({ id: rice, version: (await nextVersion('products', rice)) + missed, changes });
  await onCustomerUpdate({ id: 'c', version: (await nextVersion('customers', 'c')) + missed, changes });
  expect(await read()).toEqual(before);
});

test('a ledger row counts once, and a cheque when it clears', async () => {
  const hear = (row: object) => onCreditUpdate({ changes: { customer_id: 'c', store_id, ...row } });
  // The same debt is heard twice; counted twice it would leave 1800.
  for (const _ of [1, 2]) await hear({ id: 'debt', type: 'debit', amount_cents: 900 });
  const cheque = { id: 'cheque', type: 'cheque', amount_cents: -400 };
  // A cheque that is merely received does not move the balance, which stays at 900.
  await hear({ ...cheque, version: 1, cheque_details: { status: 'received' } });
  expect(await balanceOf('c')).toBe(900);
  await hear({ ...cheque, version: 2, cheque_details: { status: 'cleared' } });
  // This is the received state again, arriving after the cleared one. Were version 1 to replace
  // version 2, the 400 would be added back and the balance would be 900 again.
  await hear({ ...cheque, version: 1, cheque_details: { status: 'received' } });
  expect(await balanceOf('c')).toBe(500);
});

test('a debt that the cloud has taken back stays away when its event comes late', async () => {
  const debt = { id: 'debt', customer_id: 'c', store_id, type: 'debit', amount_cents: 900, version: 1 };
  const hear = (updated_at: string) => onCreditUpdate({ changes: { ...debt, updated_at } });
  await hear(inMinutes(0));
  // These two writes do by hand what a pull does when the debt has been taken back: the row is
  // marked deleted and the balance no longer holds it.
  await updateRow('credit_transactions', 'debt', { deleted_at: inMinutes(0) });
  await updateRow('customers', 'c', { credit_balance_cents: 0 });
  // The feed now counts as read up to one minute ahead, so a row stamped now lies before the mark
  // and one stamped two minutes ahead lies after it.
  await readUntil(inMinutes(1));
  await hear(inMinutes(0));
  expect(await balanceOf('c')).toBe(0);
  // Newer than what was read, so its absence proves nothing, and the debt counts again even though
  // a deleted row of that id is stored.
  await hear(inMinutes(2));
  expect(await balanceOf('c')).toBe(900);
});

test('a sale that is no more stays away when its events come late', async () => {
  await readUntil(inMinutes(1));
  // Gives the same row to both handlers and returns the two totals; undefined means that no row
  // was written.
  const hear = async (updated_at: string) => {
    for (const handle of [onTransactionCreated, onSaleUpdate]) await handle(created({ updated_at }));
    return [await getRow('transactions', 't'), await getRow('sales', 't')].map((row) => row?.total_cents);
  };
  // No row is stored and the feed was read beyond this time, so the sale must have gone.
  expect(await hear(inMinutes(0))).toEqual([undefined, undefined]);
  expect(await hear(inMinutes(2))).toEqual([900, 900]);
});

test('the stock that a pull has brought stands against the late events of how it came about', async () => {
  const before = await readBalance(db, rice, location_id);
  // One push: a sale, and its void.
  await (await cloud.signIn('kwabena')).push(movement(-2), movement(2));
  const pulled = await cloud.rows('inventory_balances', { product_id: rice, location_id });
  // Puts the final balance in place as a pull would, before the event of the first movement is
  // heard.
  await writeServerRows(db, 'inventory_balances', pulled);
  const timestamp = pulled[0].updated_at;
  // The event has the very time of the stored balance but the quantity from between the two
  // movements. Equal times must not let it win, or the stock would be 2 short.
  await onInventoryUpdate({ id: rice, store_id, location_id, timestamp, changes: { location_quantity: before - 2 } });
  expect(await readBalance(db, rice, location_id)).toBe(before);
});

test('an unlisted product can be listed again; a retired one is gone', async () => {
  await updateRow('store_products', { store_id, product_id: rice }, { version: 3 });
  // Version 2 is older than the listing's 3, so the product must have been listed again since.
  await onProductDelete({ id: rice, unlisted: true, version: 2 });
  expect(await getRow('store_products', { store_id, product_id: rice })).toMatchObject({ is_active: 1 });
  // With no version to compare, the removal is taken.
  await onProductDelete({ id: rice, unlisted: true });
  expect(await getRow('store_products', { store_id, product_id: rice })).toMatchObject({ is_active: 0 });
  expect(await getRow('products', rice)).toMatchObject({ deleted_at: null });
  // Neither flag is set, so this retires the product and marks the product row itself as deleted.
  await onProductDelete({ id: rice });
  expect((await getRow('products', rice))?.deleted_at).not.toBeNull();
});

test("the cloud's sale replaces the one made up from its transaction, at the same version", async () => {
  // Writes the transaction and also makes up a sale from it, which is what the cloud's row has to
  // replace.
  await onTransactionCreated(created());
  // The version equals that of the transaction, so the versions alone would not call this row
  // newer.
  await writeServerRows(db, 'sales', [{ id: 't', store_id, version: 1, buyer_payment_status: 'partially_paid' }]);
  expect(await getRow('sales', 't')).toMatchObject({ buyer_payment_status: 'partially_paid' });
});

// Each pair is a change to the transaction and what the sale must show. Paid in capitals counts as
// paid in full, so the amount becomes 900, while a completed mobile money payment leaves the
// store's funds in escrow. Delivery also completes the sale. Funds stated as not received keep the
// buyer's payment pending, and so does recognized revenue on its own.
test.each([
  [{ paymentStatus: 'PAID' }, { buyer_payment_status: 'paid', amount_paid_cents: 900, store_funds_status: 'received' }],
  [{ status: 'completed', payment_method: 'mobile_money' }, { store_funds_status: 'in_escrow' }],
  [{ fulfillmentStatus: 'delivered' }, { fulfillment_status: 'delivered', lifecycle_status: 'completed' }],
  [{ paymentStatus: 'completed', storeFundsStatus: 'not_received' }, { buyer_payment_status: 'pending' }],
  [{ revenueRecognized: true }, { buyer_payment_status: 'pending' }],
])('the update %j reaches the sale', async (changes, expected) => {
  // The sale starts out pending at 900 cents, so a value of paid or completed must come from the
  // update.
  await onTransactionCreated(created());
  await onTransactionUpdated({ id: 't', timestamp: inMinutes(1), changes });
  expect(await getRow('sales', 't')).toMatchObject(expected);
});

test("a voided sale is not completed by its transaction's stage", async () => {
  await onTransactionCreated(created());
  // Only the sale is marked as voided. Its transaction knows nothing of it and goes on to be
  // delivered.
  await updateRow('sales', 't', { lifecycle_status: 'voided', fulfillment_status: 'cancelled' });
  await onTransactionUpdated({ id: 't', timestamp: inMinutes(1), changes: { fulfillmentStatus: 'delivered' } });
  expect(await getRow('sales', 't')).toMatchObject({ lifecycle_status: 'voided' });
});

test("another till's sale of which only a later event was heard gives its goods back", async () => {
  const [id, hollow, before] = [newSyncUuid(), newSyncUuid(), await readBalance(db, rice, location_id)];
  // The first sale takes ten units out of stock with a movement of its own; the second has none
  // and serves for the case without items.
  await (await cloud.signIn('kwabena')).push(sale(id, 10), movement(-10), sale(hollow));
  // The version and time are taken out of the row because an event carries them beside its
  // changes. A row without a time gets the present one.
  const { version, timestamp = inMinutes(0), ...changes } = await cloud.row('sales', id);
  await onInventoryUpdate({ id: rice, location_id, timestamp, changes: { location_quantity: before - 10 } });
  // The creation of the sale was never heard here, so its goods have to come from this update.
  await onSaleUpdate({ id, version, timestamp, changes });
  // The stock stood ten lower after the event; voiding must add exactly those ten back, which
  // needs the sale's items.
  await voidTransaction(id);
  expect(await readBalance(db, rice, location_id)).toBe(before);

  // The sale arrives without its items. Voiding it now could not return any goods, so it must be
  // refused until they are here.
  await onSaleUpdate({ id: hollow, changes: { ...(await cloud.row('sales', hollow)), items: undefined } });
  await expect(voidTransaction(hollow)).rejects.toThrow('still arriving');
});

test('a new marketplace order gets its transaction and sale, which follow it', async () => {
  const order = { id: 't', store_id, user_id: 'buyer', total_cents: 900, source: { platform: 'marketplace' } };
  await onOrderUpdate({ id: 't', operation: 'create', changes: { ...order, fulfillment_status: 'placed' } });
  // The order names no payment method and no cashier: the method becomes cod and the cashier stays
  // empty. It is marked as synced because it came from the cloud.
  expect(await getRow('transactions', 't')).toMatchObject({ cashier_id: null, payment_method: 'cod', synced: 1 });
  // The update spells its field in camel case where the creation used underscores, and both must
  // be understood.
  await onOrderUpdate({ id: 't', timestamp: inMinutes(1), changes: { fulfillmentStatus: 'shipped' } });
  expect(await getRow('sales', 't')).toMatchObject({ origin_platform: 'marketplace', fulfillment_status: 'shipped' });
});

test("an order's event changes neither how its sale was paid nor the cloud's row of it", async () => {
  // The capability is kept outside the database, so it is switched off again when the test ends.
  setSalesNativeOplogCapability(true);
  onTestFinished(() => setSalesNativeOplogCapability(false));
  const order = { id: 't', store_id, total_cents: 900, payment_method: 'cod', source: { platform: 'marketplace' } };
  await onOrderUpdate({ id: 't', operation: 'create', changes: order });
  // The transaction and the sale are now paid in cash, while the order goes on saying cod.
  const paid = { payment_method: 'cash', version: 1 };
  await updateRow('transactions', 't', paid);
  await writeServerRows(db, 'sales', [{ id: 't', store_id, ...paid, amount_paid_cents: 400 }]);

  // The order's event is newer and repeats cod. Its notes must be taken, but its payment method
  // must not reach the two other rows.
  await onOrderUpdate({ id: 't', version: 2, timestamp: inMinutes(1), changes: { ...order, notes: 'Ring twice' } });
  expect(await getRow('orders', 't')).toMatchObject({ notes: 'Ring twice' });
  expect(await getRow('transactions', 't')).toMatchObject(paid);
  expect(await getRow('sales', 't')).toMatchObject({ ...paid, amount_paid_cents: 400 });
});

test("a fiscal event fetches its sale's documents, or is written as it came", async () => {
  const events = [{ id: 'stamp', store_id, sale_id: 't', status: 'stamped', qr_payload: 'QR' }];
  // Answers the request for this sale's documents, whichever store is in the path.
  await cloud.addRule({ when: { path: '/stores/*/fiscal/sales/t' }, do: { status: 200, body: { events } } });
  // The event carries no status, so the stamped document can only have come from the request.
  await onFiscalUpdate({ store_id, sale_id: 't' });
  expect(await getRow('fiscal_events', 'stamp')).toMatchObject({ status: 'stamped', qr_payload: 'QR' });
  // Without a sale there is nothing to fetch, so the event itself is written, and the type and
  // mode it leaves out come from the column defaults.
  await onFiscalUpdate({ store_id, id: 'bare', status: 'failed' });
  expect(await getRow('fiscal_events', 'bare')).toMatchObject({
    status: 'failed',
    doc_type: 'sale',
    mode: 'simulator',
  });
});

/**
 * Makes inserts of customers one minute apart, oldest first, so an event's position in the list
 * also gives its place in time.
 */
const missed = (count: number) =>
  Array.from({ length: count }, (_, n) => ({
    table: 'customers',
    operation: 'INSERT',
    rowId: `missed-${n}`,
    data: { store_id, name: 'Esi' },
    timestamp: toIso(Date.parse('2020-01-01') + n * MINUTE_MS),
  }));

test('a catch-up writes what the pull has not brought, and moves the cursor', async () => {
  const events = missed(60);
  // The cursor stands on event 10. Events 0 to 9 lie before it and are passed over, while event 10
  // itself is taken again, which leaves 10 to 59, or 50 rows.
  await writePullCursor(events[10]!.timestamp, store_id);
  await onCatchup({ events, hasMore: true });
  expect(await db.all(`SELECT id FROM customers WHERE id LIKE 'missed-%'`)).toHaveLength(50);
  // The cursor ends at the last event of the batch, so the next pull does not begin from event 10
  // again.
  expect(await readPullCursor(store_id)).toBe(events[59]!.timestamp);
});

test('a catch-up holds its cursor before the event that fails', async () => {
  const events = missed(3);
  // The first event succeeds and whatever follows fails, which takes the place of the real
  // writing.
  const apply = vi.fn().mockResolvedValueOnce(true).mockRejectedValue(new Error('disk'));
  const result = await withDbTransaction((db) => applyCatchupEvents(db, events, apply));
  // The cursor stays at event 0. Moving it on to event 1 would mean that the failed change is not
  // asked for again.
  expect(result).toEqual({
    advancedCursor: events[0]!.timestamp,
    appliedCount: 1,
    skippedCount: 0,
    stoppedEarly: true,
  });
  // The third event is not tried, since the run stops at the first failure.
  expect(apply).toHaveBeenCalledTimes(2);
});

test('a demand for a download is kept for the next cycle', async () => {
  // The event has no content, so the store is the open one and the code expected below is supplied
  // by the handler.
  await onBootstrapRequired({});
  expect(await getSyncRecoveryState(store_id)).toMatchObject({
    mode: 'bootstrap_required',
    code: 'CURSOR_PAST_RETENTION',
  });
});
