// The real engine and the real writers against the local cloud, while it misbehaves.
import { beforeEach, expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { sleep } from '#lib/async.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { login } from '#services/auth/sign-in/login.ts';
import { updateProduct } from '#services/catalog/products/update-product.ts';
import { createCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { voidTransaction } from '#services/sales/transactions/void-sale.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { openSecondBusiness, SPICES } from '#tests/second-business.ts';
import { resetSession } from '#tests/session.ts';
import { create } from '../../../../cloud/core/rows.ts';
import type { NewRule } from '../../../../cloud/testing/rules.ts';
import { wireSyncEngine } from '../../../start/sync.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { runIntegrityAfterSyncCycle } from '../healers/integrity.ts';
import { fetchServerCounts } from '../healers/server-counts.ts';
import { detectServerBalancesDrift } from '../healers/stock-refresh.ts';

const db = useTestDatabase();
const cloud = useTestCloud();
const storeId = DEMO_OUTLETS.adum.id;
const rice = demoProductId('NP-101');
const PUSH = { path: '/sync/push' };
let device: TestDevice;

// Each test starts signed in, with the outlet downloaded and one successful cycle behind it, so a
// failure later on comes from the test's own steps and not from the setup.
beforeEach(async () => {
  device = resetDevice(cloud.apiUrl);
  resetSession();
  wireSyncEngine();
  await login(DEMO_PEOPLE.abena.phone, DEMO_PEOPLE.abena.passcode, storeId);
  await downloadAndBootstrapStore(storeId);
  expect(await triggerForegroundSync()).toMatchObject({ status: 'success' });
});

/**
 * Sells one unit for 3200 cents in cash and returns the sale's id. With a db the sale joins the
 * caller's transaction. The name and price stay those of rice even when another product id is
 * given.
 */
async function sellRice(db?: LocalDb, productId = rice): Promise<string> {
  const transactionId = newSyncUuid();
  const money = { subtotalCents: 3200, taxCents: 0, totalCents: 3200 };
  const items = [{ productId, productName: 'Rice', quantity: 1, unitPriceCents: 3200, subtotalCents: 3200 }];
  const times = { createdAt: nowIso(), updatedAt: nowIso() };
  await recordLocalSale(
    { transactionId, storeId, ...money, paymentMethod: 'cash', paymentStatus: 'completed', items, ...times },
    db,
  );
  return transactionId;
}

/**
 * Returns the pair [here, there]: the base quantity on the device's floor location and the
 * quantity in the cloud's inventory row. Equal numbers mean that both sides agree.
 */
async function riceOnBothSides() {
  const sql = `SELECT quantity_base FROM inventory_balances JOIN inventory_locations l ON l.id = location_id
    WHERE product_id = ? AND l.store_id = ? AND l.code = 'floor'`;
  const here = await db.first<{ quantity_base: number }>(sql, [rice, storeId]);
  const [there] = await cloud.rows('inventory', { product_id: rice, store_id: storeId });
  return [here!.quantity_base, there.quantity];
}

/**
 * What was held up or refused in one cycle gets further cycles to go through. An item still open
 * after three of them fails the test.
 */
async function syncUntilQuiet(): Promise<void> {
  for (let cycle = 0; cycle < 3; cycle += 1) await triggerForegroundSync();
  expect(await listOpenQueueItems()).toEqual([]);
}

test.each<[string, NewRule]>([
  ['an answer is lost after the save', { when: PUSH, do: { drop: 'after' } }],
  ['a request is lost', { when: PUSH, do: { drop: 'before' } }],
  ['requests must be small', { when: PUSH, times: 0, do: { max_bytes: 3000 } }],
  ['the cloud fails for a while', { when: PUSH, times: 9, do: { status: 500, body: { error: 'Oops' } } }],
  [
    'a sale is refused ahead of its void',
    { when: { ...PUSH, entity_type: 'transactions' }, do: { result: { success: false, error: 'Busy' } } },
  ],
  [
    'a movement is refused',
    { when: { ...PUSH, entity_type: 'inventory' }, do: { result: { success: false, error: 'Busy' } } },
  ],
  [
    'stock is in conflict',
    { when: { ...PUSH, entity_type: 'inventory' }, do: { conflict: { server: { quantity_after: 7 } } } },
  ],
])('when %s, every sale arrives once and stock agrees', async (_, rule) => {
  // The stock before the sales is the base for the sum at the end.
  const [before] = await riceOnBothSides();
  const salesBefore = (await cloud.rows('transactions')).length;
  // One sale will be voided and one kept, so the test covers a sale with a follow-up change as
  // well as a plain one.
  const [voided, kept] = [await sellRice(), await sellRice()];
  await voidTransaction(voided);
  await cloud.addRule(rule);
  // This cycle runs into the fault. Its outcome is not checked, since it differs from case to
  // case; only the state after recovery counts.
  await triggerForegroundSync();

  // A second till sells five of the same product while this one still recovers. Its change must
  // add to ours and not be overwritten by a stock figure that this device sends or holds.
  const otherTill = await cloud.signIn('abena');
  const payload = {
    type: 'inventory_adjustment',
    adjustment_id: newSyncUuid(),
    adjustment_type: 'sale',
    store_id: storeId,
    product_id: rice,
    quantity_change: -5,
  };
  await cloud.clearRules();
  await otherTill.push({ entity_type: 'inventory', entity_id: `${storeId}:${rice}`, operation: 'upsert', payload });
  await syncUntilQuiet();

  // Exactly two more: the void changes its sale's row instead of adding one, and a push that was
  // sent again after a lost answer must not book a sale twice.
  expect(await cloud.rows('transactions')).toHaveLength(salesBefore + 2);
  for (const [id, payment_status] of [
    [voided, 'cancelled'],
    [kept, 'completed'],
  ] as const) {
    // Checks the cloud's row first and the device's second. The device must also have marked its
    // own as synced.
    expect([await cloud.row('transactions', id), await getRow('transactions', id)]).toMatchObject([
      { payment_status },
      { payment_status, synced: 1 },
    ]);
  }
  // Two sales take 2, the void gives 1 back and the other till takes 5, so 50 in stock would
  // become 44 on both sides.
  expect(await riceOnBothSides()).toEqual([before - 6, before - 6]);
});

test('a busy day offline comes down again in parts, and none of them puts anything back', async () => {
  // The smallest page makes the cloud hand back the changes in many parts.
  await cloud.configure({ page_size: 1 });
  const sold = [];
  // Twenty sales less eight voids leave twelve units sold, and of the two price changes the last,
  // 3900, must stay.
  for (let count = 0; count < 20; count += 1) sold.push(await sellRice());
  for (const id of sold.slice(0, 8)) await voidTransaction(id);
  for (const priceCents of [3500, 3900]) await updateProduct({ id: rice, priceCents });

  // Reads the device's state only: cancelled transactions, voided sales, the price and the stock
  // on the floor.
  const read = async () => ({
    voided: (await db.all(`SELECT 1 FROM transactions WHERE payment_status = 'cancelled'`)).length,
    closed: (await db.all(`SELECT 1 FROM sales WHERE lifecycle_status = 'voided'`)).length,
    price: (await getRow('products', rice))?.price_cents,
    stock: (await riceOnBothSides())[0],
  });
  const after = await read();
  const parts = [];
  do {
    parts.push(await triggerForegroundSync());
    // Compared after each part and not just at the end, because an older row could undo a local
    // change for a moment and a later part could hide it.
    expect(await read()).toEqual(after);
  } while (parts.at(-1)?.pullHasMore);
  // Guards the test itself: if everything came in one or two parts, the loop would prove little.
  expect(parts.length).toBeGreaterThan(2);
  expect(await db.all('SELECT * FROM sync_dead_letters')).toEqual([]);
  expect(await riceOnBothSides()).toEqual([after.stock, after.stock]);
});

test('a customer whom two tills met at once becomes one, who owes what both lent', async () => {
  const person = { store_id: storeId, name: 'Efua', phone: '+233209990001' };
  // The same name and phone are entered on both tills, but each till gives the customer its own
  // id.
  const ours = await createCustomer(person);
  await recordCreditTransaction(ours.id, storeId, 300, 'debit');
  const theirs = newSyncUuid();
  const debt = { id: newSyncUuid(), store_id: storeId, customer_id: theirs, amount_cents: 50, type: 'debit' };
  const otherTill = await cloud.signIn('abena');
  // The other till's customer reaches the cloud first, so that id is the one that survives the
  // merge.
  await otherTill.push(
    { entity_type: 'customers', payload: { id: theirs, ...person } },
    { entity_type: 'credit_transactions', payload: debt },
  );

  await syncUntilQuiet();
  // Our id is gone from the device, and its debt of 300 has moved to the surviving customer: 300 +
  // 50 = 350.
  expect(await getRow('customers', ours.id)).toBeNull();
  expect([await cloud.row('customers', theirs), await getRow('customers', theirs)]).toMatchObject([
    { credit_balance_cents: 350 },
    { credit_balance_cents: 350 },
  ]);
});

test('two people change one customer: the later edit holds on both sides', async () => {
  const { id } = await createCustomer({ store_id: storeId, name: 'Efua', town: 'Ho' });
  await syncUntilQuiet();
  const otherTill = await cloud.signIn('abena');
  // Sends the cloud's whole row back with just the town changed, so the two edits compete over
  // that one field.
  await otherTill.push({
    entity_type: 'customers',
    operation: 'update',
    payload: { ...(await cloud.row('customers', id)), town: 'Wa' },
  });
  // Edited after the other till's push but before this device has pulled it, so "Wa" and "Tema"
  // meet in the next cycle.
  await updateCustomer(id, { town: 'Tema' });

  await syncUntilQuiet();
  expect([await cloud.row('customers', id), await getRow('customers', id)]).toMatchObject([
    { town: 'Tema' },
    { town: 'Tema' },
  ]);
});

test('a day of a thousand sales goes up in one cycle, a hundred rows a request', async () => {
  const [before] = await riceOnBothSides();
  // All sales share one transaction, which sellRice joins through the db it is given.
  await withDbTransaction(async (db) => {
    for (let sale = 0; sale < 1000; sale += 1) await sellRice(db);
  });
  // The selling has held up the cloud's timers too: let it close its idle connections before one is used again.
  await sleep(200);
  // Forgets the requests of the setup, so that the count below covers this cycle alone.
  device.requests.length = 0;
  // Each sale queues two rows, so 1000 sales make 2000, and at a hundred rows a request that is 20
  // pushes.
  expect(await triggerForegroundSync()).toMatchObject({ status: 'success', succeeded: 2000, queueDepthAfter: 0 });
  expect(device.requests.filter(({ path }) => path === PUSH.path)).toHaveLength(20);
  expect(await riceOnBothSides()).toEqual([before - 1000, before - 1000]);
});

test("another business's goods, sold from a cart that was left on the till, are booked as sold and can come back", async () => {
  openSecondBusiness(cloud);
  const { bantama } = SPICES.outlets;
  // Created directly in the cloud and for another business's outlet, so this till's own download
  // did not bring it.
  create(cloud.cloud, 'products', { id: 'pepper', name: 'Pepper', store_id: bantama.id, merchant_id: SPICES.id });
  const saleId = await sellRice(undefined, 'pepper');
  // Gives back half of the one unit sold: 0.5 of 3200 cents is a refund of 1600. Called twice, it
  // returns the whole sale.
  const giveBack = async () => {
    const [line] = await db.all<{ id: string }>('SELECT id FROM sale_items WHERE sale_id = ?', [saleId]);
    const items = [{ itemId: line!.id, returnQuantity: 0.5 }];
    await returnItems({ storeId, saleId, cashierId: null, items, reason: 'Damaged' });
  };
  // The first return goes up together with its sale, the second only once the sale is already in
  // the cloud. Both orders have to work.
  await giveBack();
  await syncUntilQuiet();
  await giveBack();
  await syncUntilQuiet();

  const state = { lifecycle_status: 'returned', buyer_payment_status: 'refunded' };
  expect([await cloud.row('sales', saleId), await getRow('sales', saleId)]).toMatchObject([state, state]);
  const returns = await cloud.rows('transactions', { payment_ref: saleId });
  // Two separate refunds are expected, neither merged into one of 3200 nor booked twice.
  expect(returns.map(({ total_cents, payment_status }) => [total_cents, payment_status])).toEqual([
    [-1600, 'completed'],
    [-1600, 'completed'],
  ]);
  // The cloud has no such goods at this outlet, and the till takes that over once.
  await runIntegrityAfterSyncCycle({ pullSuccess: true, storeId });
  // After the integrity run, a new comparison of the device with the cloud's counts must find
  // nothing left to correct.
  expect(await detectServerBalancesDrift(db, storeId, await fetchServerCounts(storeId))).toMatchObject({
    serverCountMismatch: false,
    serverQuantityMismatch: false,
  });
});
