/*
 * Drives the code that writes rows from the cloud into the device's own tables, and checks what is
 * left there afterwards. A case sets up local rows and the queue of unsent changes, applies one or
 * more pages of changes in a transaction apiece, and then reads the tables back. Changes that
 * cannot be written yet are parked as dead letters; marking the queue as sent and replaying them
 * shows whether they come right later. State passes between pages through the database alone, so
 * how changes are split into pages and the order of queueing, applying, sending and replaying are
 * what most cases turn on.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { nowIso } from '#lib/time.ts';
import { missingDebtIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { writeStockAuthority } from '#services/inventory/floor-stock.ts';
import { recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { writeBalances } from '#services/inventory/stock-rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { queueChange } from '#tests/outbox.ts';
import {
  column,
  customerRow,
  ledgerRow,
  markAllSent,
  productRow,
  queueMovement,
  queueUnsent,
  STORE,
  saleRow,
} from '#tests/pulled-rows.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { applyChanges, openApplyContext } from './apply-change.ts';
import { normalizeOplogChange } from './change.ts';
import { recordDeferredChanges, SAVED_SINCE } from './dead-letters.ts';
import { applyHooks } from './hooks.ts';
import { replayDeadLettersIfOnline } from './replay.ts';

/**
 * Steps that write straight to local tables use this handle. Inside applyPage the transaction's
 * own handle shadows the name, so that the context reads and writes within the same transaction as
 * the page.
 */
const db = useTestDatabase();

// Runs before the set-up of the nested groups, so their pages already find the store for which the
// context is opened.
beforeEach(async () => {
  resetDevice();
  await insertRow('stores', { id: STORE });
});

/**
 * An operation left out reaches normalizeOplogChange as undefined; the cases here use that for
 * plain writes and name only 'delete'.
 */
type Change = [table: string, data: object, operation?: string];

/**
 * One call is one page: a single transaction with a context opened afresh inside it. Nothing
 * remembered in the context can carry over to the next call, which is how the cases about page
 * boundaries get their meaning. hasMore tells the context that the cloud has further pages to
 * send.
 */
const applyPage = (changes: Change[], options?: { hasMore: boolean }) =>
  withDbTransaction(async (db) => {
    const page = changes.map(([table, data, operation]) => normalizeOplogChange({ table, data, operation }));
    return applyChanges(page, await openApplyContext(db, STORE, options));
  });

/**
 * Changes given in one call share a page; separate calls make separate pages. Merging two calls
 * into one would therefore test something else.
 */
const apply = (...changes: Change[]) => applyPage(changes);

/**
 * Keeps the table and data and sets the operation to 'delete', so a removal carries the same row,
 * store and version as the write it answers.
 */
const removed = ([table, data]: Change): Change => [table, data, 'delete'];
/**
 * Reads the whole table without an order, so an empty list proves that nothing is parked at all. A
 * case expecting several different letters would need an ORDER BY.
 */
const letters = () => column('SELECT error_message FROM sync_dead_letters');
/**
 * Gives undefined when the customer is absent, so a missing row cannot pass for a balance of 0.
 */
const balance = async (id = 'ama') => (await getRow('customers', id))?.credit_balance_cents;

// The debt of 5000 and the cleared cheque of -5000 cancel out, which makes the sale paid. Once the
// cheque is bounced its -5000 no longer counts, 5000 is open again, and the sale must fall back to
// unpaid even though the change came from the cloud and not from a local action.
test('a cheque that bounced elsewhere no longer pays the sale for which it was cleared here', async () => {
  wireAllocations();
  await insertRow('customers', { id: 'ama', store_id: STORE, name: 'Ama' });
  const sale = { id: 't1', store_id: STORE, customer_id: 'ama', total_cents: 5000, payment_method: 'cheque' };
  await insertRow('transactions', { ...sale, payment_status: 'pending' });
  await insertRow('sales', { ...sale, placed_at: nowIso() });
  const entry = { store_id: STORE, customer_id: 'ama', transaction_id: 't1', created_at: nowIso() };
  const cheque = { ...entry, id: 'cheque', type: 'cheque', amount_cents: -5000 };
  await insertRow('credit_transactions', { ...entry, id: 'debt', type: 'debit', amount_cents: 5000 });
  // Locally the details are stored as JSON text, while the cloud's row below brings them as an
  // object; both forms have to lead to the same status.
  await insertRow('credit_transactions', { ...cheque, cheque_details: '{"status":"deposited"}' });
  await updateChequeStatus('cheque', 'cleared');
  const paid = async () => (await getRow('sales', 't1'))?.buyer_payment_status;
  expect(await paid()).toBe('paid');

  // Whatever the clearing has queued must count as sent first, since an unsent change can hold
  // back the cloud's row for the same record.
  await markAllSent();
  await apply(['credit_transactions', { ...cheque, cheque_details: { status: 'bounced' } }]);
  expect(await paid()).toBe('unpaid');
});

describe('rows', () => {
  test('name their payment method in one spelling, whatever the cloud writes', async () => {
    const row = saleRow('a', { payment_method: 'Cash-on-Delivery' });
    await apply(['transactions', row], ['sales', row], ['orders', row]);
    const stored = ['transactions', 'sales', 'orders'].map((table) => column(`SELECT payment_method FROM ${table}`));
    expect(await Promise.all(stored)).toEqual([['cod'], ['cod'], ['cod']]);
  });

  // The second row sets neither sku nor tax_exempt, so they fall back to null and 0 instead of
  // keeping 'R' and 1. The columns merchant_id and stock_quantity are the device's own and
  // survive. On the way in, the text '12.6' is rounded to 13 whole cents, category_id lands in
  // shelf_label_id, and the metadata object becomes JSON text.
  test("are whole, but leave the device's own columns alone", async () => {
    await apply(['products', productRow('rice', { sku: 'R', merchant_id: 'm', stock_quantity: 7, tax_exempt: true })]);
    await apply(['products', productRow('rice', { price_cents: '12.6', category_id: 'grains', metadata: { a: 1 } })]);
    expect(await getRow('products', 'rice')).toMatchObject({
      sku: null,
      tax_exempt: 0,
      price_cents: 13,
      shelf_label_id: 'grains',
      metadata: '{"a":1}',
      merchant_id: 'm',
      stock_quantity: 7,
      tenant_id: STORE,
    });

    // The two columns set here belong to the device and must outlive the cloud's row. The incoming
    // 0 for auto_lock_minutes is a real value and must not be taken for a missing one.
    await insertRow('store_settings', { store_id: STORE, category_setup_skipped: 1, stock_authority: 'balances_v1' });
    await apply(['store_settings', { store_id: STORE, auto_lock_minutes: 0 }]);
    expect(await getRow('store_settings', STORE)).toMatchObject({
      category_setup_skipped: 1,
      stock_authority: 'balances_v1',
      auto_lock_minutes: 0,
    });
  });

  test('that fail are parked alone, with nothing of them left behind', async () => {
    // The sale is like its neighbours; only its line lacks required columns. Its transaction row
    // must vanish together with the failed line, while 'a' and 'c' in the same page stand.
    const broken = saleRow('b', { items: [{ quantity: 1 }] });
    const { applied } = await apply(
      ...[saleRow('a'), broken, saleRow('c')].map((row): Change => ['transactions', row]),
    );
    expect(applied).toBe(2);
    expect(await column('SELECT id FROM transactions ORDER BY id')).toEqual(['a', 'c']);
    expect(await letters()).toEqual([expect.stringContaining('NOT NULL')]);
  });

  // The first two names are real tables that belong to the device alone, and the third shows that
  // a table name has to be checked before it goes into SQL. The delete names the id of a queue
  // entry that exists, so a removal that got through would show as a lost pending change. The
  // write and the delete together leave a single letter.
  test.each(['app_state', 'sync_queue', 'x; DROP TABLE sales'])('of %s are never written', async (table) => {
    await queueUnsent('customers', 'ama');
    const [id] = await column('SELECT id FROM sync_queue');
    await apply([table, { id, key: 'k', value: 'v' }], [table, { id }, 'delete']);
    expect(await column(`SELECT value FROM app_state WHERE key = 'k'`)).toEqual([]);
    expect(await column('SELECT sync_status FROM sync_queue')).toEqual(['pending']);
    expect(await letters()).toEqual(['CATCHUP_QUARANTINE_UNKNOWN_TABLE']);
  });

  // The removed customer stays as a row with is_active 0 and a deletion time. The assignment is
  // switched off by an ordinary write with is_active false, without any delete operation.
  test('made and removed within one page end as removed, and a removal switches off', async () => {
    const assignment = { id: 'l', user_id: 'u', location_id: 'w' };
    await apply(
      ['customers', customerRow()],
      ['customers', customerRow(), 'delete'],
      ['location_assignments', assignment],
      ['location_assignments', { ...assignment, is_active: false }],
    );
    expect(await getRow('customers', 'ama')).toMatchObject({ is_active: 0, deleted_at: expect.any(String) });
    expect((await getRow('location_assignments', 'l'))?.is_active).toBe(0);
  });

  // The newcomers have other ids but claim the same product and unit, or the same agent and
  // customer with an active visit. The older stack row goes altogether; of the visits only the
  // newer one remains active.
  test('make room where only one may stand', async () => {
    const unit = { product_id: 'rice', uom_id: 'bag' };
    const visit = {
      store_id: STORE,
      agent_user_id: 'yaw',
      customer_id: 'ama',
      status: 'active',
      started_at: '2026-01-01',
    };
    await apply(['product_uom_stacks', { id: 'old', ...unit }], ['agent_visits', { id: 'first', ...visit }]);
    await apply(['product_uom_stacks', { id: 'new', ...unit }], ['agent_visits', { id: 'second', ...visit }]);
    expect(await column('SELECT id FROM product_uom_stacks')).toEqual(['new']);
    expect(await column(`SELECT id FROM agent_visits WHERE status = 'active'`)).toEqual(['second']);

    // Now the rows that hold the place have unsent changes themselves. Displacing them would lose
    // local work, so neither newcomer is applied.
    await queueUnsent('product_uom_stacks', 'new');
    await queueUnsent('agent_visits', 'second');
    expect(
      (await apply(['product_uom_stacks', { id: 'x', ...unit }], ['agent_visits', { id: 'y', ...visit }])).applied,
    ).toBe(0);
  });
});

describe('an unsent change', () => {
  const option = { store_id: STORE, product_id: 'rice', uom_id: 'bag' };

  // The last two columns are the type and id under which the queue knows the record, and these
  // often differ from the table. A sale is held back by a queued transaction or cancellation, a
  // sale line by its sale, and a transaction's id may carry the store as prefix. A new way of
  // queueing a record needs a row here, or the cloud's row could overwrite what is unsent.
  test.each<[string, object, string, string, string]>([
    ['customers', customerRow(), 'town', 'customers', 'ama'],
    ['products', productRow('rice'), 'sku', 'products', 'rice'],
    ['store_settings', { store_id: STORE }, 'timezone', 'store_settings', STORE],
    ['store_product_sell_options', option, 'sell_price_cents', 'store_product_sell_options', `${STORE}:rice:bag`],
    ['transactions', saleRow('s'), 'notes', 'transactions', `${STORE}:s`],
    ['sales', saleRow('s'), 'notes', 'transactions', 's'],
    ['sales', saleRow('s'), 'notes', 'order_cancellations', 's'],
    ['sale_items', { id: 'line', sale_id: 's' }, 'short_reason', 'sales', 's'],
    ['orders', saleRow('s'), 'notes', 'orders', 's'],
  ])('holds back %s until it is sent (%#)', async (table, row, field, entityType, entityId) => {
    // The compared columns hold numbers in some tables and text in others, so the value is turned
    // into text before comparing.
    const value = async () => String((await column(`SELECT ${field} FROM ${table}`))[0]);
    await apply([table, { ...row, [field]: '1' }]);
    await queueUnsent(entityType, entityId);
    await apply([table, { ...row, version: 3, [field]: '2' }]);
    // Versions 3 and 4 both wait, yet only one letter is expected below, and it must carry the
    // later value, '3'.
    await apply([table, { ...row, version: 4, [field]: '3' }]);
    // Eight passes are more than the six replays after which a failing letter is retired. The
    // count must still be 0, because waiting for an unsent change is no failed attempt; otherwise
    // a device that is offline for long would use up its letters.
    for (let pass = 0; pass < 8; pass++) await replayDeadLettersIfOnline();
    expect(await value()).toBe('1');
    expect(await column('SELECT replay_count FROM sync_dead_letters')).toEqual([0]);

    await markAllSent();
    expect((await replayDeadLettersIfOnline()).replayedTables).toContain(table);
    expect(await value()).toBe('3');
    expect(await letters()).toEqual([]);
  });

  // Only the name was typed, so only the name is protected: the price moves from 100 to 250 at
  // once while 'Best rice' stays. When the edit no longer waits, a replay brings in the cloud's
  // name as well, and no letter remains.
  test('in Review keeps what was typed, while all else of the record follows the cloud', async () => {
    await apply(['products', productRow('rice', { name: 'Rice', price_cents: 100 })]);
    const typed = { name: 'Best rice', base_version: 1, local_before: { name: 'Rice' } };
    await queueChange('products', 'rice', typed, { operation: 'update', sync_status: 'failed' });
    await updateRow('products', 'rice', { name: 'Best rice' }, db);
    // In SQL, joining text with a null gives null, so an absent deletion time is replaced by
    // 'sold'. One string then shows name, price and whether the product still stands.
    const rice = () => column("SELECT name || ' ' || price_cents || ' ' || coalesce(deleted_at, 'sold') FROM products");

    await apply(['products', productRow('rice', { version: 2, name: 'Plain rice', price_cents: 250 })]);
    await replayDeadLettersIfOnline();
    expect(await rice()).toEqual(['Best rice 250 sold']);

    await markAllSent();
    await replayDeadLettersIfOnline();
    expect(await rice()).toEqual(['Plain rice 250 sold']);
    expect(await letters()).toEqual([]);
  });

  // The failed edit of the town still refers to the customer, so the removal is parked instead of
  // being applied or dropped. After the edit is settled, the replay carries it out.
  test('in Review keeps its customer, whom a colleague has removed, until it is settled', async () => {
    const isRemoved = async () => (await getRow('customers', 'ama'))?.deleted_at !== null;
    await apply(['customers', customerRow()]);
    const edit = { town: 'Ho', base_version: 1 };
    await queueChange('customers', 'ama', edit, { operation: 'update', sync_status: 'failed' });
    await apply(['customers', customerRow({ version: 2 }), 'delete']);
    expect(await isRemoved()).toBe(false);
    await markAllSent();
    await replayDeadLettersIfOnline();
    expect(await isRemoved()).toBe(true);
  });

  // The queue holds a change for 'o1' but the table has no such row. A queued update has nothing
  // left to protect, so the cloud's row may come in; a queued delete explains why the row is gone,
  // and letting it in would bring the customer back. The payload has both name and total_cents to
  // serve either table.
  test.each([
    ['orders', 'update', true],
    ['customers', 'update', true],
    ['customers', 'delete', false],
  ] as const)(
    'of %s that is all the device has left of the record (%s) lets it in: %s',
    async (table, operation, isIn) => {
      await queueChange(table, 'o1', {}, { operation });
      await apply([table, { id: 'o1', store_id: STORE, name: 'Ama', total_cents: 500 }]);
      expect((await getRow(table, 'o1')) !== null).toBe(isIn);
    },
  );

  // The unsent record is the allocation, not the sale itself, so the check has to look from the
  // sale to its allocations. The cloud says unpaid only because it has not seen this payment.
  test('of a payment keeps its sale paid', async () => {
    await apply(['sales', saleRow('s', { buyer_payment_status: 'paid' })]);
    const share = { id: 'a', store_id: STORE, customer_id: 'ama', credit_transaction_id: 'p', amount_cents: 500 };
    await insertRow('payment_allocations', { ...share, sale_id: 's' });
    await queueUnsent('payment_allocations', 'a');
    await apply(['sales', saleRow('s', { version: 3, buyer_payment_status: 'unpaid' })]);
    expect((await getRow('sales', 's'))?.buyer_payment_status).toBe('paid');
  });

  // Version 2 is parked behind the unsent change, and meanwhile the local row moves on to version
  // 3. A replay must compare versions again: it drops 'Old' for good, leaving no letter behind,
  // instead of writing it over 'New'.
  test('is not undone by the older row that waited behind it', async () => {
    await apply(['customers', customerRow()]);
    await queueUnsent('customers', 'ama');
    await apply(['customers', customerRow({ version: 2, town: 'Old' })]);
    await updateRow('customers', 'ama', { version: 3, town: 'New' });
    await markAllSent();
    await replayDeadLettersIfOnline();
    expect((await getRow('customers', 'ama'))?.town).toBe('New');
    expect(await letters()).toEqual([]);
  });

  // The unsent switch-off is queued before any listing exists and still beats the cloud's true. A
  // removed product goes the other way: its removal is applied at once although an edit of it is
  // unsent, so that it cannot be sold on.
  test('decides whether a listing sells, but does not keep a withdrawn product on sale', async () => {
    await queueUnsent('store_products', `${STORE}:rice`, { is_active: false });
    await apply(
      ['products', productRow('rice')],
      ['store_products', { store_id: STORE, product_id: 'rice', is_active: true }],
    );
    expect(await column('SELECT is_active FROM store_products')).toEqual([0]);

    await queueUnsent('products', 'rice');
    await apply(['products', { id: 'rice' }, 'delete']);
    expect(await getRow('products', 'rice')).toMatchObject({ is_active: 0, deleted_at: expect.any(String) });
  });
});

// The queue entry is already sent, so it no longer blocks anything as unsent. What protects the
// price is its server time of 08:01: the incoming state dates from 08:00, a minute before the
// save, and the feed still has pages to come.
test('a price that was saved from here is not set back by an older state that a lagging feed brings', async () => {
  const [before, saved] = ['2026-03-02T08:00:00.000Z', '2026-03-02T08:01:00.000Z'];
  await apply(['products', productRow('rice', { price_cents: 120 })]);
  await queueChange('products', 'rice', {}, { sync_status: 'synced', server_timestamp: saved });
  const data = productRow('rice', { name: 'Best rice', updated_at: before });
  await withDbTransaction(async (db) =>
    applyChanges(
      [normalizeOplogChange({ table: 'products', data })],
      await openApplyContext(db, STORE, { hasMore: true }),
    ),
  );
  expect((await getRow('products', 'rice'))?.price_cents).toBe(120);
});

// The cloud books a stand-by debt, under an id made from the sale, when the real one has not
// arrived. Here both are for sale 's' and both are 700, so counting them side by side would give
// 1400. The balance has to stay 700 before and after the stand-by is removed, with nothing left
// parked.
test('what the cloud has booked for a debt that was late counts once it has sent all, and not beside that debt', async () => {
  const late = ledgerRow(missingDebtIdForSale('s'), 700, { transaction_id: 's', version: 1 });
  await applyPage(
    [
      ['customers', customerRow()],
      ['credit_transactions', late],
    ],
    { hasMore: true },
  );
  await applyPage([['credit_transactions', ledgerRow('d', 700, { transaction_id: 's' })]], { hasMore: true });
  expect(await balance()).toBe(700);
  await apply(removed(['credit_transactions', { ...late, version: 2 }]));
  await replayDeadLettersIfOnline();
  expect([await balance(), await letters()]).toEqual([700, []]);

  // Sale 't' never gets a debt of its own, so after the replay the booked 50 does count: 700 + 50
  // = 750.
  const missing = ledgerRow(missingDebtIdForSale('t'), 50, { transaction_id: 't' });
  await applyPage([['credit_transactions', missing]], { hasMore: true });
  await replayDeadLettersIfOnline();
  expect(await balance()).toBe(750);
});

describe('a parked change', () => {
  // The message names the missing parent's table and id. Once that customer arrives, a replay can
  // write the cover, and it counts as one replayed letter.
  test('waits for its customer', async () => {
    const cover = { id: 'c', store_id: STORE, customer_id: 'ama', rep_user_id: 'yaw', starts_at: '2026-01-01' };
    await apply(['customer_service_covers', cover]);
    expect(await letters()).toEqual(['DEFERRED_MISSING_PARENT:customers:ama']);
    await apply(['customers', customerRow()]);
    expect((await replayDeadLettersIfOnline()).replayed).toBe(1);
  });

  // The 150 letters stand before the product, so a replay that kept picking just the oldest ones
  // would never reach the rice. Letters of an unknown table also keep a count of 0: they are
  // neither used up nor reported, and so can still be applied when the table becomes known.
  test('of a table that only a later build knows holds up no other, and is reported to nobody', async () => {
    const report = vi.fn(async () => {});
    applyHooks.hang({ enqueueSyncDeadLetterSupportReports: report });
    await apply(...Array.from({ length: 150 }, (_, n): Change => ['loyalty_points', { id: `n${n}` }]));
    await queueUnsent('products', 'rice');
    await apply(['products', productRow('rice')]);
    await markAllSent();
    for (let pass = 0; pass < 8; pass++) await replayDeadLettersIfOnline();
    expect(await column('SELECT id FROM products')).toEqual(['rice']);
    expect(await column('SELECT DISTINCT replay_count FROM sync_dead_letters')).toEqual([0]);
    expect(report).not.toHaveBeenCalled();
  });

  // Eight passes run, but the count stops at 6, so a retired letter is not tried again. The report
  // must go out once in total, not again on the passes after retirement.
  test('that keeps failing is retired after six replays and reported once', async () => {
    const report = vi.fn(async () => {});
    applyHooks.hang({ enqueueSyncDeadLetterSupportReports: report });
    await apply(['products', { id: 'nameless' }]);
    for (let pass = 0; pass < 8; pass++) await replayDeadLettersIfOnline();
    expect(await column('SELECT replay_count FROM sync_dead_letters')).toEqual([6]);
    expect(report).toHaveBeenCalledExactlyOnceWith([expect.objectContaining({ table_name: 'products' })]);
  });
});

test('a customer keeps the newer details when an older state comes after them', async () => {
  await insertRow('customers', { id: 'ama', store_id: STORE, name: 'Ama', town: 'Tafo', version: 9 });
  await apply(['customers', { id: 'ama', store_id: STORE, name: 'Ama', town: 'Osu', version: 8 }]);
  expect(await getRow('customers', 'ama')).toMatchObject({ town: 'Tafo', version: 9 });
});

// Amounts are signed: a debt adds and a cheque takes off. The customer's row brings the cloud's
// own total of 700, which already contains the debt, so adding the ledger row on top of it would
// double the figure.
describe("a customer's balance", () => {
  const debt: Change = ['credit_transactions', ledgerRow('d', 700)];
  const owing: Change = ['customers', customerRow({ credit_balance_cents: 700 })];
  const cheque = (status: string): Change => [
    'credit_transactions',
    ledgerRow('q', -200, { type: 'cheque', cheque_details: { status } }),
  ];

  // The middle column is a list of pages, each a list of changes. The cleared cheque gives 700 -
  // 200 = 500, and a second removal must not push the balance to -700. The last two cases end at 0
  // although the customer's row says 700, so the balance must follow the ledger rows of this
  // customer at this store, not the total that was sent.
  test.each<[string, Change[][], number]>([
    ['ledger row and customer in one page', [[debt, owing]], 700],
    ['the ledger row first', [[debt], [owing]], 700],
    ['the customer first', [[owing], [debt], [owing]], 700],
    ['the same row twice', [[owing, debt], [debt]], 700],
    ['a cheque that has not cleared', [[owing, debt, cheque('pending')]], 700],
    ['a cheque that clears', [[owing, debt, cheque('pending')], [cheque('cleared')]], 500],
    ['a deleted row, twice', [[owing, debt], [removed(debt)], [removed(debt)]], 0],
    [
      'a row that a merge moves away',
      [[owing, debt], [['credit_transactions', ledgerRow('d', 700, { customer_id: 'b' })]]],
      0,
    ],
    ["another outlet's row", [[owing], [['credit_transactions', ledgerRow('d', 700, { store_id: 'other' })]]], 0],
  ])('counts each ledger row once: %s', async (_, pages, expected) => {
    for (const page of pages) await apply(...page);
    expect(await balance()).toBe(expected);
  });
});

describe('stock', () => {
  // The cloud's figure for the store as a whole, used where the authority is 'legacy'. The floor
  // helper below gives the figure at one location, used under 'balances_v1'.
  const stock = (quantity: number, more = {}): Change => [
    'inventory',
    { store_id: STORE, product_id: 'rice', quantity, ...more },
  ];
  const floor = (quantity_base: number, more = {}): Change => [
    'inventory_balances',
    { store_id: STORE, product_id: 'rice', location_id: 'floor', quantity_base, ...more },
  ];
  // UNION ALL keeps equal values, so the list has one entry for each row in the three tables.
  // Without balances it is the inventory row and the product; without an inventory row it is the
  // product and the floor. A case that expects [17, 17] thus also proves that no further row was
  // made.
  const figures = () =>
    column(
      'SELECT quantity FROM inventory UNION ALL SELECT stock_quantity FROM products UNION ALL SELECT quantity_base FROM inventory_balances',
    );

  beforeEach(async () => {
    await apply(
      ['products', productRow('rice')],
      ['inventory_locations', { id: 'floor', store_id: STORE, code: 'floor' }],
    );
  });

  // The cloud's 20 less the unsent 3 gives 17. The 50 that left the warehouse must not touch the
  // floor's figure, and version 4 is ignored after version 5.
  test("is the cloud's figure plus what is unsent on the floor, and ignores an older one", async () => {
    await queueMovement('rice', -3);
    await queueMovement('rice', -50, { location_id: 'warehouse' });
    await apply(stock(20, { version: 5 }));
    await apply(stock(99, { version: 4 }));
    expect(await figures()).toEqual([17, 17]);
  });

  // The device sells 2 and 1, going from 20 to 17, while others sell 4, which makes the cloud's
  // figure 16. That figure lacks the three unsent pieces, so the result is 16 - 3 = 13. Its old
  // updated_at does not matter, since the version decides, and version 5 coming again changes
  // nothing.
  test("takes in what others sold while this device's own sales wait", async () => {
    await apply(stock(20, { version: 5 }));
    for (const delta of [-2, -1]) await recordInventoryAdjustment({ storeId: STORE, productId: 'rice', delta });
    await apply(stock(16, { version: 6, updated_at: '2020-01-01T00:00:00Z' }));
    expect(await figures()).toEqual([13, 13]);
    await apply(stock(99, { version: 5 }));
    expect(await figures()).toEqual([13, 13]);
  });

  // A movement dated 2999 would make any later figure look old if times were compared. Version 3
  // follows version 2, so 8 is taken.
  test('takes a newer version though a till with a fast clock made the last movement', async () => {
    const sold = { id: 'm', store_id: STORE, product_id: 'rice', adjustment_type: 'sale', quantity_after: 9 };
    await apply(stock(9, { version: 2 }), ['inventory_adjustments', { ...sold, created_at: '2999-01-01' }]);
    await apply(stock(8, { version: 3 }));
    expect(await figures()).toEqual([8, 8]);
  });

  // The floor's 20 less the unsent 3 gives 17, and the inventory row and the product must both
  // repeat it. The 99 that comes for the inventory row in the same page is not used.
  test('follows the floor balance where balances are the truth', async () => {
    await apply(stock(1));
    await writeStockAuthority(db, STORE, 'balances_v1');
    await queueMovement('rice', -3, { location_id: 'floor' });
    await apply(floor(20), stock(99));
    expect(await figures()).toEqual([17, 17, 17]);
  });

  // Balances are compared by the time of the cloud's last figure, not by the time the device
  // wrote. The local sale is stamped a day ahead, yet 10:00:01 still beats the cloud's earlier
  // 10:00:00 and brings 18, while 09:59:59 is too old and leaves 19.
  test("at a location keeps the cloud's newest figure, also after a sale here on a clock that is ahead", async () => {
    await writeStockAuthority(db, STORE, 'balances_v1');
    await apply(floor(20, { updated_at: '2026-01-01T10:00:00Z' }));
    const sold = { storeId: STORE, productId: 'rice', locationId: 'floor', quantity: 19, timestamp: '2026-01-02' };
    await writeBalances(db, [sold], 'device');
    await apply(floor(30, { updated_at: '2026-01-01T09:59:59Z' }));
    expect((await figures()).at(-1)).toBe(19);
    await apply(floor(18, { updated_at: '2026-01-01T10:00:01Z' }));
    expect(await figures()).toEqual([18, 18]);
  });

  // The cloud's 8 already contains the sale, but the device cannot know that while the movement is
  // unsent and would take off 1 more. Once it counts as sent, the replay has to return to 8 and
  // not stay at 7.
  test('comes right when the figure already held a movement whose answer was lost', async () => {
    await writeStockAuthority(db, STORE, 'balances_v1');
    await queueMovement('rice', -1, { location_id: 'floor' });
    await apply(floor(8));
    await markAllSent();
    await replayDeadLettersIfOnline();
    expect(await figures()).toEqual([8, 8]);
  });

  // Both authorities must give the same results, so the cases run twice with the helper that fits.
  // The movement 'm' has the same id as the sale recorded here: it is the device's own sale coming
  // back from the cloud.
  describe.each(['legacy', 'balances_v1'] as const)('at an outlet on %s', (authority) => {
    const figure = authority === 'legacy' ? stock : floor;
    const made = { id: 'm', store_id: STORE, product_id: 'rice', adjustment_type: 'sale', quantity_after: 9 };
    const arrival: Change = ['inventory_adjustments', made];

    // Sold from 10 to 9, and the cloud's 9 already holds that sale; taking it off again would give
    // 8. When the figure comes a page earlier, only the arrival of 'm' reveals this, so the figure
    // has to be put right afterwards.
    test.each<[string, Change[][]]>([
      ['in one page', [[figure(9, { version: 2 }), arrival]]],
      ['the figure a page before the movement', [[figure(9, { version: 2 })], [arrival]]],
    ])('counts a movement once that the cloud sends down before it is known as sent: %s', async (_, pages) => {
      await writeStockAuthority(db, STORE, authority);
      await apply(figure(10, { version: 1 }));
      await recordInventoryAdjustment({ adjustmentId: 'm', storeId: STORE, productId: 'rice', delta: -1 });
      for (const page of pages) await apply(...page);
      await replayDeadLettersIfOnline();
      // The number of rows differs between the two authorities, so the figures are compared as a
      // set: a single value means that all tables agree.
      expect(new Set(await figures())).toEqual(new Set([9]));

      // The movement has come down from the cloud, so it must not be taken off later figures
      // either: the result is 6, not 5.
      await apply(figure(6, { version: 3 }));
      expect(new Set(await figures())).toEqual(new Set([6]));
    });

    test.each([
      ['another till has made it too', null],
      ['its answer was lost', 'Failed to fetch'],
    ])('counts it once also when more is sold before the movement comes, where %s', async (_, last_error) => {
      await writeStockAuthority(db, STORE, authority);
      await apply(figure(10, { version: 1 }));
      await recordInventoryAdjustment({ adjustmentId: 'm', storeId: STORE, productId: 'rice', delta: -1 });
      // The update has no condition, so it must run before the second sale is recorded; that way
      // it marks 'm' alone. The cloud's 9 holds 'm' but not the later 2, which makes 9 - 2 = 7,
      // whatever error the queue entry shows.
      await db.run('UPDATE sync_queue SET last_error = ?', [last_error]);
      await apply(figure(9, { version: 2 }));
      await recordInventoryAdjustment({ storeId: STORE, productId: 'rice', delta: -2 });
      await apply(arrival);
      await replayDeadLettersIfOnline();
      expect(new Set(await figures())).toEqual(new Set([7]));
    });

    test('is what a colleague counted after a sale that still waits, also where the count comes a page later', async () => {
      await writeStockAuthority(db, STORE, authority);
      await apply(figure(10, { version: 1 }));
      await recordInventoryAdjustment({ storeId: STORE, productId: 'rice', delta: -2 });
      await apply(figure(500, { version: 2 }));
      // The time is taken after the sale was recorded, so the count already saw the 2 pieces gone.
      // Its 500 is therefore final, and taking the waiting sale off again would give 498.
      const counted = { ...made, id: 'c', reference_type: 'count', quantity_after: 500, created_at: nowIso() };
      await apply(['inventory_adjustments', counted]);
      await replayDeadLettersIfOnline();
      expect(new Set(await figures())).toEqual(new Set([500]));
    });
  });

  // The letter is parked by hand for the van, and the unsent movement concerns the same rice on
  // the floor. If unsent changes were matched by product alone, steady sales at the counter would
  // keep the van's 400 waiting; location has to count too.
  test('of a van that was loaded comes in, however busily its product is sold at the counter', async () => {
    await writeStockAuthority(db, STORE, 'balances_v1');
    await apply(floor(20), ['inventory_locations', { id: 'van', store_id: STORE, location_type: 'agent_bag' }]);
    const loaded = { store_id: STORE, product_id: 'rice', location_id: 'van', quantity_base: 400 };
    const change = { table: 'inventory_balances', operation: 'update', entity_id: `rice:${STORE}:van`, data: loaded };
    await recordDeferredChanges(db, [{ change: normalizeOplogChange(change), reason: SAVED_SINCE }]);
    await queueMovement('rice', -1, { location_id: 'floor' });
    await replayDeadLettersIfOnline();
    expect(await column("SELECT quantity_base FROM inventory_balances WHERE location_id = 'van'")).toEqual([400]);
    await markAllSent();
    await replayDeadLettersIfOnline();
    expect(await letters()).toEqual([]);
  });

  // Both outlets have a row for the same product, so a delete matched by product alone would take
  // both. The removed row is marked by its deletion time and not erased.
  test('is deleted at the outlet that the change names only', async () => {
    await apply(stock(5), stock(6, { store_id: 'other' }));
    await apply(removed(stock(5)));
    expect(await column('SELECT store_id FROM inventory WHERE deleted_at IS NULL')).toEqual(['other']);
  });
});

describe('a sale', () => {
  // The first object is what comes in over the stored sale, the second what must be found
  // afterwards. An older version changes nothing except that it fills in the missing visit. In the
  // last case an empty cashier_id keeps 'yaw', an empty currency becomes 'GHS' and a null
  // tax_breakdown becomes '{}', while the partner, which is not sent, stays.
  test.each<[string, object, object]>([
    [
      'an older version is skipped, but names the visit',
      { version: 1, notes: 'x', visit_id: 'v' },
      { notes: null, visit_id: 'v' },
    ],
    ['an equal version is skipped', { version: 2, notes: 'x' }, { notes: null }],
    [
      'its stage outlives "not_required"',
      { version: 3, fulfillment_status: 'not_required' },
      { fulfillment_status: 'packed' },
    ],
    [
      'a collection has no stage',
      { version: 3, source: { type: 'ACCOUNT_COLLECT' } },
      { fulfillment_status: 'not_required' },
    ],
    [
      'what is left out is kept or defaulted',
      { version: 3, cashier_id: '', currency: '', tax_breakdown: null },
      {
        cashier_id: 'yaw',
        delivery_settlement: 'store_collect',
        partner_id: 'p',
        currency: 'GHS',
        tax_breakdown: '{}',
      },
    ],
  ])('%s', async (_, incoming, expected) => {
    const stored = {
      fulfillment_status: 'packed',
      cashier_id: 'yaw',
      delivery_settlement: 'store_collect',
      partner_id: 'p',
    };
    await apply(['sales', saleRow('s', stored)]);
    await apply(['sales', saleRow('s', incoming)]);
    expect(await getRow('sales', 's')).toMatchObject(expected);
  });

  test('that was voided is not paid again by an older state of its transaction', async () => {
    await apply(['transactions', saleRow('s', { version: 3, payment_status: 'cancelled' })]);
    await apply(['transactions', saleRow('s', { version: 2, payment_status: 'completed' })]);
    expect((await getRow('transactions', 's'))?.payment_status).toBe('cancelled');
  });

  // A transaction can pass its stage on to its sale, and here it carries 'packed' although it is
  // cancelled. Until the sale's own row comes in a later page, that stage must not reopen what was
  // voided.
  test('that was voided is no open order again when a page ends between its transaction and itself', async () => {
    await apply(['sales', saleRow('s', { lifecycle_status: 'voided', fulfillment_status: 'placed' })]);
    const packed = { version: 3, payment_status: 'cancelled', metadata: { fulfillmentStatus: 'packed' } };
    await apply(['transactions', saleRow('s', packed)]);
    expect((await getRow('sales', 's'))?.lifecycle_status).toBe('voided');
  });

  // An empty list of items is taken as not sent, so the stored line of 0.5 remains. The stage
  // travels inside the transaction's metadata and moves the sale to 'delivered', which also
  // completes its lifecycle.
  test('keeps its lines when none come, and takes its stage from the transaction', async () => {
    await apply(['transactions', saleRow('s')], ['sales', saleRow('s')]);
    await apply(['transactions', saleRow('s', { items: [], metadata: { fulfillmentStatus: 'delivered' } })]);
    expect(await column('SELECT quantity FROM transaction_items')).toEqual([0.5]);
    expect(await getRow('sales', 's')).toMatchObject({
      fulfillment_status: 'delivered',
      lifecycle_status: 'completed',
    });
  });

  // The mark notes that the device itself set the sale to paid. The cloud's row settles the
  // matter: 'unpaid' puts the transaction back to pending, and ' PAID ' counts as paid despite
  // capitals and spaces. The mark is used up either way, so it cannot affect later rows.
  test.each([
    ['unpaid', 'pending'],
    [' PAID ', 'completed'],
  ])('that was marked paid here and is "%s" in the cloud ends %s', async (buyer_payment_status, expected) => {
    await apply(['transactions', saleRow('s', { payment_status: 'completed' })]);
    await insertRow('sale_allocation_paid_marks', { sale_id: 's', store_id: STORE, marked_at: '2026-01-01' });
    await apply(['sales', saleRow('s', { buyer_payment_status })]);
    expect((await getRow('transactions', 's'))?.payment_status).toBe(expected);
    expect(await column('SELECT sale_id FROM sale_allocation_paid_marks')).toEqual([]);
  });

  // Here the cloud's own transaction says completed before its sale catches up. The unpaid sale in
  // the same page is just behind, so the prior 'pending' kept in the mark must not win once
  // version 3 confirms the payment.
  test("that was marked paid here stays paid when a page ends between the cloud's payment and its sale", async () => {
    const mark = { sale_id: 's', store_id: STORE, marked_at: '2026-01-01', prior_payment_status: 'pending' };
    await insertRow('sale_allocation_paid_marks', mark);
    await apply(
      ['transactions', saleRow('s', { payment_status: 'completed' })],
      ['sales', saleRow('s', { buyer_payment_status: 'unpaid' })],
    );
    await apply(['sales', saleRow('s', { buyer_payment_status: 'paid', version: 3 })]);
    expect((await getRow('transactions', 's'))?.payment_status).toBe('completed');
  });
});
