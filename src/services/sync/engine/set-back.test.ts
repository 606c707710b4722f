// The cloud breaks down, and comes back as it was hours before. What tills have sent it since is nowhere else.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, nowIso, nowMs, toIso } from '#lib/time.ts';
import { FEED_ONLY_TABLES } from '#lib/trade/feed-only.ts';
import { pick } from '#lib/values.ts';
import { updateProduct } from '#services/catalog/products/update-product.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { createCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { getTransaction } from '#services/sales/transactions/stored-sale.ts';
import { voidTransaction } from '#services/sales/transactions/void-sale.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoMemberId, demoProductId, type TestTill } from '#tests/cloud.ts';
import { queueChange } from '#tests/outbox.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { save } from '../../../../cloud/core/rows.ts';
import { backUp } from '../../../../cloud/testing/backup.ts';
import { ledgerRow, movement, operation, sale } from '../../../../cloud/testing/operations.ts';
import { ALLOCATION_TABLES } from '../apply/tables/ledger.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { onSaleUpdate, onTransactionCreated } from '../events/sale-events.ts';

const { db, cloud, storeId, sync, newDevice, layAside } = useSyncedDevice();
const rice = demoProductId('NP-101');
/**
 * Taken once, when the tests are loaded. waysPaid compares it as text with created_at, which works
 * because ISO times of one form sort in order of time.
 */
const startedAt = nowIso();

/**
 * Records a cash sale of one bag at 3200 without tax, so subtotal and total agree. It is only on
 * the till when this returns; a sync has to carry it up.
 */
async function sell(): Promise<string> {
  const transactionId = newSyncUuid();
  const money = { subtotalCents: 3200, taxCents: 0, totalCents: 3200 };
  const items = [{ productId: rice, productName: 'Rice', quantity: 1, unitPriceCents: 3200, subtotalCents: 3200 }];
  const times = { createdAt: nowIso(), updatedAt: nowIso() };
  await recordLocalSale({
    transactionId,
    storeId,
    ...money,
    paymentMethod: 'cash',
    paymentStatus: 'completed',
    items,
    ...times,
  });
  return transactionId;
}

/** What a shop goes by. Versions and times of the cloud's own differ. */
const FIGURES: Record<string, string[]> = {
  transactions: ['created_at', 'cashier_id', 'total_cents', 'payment_status'],
  sales: ['placed_at', 'total_cents', 'amount_paid_cents', 'lifecycle_status'],
  credit_transactions: ['created_at', 'customer_id', 'type', 'amount_cents', 'created_by'],
  inventory: ['product_id', 'quantity'],
  inventory_adjustments: ['product_id', 'quantity_change', 'created_by'],
  customers: ['name', 'phone', 'credit_balance_cents', 'total_visits', 'created_by'],
  products: ['name', 'price_cents'],
};

/** And has come further since than the till had read. */
function forgetFeed(): void {
  for (let entries = 0; entries < 300; entries++) cloud.cloud.log.expireAllCursors(cloud.cloud.now());
}

/**
 * Reads the cloud's books, not the till's, as one sorted list of texts for each table. The order
 * of the rows thus does not matter, while a row that is missing, doubled or has another amount
 * makes two readings differ. The id is always compared along with the figures.
 */
async function readBooks() {
  const books = Object.entries(FIGURES).map(async ([table, columns]) => {
    const rows = await cloud.rows(table, { store_id: storeId });
    return [table, rows.map((row) => JSON.stringify(pick(row, ['id', ...columns]))).sort()];
  });
  return Object.fromEntries(await Promise.all(books));
}

/**
 * Kept apart from FIGURES, as only the test of wallets and cards asks how sales were paid. The
 * list is not sorted, so two readings are equal only if the rows come in the same order.
 */
const waysPaid = async (): Promise<string[]> =>
  (await cloud.rows('transactions', { store_id: storeId }))
    .filter(({ created_at }) => created_at > startedAt)
    .map(({ payment_method }) => payment_method);

/** Sells, changes and undoes what a till can, and answers the cloud as it was before, and a sale that it had not yet. */
async function tradeSinceBackup() {
  // This first sale is in the backup, so it must neither be lost nor be counted again. What
  // follows line by line is missing from the backup and has to come from the till.
  await sell();
  await sync();
  // Calling setBack later puts the cloud back to this moment. The till is not touched by it and
  // still believes that its work was taken.
  const setBack = backUp(cloud.cloud);
  const voided = await sell();
  const customer = await createCustomer({ name: 'Efua Sarpong', phone: '0244000111', store_id: storeId });
  await recordCreditTransaction(customer.id, storeId, 500, 'credit');
  await updateProduct({ id: rice, priceCents: 3300 });
  await sync();
  // The void is made after the sync, so it is a change to a sale that the cloud already has. It
  // goes up with the sync below at the latest.
  await voidTransaction(voided);
  // A download clears the outbox of what is done.
  await downloadAndBootstrapStore(storeId, { force: true });
  // Sold after the download, so this sale is still among the done work in the outbox, unlike the
  // changes before it. The tests thus cover both what the outbox remembers and what it has let go.
  const sold = await sell();
  await sync();
  return { setBack, sold };
}

// Each row is another way in which the till may come to notice the loss: an ordinary sync, a
// forced download followed by a sync, or a sync whose place in the feed has expired. The books
// must come out the same by all three.
test.each([
  ['asks for news', sync],
  ['downloads the outlet', () => downloadAndBootstrapStore(storeId, { force: true }).then(sync)],
  [
    'comes when the feed is forgotten',
    async () => {
      forgetFeed();
      await sync();
    },
  ],
])('a till that %s first sends again what the cloud has lost, and nothing counts twice', async (_, happen) => {
  const { setBack, sold } = await tradeSinceBackup();
  // The books are read while the cloud still has everything. Read after setBack, they would make a
  // till that sends nothing pass.
  const before = await readBooks();
  setBack();
  // Shows that the loss is real. Without it the test could pass although nothing had been taken
  // away.
  expect(await cloud.row('transactions', sold)).toBeUndefined();
  await happen();
  expect(await readBooks()).toEqual(before);
});

// Here the cloud changes under a download that is already running, so the till may have pages from
// before and after the set-back. The second case also loses one answer of the status request.
test.each([
  ['', 0],
  [' over a weak line', 1],
])('a cloud that is set back while a till downloads its outlet%s gets again what it has lost', async (_, lost) => {
  const { setBack, sold } = await tradeSinceBackup();
  const before = await readBooks();
  await downloadAndBootstrapStore(storeId, {
    force: true,
    onProgress({ stage }) {
      // Waits for the stage in which data is fetched. The second condition keeps the set-back to
      // one time: once the sale is gone from the cloud, further calls about progress return here.
      if (stage !== 'fetching' || cloud.cloud.db.get('transactions', sold) === undefined) return;
      setBack();
      forgetFeed();
      // The rule drops the answer and not the request, so the cloud has dealt with what the till
      // takes for a failure. It applies once, and a further request gets through.
      if (lost)
        void cloud.addRule({ when: { path: '/stores/*/bootstrap/status' }, times: lost, do: { drop: 'after' } });
    },
  });
  await sync();
  expect(await readBooks()).toEqual(before);
});

// The visit is in the backup and the cloud keeps it throughout. It is the till that must not miss
// it because its place in the feed dates from before the set-back.
test('a new till gets what follows its download, though the cloud was set back in between', async () => {
  const visits = () => db.all('SELECT id FROM agent_visits');
  const id = newSyncUuid();
  const customer = await createCustomer({ name: 'Efua Sarpong', phone: '0244000111', store_id: storeId });
  await sync();
  const times = { started_at: nowIso(), ended_at: nowIso() };
  const visit = { id, store_id: storeId, customer_id: customer.id, agent_user_id: DEMO_PEOPLE.yaw.id, ...times };
  // Saved straight into the cloud, as the till has no such change in its outbox and could not send
  // it again itself.
  cloud.cloud.write(() => save(cloud.cloud, 'agent_visits', { ...visit, status: 'ended' }));
  const setBack = backUp(cloud.cloud);
  // The till forgets the visit, so that finding it at the end proves that it was read from the
  // cloud.
  await db.run('DELETE FROM agent_visits');
  await downloadAndBootstrapStore(storeId, { force: true });
  setBack();
  // Two cycles, since the feed is read after a download and a till that notices the set-back may
  // spend the first on downloading.
  await sync();
  await sync();
  expect(await visits()).toContainEqual({ id });
});

test('a return of a sale that the cloud has lost is not refused', async () => {
  const { setBack, sold } = await tradeSinceBackup();
  setBack();
  // The line is read from the till's own record, because the cloud no longer has the sale at this
  // point.
  const [line] = (await getTransaction(sold))?.items ?? [];
  const items = [{ itemId: line?.id ?? '', returnQuantity: 1 }];
  await returnItems({ storeId, saleId: sold, items, cashierId: null, reason: 'Damaged' });
  // One sync must bring both up in the right order. A return that came before its sale would refer
  // to nothing. One piece of one is given back, so the sale ends as returned and not partly so.
  await sync();
  expect(await cloud.row('sales', sold)).toMatchObject({ lifecycle_status: 'returned' });
});

// The manager, kwabena, voids a sale and changes a price, and the cashier, akosua, is signed in
// when the cloud loses both. The books include created_by, so it would show if the changes came
// back in the cashier's name.
test('what a manager did comes again in their name, though only a cashier is signed in there by now', async () => {
  const bag = await sell();
  await sync();
  await signInAs('akosua');
  // The sale is already sent and so in the backup. What gets lost is only what the manager does
  // next.
  const setBack = backUp(cloud.cloud);
  await signInAs('kwabena');
  await voidTransaction(bag);
  await updateProduct({ id: rice, priceCents: 3300 });
  await sync();
  const before = await readBooks();
  await signInAs('akosua');
  await sync();
  // Picks the product changes that no longer carry an author token of their own but still have a
  // proof. These proofs are what lets the change be sent again for its author.
  const proofs = await db.all<{ id: string; proof: string }>(
    "SELECT id, author_proof AS proof FROM sync_queue WHERE entity_type = 'products' AND outbox_author_token IS NULL",
  );

  setBack();
  await signInAs('akosua');
  await sync();
  expect(await readBooks()).toEqual(before);

  // The proof of one change lets nobody make another in the manager's name.
  const forged = operation('products', { id: rice, price_cents: 1, base_version: 1 }, 'update');
  // Keeps the id and the proof of the true change, but sets the price to 1. If the cloud looked
  // only at whom the proof names, and not at what it was given for, it would take this.
  const operations = proofs.map(({ id, proof }) => ({ ...forged, id, entity_id: rice, outbox_author_token: proof }));
  const answer = await apiClient.post('/sync/push', { operations });
  // The list of results must have exactly one entry, so this also shows that the query above found
  // one proof. With none, there would be no refusal to see.
  expect(answer).toMatchObject({ results: [{ success: false, code: 'PERMISSION_DENIED' }] });
});

// The sale called sold was sent and then lost, the one called unsent never left the till. Their
// seller is taken off the team after the set-back, so neither can count on the seller's membership
// when the sync runs.
test('with what is unsent of somebody who was taken off the team, what they had sent comes again', async () => {
  await signInAs('kwabena');
  await sync();
  const setBack = backUp(cloud.cloud);
  const sold = await sell();
  await sync();
  const unsent = await sell();
  setBack();
  // The owner signs in at the cloud directly. The session on the till stays that of kwabena, who
  // learns of the removal only by the sync.
  const owner = await cloud.signIn('abena');
  await owner.succeed('DELETE', `/stores/${storeId}/staff/${demoMemberId('kwabena')}`);
  await triggerForegroundSync();
  for (const id of [sold, unsent])
    expect(await cloud.row('sales', id)).toMatchObject({ lifecycle_status: 'completed' });
});

// The same loss as in the test before, but with an empty outbox: no open change gives the till a
// reason to send. The rows differ in who is signed in, and at which outlet, when it has to happen.
test.each([
  ['stays at the till', () => triggerForegroundSync()],
  [
    'opens another outlet',
    async () => {
      await downloadAndBootstrapStore((await signInAs('kwabena', 'tafo')).storeId);
      await triggerForegroundSync();
    },
  ],
  [
    'leaves the device to a colleague at another outlet, who had it open before',
    async () => {
      await signInAs('abena', 'tafo');
      await triggerForegroundSync();
    },
  ],
])('what somebody had sent comes again, who was taken off the team, has nothing unsent, and %s', async (_, goOn) => {
  // Opens and downloads the other outlet beforehand, which the last case needs: there the
  // colleague goes back to an outlet that the device already holds.
  await signInAs('abena', 'tafo');
  await downloadAndBootstrapStore(DEMO_OUTLETS.tafo.id);
  await signInAs('kwabena');
  await sync();
  const setBack = backUp(cloud.cloud);
  const sold = await sell();
  await sync();
  const before = await readBooks();
  setBack();
  const owner = await cloud.signIn('abena');
  await owner.succeed('DELETE', `/stores/${storeId}/staff/${demoMemberId('kwabena')}`);
  await goOn();
  // The sale belongs to the first outlet, even where another one is open by now. The books below
  // are read for that first outlet too.
  expect(await cloud.row('sales', sold)).toMatchObject({ lifecycle_status: 'completed' });
  expect(await readBooks()).toEqual(before);
});

// If the shelf held ten, the cloud has nine after the push, though the till does not know it.
// Downloading brings the nine, and the change is still open. Neither the second sending nor the
// one after the set-back may make it eight, and the set-back may not leave it at ten.
test('goods that the cloud has taken without an answer leave the shelf again', async () => {
  const setBack = backUp(cloud.cloud);
  await sell();
  // The push is carried out and only its answer is lost, so the till keeps the sale as unsent.
  await cloud.addRule({ when: { path: '/sync/push' }, times: 1, do: { drop: 'after' } });
  await triggerForegroundSync();
  // Without skipPreSync the download would first send the open sale and settle it, and the case
  // would not arise.
  await downloadAndBootstrapStore(storeId, { force: true, skipPreSync: true });
  await sync();
  const before = await readBooks();
  setBack();
  await sync();
  expect(await readBooks()).toEqual(before);
});

/**
 * Hands the till the rows as the cloud has them now, the transaction first and then the sale of
 * the same id. Only the event handlers run. No feed is read, so the till knows the sale without
 * having got as far as it in the feed.
 */
async function hearOf(id: string): Promise<void> {
  await onTransactionCreated({ id, changes: await cloud.row('transactions', id) });
  await onSaleUpdate({ id, changes: await cloud.row('sales', id) });
}

// The till cannot send this sale itself, as it was made elsewhere. What it has done to the sale
// must neither be given up nor be held against it until the other device has sent the sale.
test.each([
  ['has read of', sync],
  ['has only heard of by an event', hearOf],
])("what is done to another till's sale that this one %s waits until that till has sent it again", async (_, learn) => {
  const colleague = await cloud.signIn('akosua');
  const setBack = backUp(cloud.cloud);
  const theirs = sale(newSyncUuid());
  const { id } = theirs.payload.transaction;
  await colleague.push(theirs, movement(-1, { reference_id: id }));
  await learn(id);
  setBack();
  const items = [{ itemId: `${id}-line`, returnQuantity: 1 }];
  await returnItems({ storeId, saleId: id, items, cashierId: null, reason: 'Damaged' });
  // Put into the queue directly as a change to the sale, so that a plain update waits beside the
  // return.
  await queueChange('sales', id, { store_id: storeId, notes: 'Ring twice' }, { operation: 'update' });
  // One cycle would not show much. After eight in vain the changes must still be open, and not
  // given up for having failed too often.
  for (let cycle = 0; cycle < 8; cycle++) await triggerForegroundSync();
  // The return with its goods, and the note.
  expect(await listOpenQueueItems()).toHaveLength(3);

  // Only the sale comes again. As soon as the cloud has it, one sync of this till is enough for
  // the return to be taken.
  await colleague.push(theirs);
  await sync();
  expect(await cloud.row('sales', id)).toMatchObject({ lifecycle_status: 'returned' });
});

// A till that only took rows with a higher version than its own would be deaf here. Before the
// set-back the customer was made, edited twice and given a note, four changes in all. Afterwards
// the colleague makes them anew, and Bomso is only the second change.
test("what a colleague changes is seen here, though the cloud's versions have begun anew", async () => {
  const colleague = await cloud.signIn('abena');
  const setBack = backUp(cloud.cloud);
  const theirs = { id: newSyncUuid(), name: 'Efua', phone: '0200111222' };
  const edit = (change: object) => operation('customers', { id: theirs.id, ...change }, 'update');
  await colleague.push(operation('customers', theirs), edit({ town: 'Ejisu' }), edit({ town: 'Tafo' }));
  await sync();
  await updateCustomer(theirs.id, { notes: 'Gate 4' });
  await sync();
  setBack();
  await triggerForegroundSync();
  await colleague.push(operation('customers', theirs), edit({ town: 'Bomso' }));
  await sync();
  // The town is the colleague's and the note is this till's. Both must be there, so neither side
  // may overwrite the whole row with its own.
  expect(await db.first('SELECT town, notes FROM customers WHERE id = ?', [theirs.id])).toEqual({
    town: 'Bomso',
    notes: 'Gate 4',
  });
});

// The sale itself is in the backup and has nothing to be sent again. Only the notes differ: the
// till hears of the third one, and the cloud then goes back to before the first.
test('what a till has only heard of by an event does not outlast the cloud that has told it', async () => {
  const colleague = await cloud.signIn('abena');
  const theirs = sale(newSyncUuid());
  const { id } = theirs.payload.transaction;
  await colleague.push(theirs);
  await sync();
  const note = (notes: string) => cloud.cloud.write(() => save(cloud.cloud, 'sales', { id, notes }));

  const setBack = backUp(cloud.cloud);
  // Three changes before the set-back against one after it, so what the till has heard of is
  // further on than the cloud's new note. Gate 4 has to win all the same.
  for (const notes of ['Ring once', 'Ring twice', 'Ask for Kofi']) note(notes);
  await hearOf(id);
  setBack();
  note('Gate 4');
  await sync();
  expect(await getRow('sales', id)).toMatchObject({ notes: 'Gate 4' });
});

/** From a number whose wallet approves at once. */
async function payByWallet(till: TestTill, amount_cents: number, about: object): Promise<any> {
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents, subtotal_cents: amount_cents, ...about };
  // Paying takes two requests. The first gives a proof for the number, and the second must carry
  // it with the same wallet details. Fields in about are spread last, so they add to the defaults
  // or replace them.
  const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  return till.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
}

/**
 * A line of a sale in the cloud's own field names, for requests that do not go through the till's
 * code.
 */
const bag = { product_id: rice, product_name: 'Rice', quantity: 1, unit_price_cents: 3200, subtotal_cents: 3200 };

// The store credit runs 700 paid in, 700 spent, 900 paid in, 200 spent, which leaves 700. A
// payment that came back twice, or not at all, would change the balance in the books.
test('what wallets and cards have paid is in the books again, and in no drawer', async () => {
  await cloud.configure({ wallet_outcomes: true });
  const customer = await createCustomer({ name: 'Efua Sarpong', phone: '0244000111', store_id: storeId });
  await recordCreditTransaction(customer.id, storeId, -700, 'credit');
  await sync();
  const owner = await cloud.signIn('abena');
  const setBack = backUp(cloud.cloud);
  const items = [bag];
  // Store credit pays a part, and what comes in for no sale goes onto the account.
  await payByWallet(owner, 2500, { items, sale_total_cents: 3200, customer_id: customer.id });
  await payByWallet(owner, 900, { customer_id: customer.id });
  // The card is charged 3000, and 200 of store credit makes up the 3200 of the sale. The proof
  // from the verify request goes into the metadata, so that the cloud can tell that the charge is
  // real.
  const reference = await cloud.approveCharge('card', 3000);
  const { charge_proof } = await owner.succeed('GET', `/payments/verify/${reference}`);
  const byCard = sale(newSyncUuid(), 1, {
    payment_method: 'card',
    payment_ref: reference,
    customer_id: customer.id,
    cashier_id: DEMO_PEOPLE.abena.id,
    metadata: { creditApplied: 200, charge_proof },
  });
  const { id: transaction_id } = byCard.payload.transaction;
  const spent = { customer_id: customer.id, transaction_id, cause: 'credit_spent' };
  const all = [byCard, ledgerRow('debit', 200, spent)];
  await owner.push(...all);
  await sync();
  const read = async () => ({ ...(await readBooks()), ways: await waysPaid() });
  const before = await read();
  // Makes sure that the payments were known as wallet and card from the start. Otherwise two equal
  // readings that both said cash would pass.
  expect(before.ways).not.toContain('cash');

  setBack();
  await sync();
  // The card sale and its ledger row were pushed by the owner's own device and were never in this
  // till's outbox. So that device has to send them again, with the very same ids.
  await owner.push(...all);
  await sync();
  expect(await read()).toEqual(before);
});

// Rows that no till has made cannot be sent again. After the set-back they exist only here, and
// the till has to let them go.
test('what the cloud alone had made, and has lost, does not stay on the till', async () => {
  await cloud.configure({ wallet_outcomes: true });
  const customer = await createCustomer({ name: 'Efua Sarpong', phone: '0244000111', store_id: storeId });
  await recordCreditTransaction(customer.id, storeId, 3200, 'debit');
  await sync();
  const owner = await cloud.signIn('abena');
  const tables = [...FEED_ONLY_TABLES, ...ALLOCATION_TABLES, 'customer_profiles'] as const;
  // Counts the rows on the till, not in the cloud, and leaves out those marked as deleted. A lost
  // row may thus be removed or only marked.
  const count = async () => {
    const rows = tables.map((table) => db.all(`SELECT id FROM ${table} WHERE deleted_at IS NULL`));
    return Object.fromEntries((await Promise.all(rows)).map((found, index) => [tables[index], found.length]));
  };
  const before = await count();
  const setBack = backUp(cloud.cloud);
  // Copies one live row in each of the tables under a new id, after the backup. A table without a
  // live row gets no copy.
  cloud.cloud.write(() => {
    for (const table of tables) {
      const [row] = cloud.cloud.db.where(table, { deleted_at: null });
      if (row) save(cloud.cloud, table, { ...row, id: newSyncUuid() });
    }
  });
  // The customer owes 3200, so these 900 are set against the debt, and the cloud makes an
  // allocation for it.
  await payByWallet(owner, 900, { customer_id: customer.id });
  await sync();
  // Proves that the new rows had reached the till. If they had never arrived, their absence at the
  // end would mean nothing.
  expect(await count()).toMatchObject({ agent_visits: 1 + Number(before.agent_visits), price_books: 2 });

  setBack();
  await sync();
  // The feed follows the download.
  await sync();
  // The payment is sent again, and shared out anew.
  expect(await count()).toEqual({ ...before, payment_balance_allocations: 1 });
});

// The correction belongs to a count and is dated three days back, so its own time lies well before
// the backup although it was saved after it. A till that dropped only rows dated after the backup
// would keep it.
test('nor does what it had evened out for a count of days before, which it does anew', async () => {
  const id = newSyncUuid();
  // Asks for the bare row and does not look at deleted_at, so the last line passes only if the row
  // is truly gone.
  const isHere = async () => (await db.first('SELECT 1 FROM inventory_adjustments WHERE id = ?', [id])) !== null;
  await sync();
  const setBack = backUp(cloud.cloud);
  const correction = { id, product_id: rice, store_id: storeId, adjustment_type: 'correction', quantity_change: -2 };
  const ofCount = { reference_type: 'count', created_at: toIso(nowMs() - 3 * DAY_MS) };
  cloud.cloud.write(() => save(cloud.cloud, 'inventory_adjustments', { ...correction, ...ofCount }));
  await sync();
  // The till has to have the correction first, or its absence after the set-back would prove
  // nothing.
  expect(await isHere()).toBe(true);
  setBack();
  await sync();
  expect(await isHere()).toBe(false);
});

// The sales are not refused, as the goods are gone in any case. They are written down as cash, so
// that no money by card stands in the books without a charge behind it.
test('a sale by card without a charge, or with the proof of another, was paid in cash', async () => {
  const owner = await cloud.signIn('abena');
  const reference = await cloud.approveCharge('card', 3200);
  const { charge_proof } = await owner.succeed('GET', `/payments/verify/${reference}`);
  // The approved charge belongs to reference, but every sale here names a payment_ref of its own.
  // So even the proof that is genuine fits none of them, and the one with a 9 before it is not
  // genuine at all.
  const claims = ['', charge_proof, `9${charge_proof}`].map((proof) =>
    sale(newSyncUuid(), 1, { payment_method: 'card', payment_ref: newSyncUuid(), metadata: { charge_proof: proof } }),
  );
  await owner.push(...claims);
  for (const { payload } of claims)
    expect(await cloud.row('transactions', payload.transaction.id)).toMatchObject({ payment_method: 'cash' });
});

// Two tills are played on one device: layAside puts the present one away and returns a function
// that takes it up again.
test('of two prices the later one stands, whichever till sends again first', async () => {
  const takeUpFirst = layAside();
  await newDevice();
  const takeUpSecond = layAside();
  const setBack = backUp(cloud.cloud);
  await takeUpFirst();
  // The first till sets two prices, so that after the set-back it has two old ones to send, 3300
  // and 3400.
  for (const priceCents of [3300, 3400]) {
    await updateProduct({ id: rice, priceCents });
    await sync();
  }
  const takeUpFirstAgain = layAside();
  await takeUpSecond();
  // The second till reads 3400 before it sets 3500, so its price is the later one beyond doubt.
  await sync();
  await updateProduct({ id: rice, priceCents: 3500 });
  await sync();
  setBack();
  // The second till sends 3500 first, and the first till then comes with its 3300 and 3400. If the
  // last to arrive won, the price would end at 3400.
  await sync();
  await takeUpFirstAgain();
  await sync();
  expect(await cloud.row('products', rice)).toMatchObject({ price_cents: 3500 });
});
