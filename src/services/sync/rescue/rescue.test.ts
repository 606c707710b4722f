/*
 * Runs the backup through its whole round on a test till: unsent work is packed after a cycle, the
 * database is emptied, rewound or wiped, and the copies or a picked file bring the work back. Most
 * cases then sync and look at the fake cloud, since a row that is back in the queue may still
 * overwrite something newer or count twice. Lost writes are staged by keeping the note about the
 * copies, backing up once more, and then putting rows and note back to the earlier state. That
 * order matters: the note must be read before the later backup and written back after the rows are
 * gone.
 */
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { clearLocalDatabaseStorage } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow, updateRow } from '#db/rows.ts';
import { HOUR_MS, MINUTE_MS, nowIso, nowMs, toIso } from '#lib/time.ts';
import { pickFile } from '#platform/capabilities/pickers.ts';
import { setNetworkOnline } from '#platform/network.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { updateProduct } from '#services/catalog/products/update-product.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { API_ERROR_REASON, ApiError, TIMED_OUT_MESSAGE } from '#services/cloud/api-error.ts';
import { clockSetMs, toLikelyCloudTime } from '#services/cloud/clock.ts';
import { createCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { getOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { getPending, listOpenQueueItems, wasNeverSent } from '#services/outbox/queries.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { type FulfillmentBatch, saleIdsOfBatch, storeBatch } from '#services/sales/fulfillment/stages/batch-rows.ts';
import { voidTransaction } from '#services/sales/transactions/void-sale.ts';
import { DEMO_PEOPLE, type DemoOutletKey, demoCustomerId, demoProductId } from '#tests/cloud.ts';
import { resetDevice } from '#tests/device.ts';
import { useOpenTill } from '#tests/open-till.ts';
import { queueChange } from '#tests/outbox.ts';
import { signInAs } from '#tests/session.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { backupPendingUploadsAfterSyncCycle, backupPendingUploadsBeforeUpdate } from './backup.ts';
import { readCopiesNote, writeCopiesNote } from './copies-note.ts';
import { buildRescuePack } from './pack.ts';
import { pickAndImportRescuePack } from './rescue-file.ts';
import { restoreIntoNewDatabase, restorePendingUploadsBackupIfNeeded, takeInLostWrites } from './restore.ts';
import { wipeKeepingUnsentWork } from './wipe.ts';

// Replaces pickFile alone and keeps the rest of the module, so the code that reads the picked file
// is the real one.
vi.mock('#platform/capabilities/pickers.ts', async (original) => ({ ...(await original()), pickFile: vi.fn() }));

const till = useOpenTill();
const { cloud, db, storeId } = till;
const riceId = demoProductId('NP-101');
/**
 * The test that stores this batch sets the store. With synced at 0 it stands for a batch that the
 * cloud has not yet got.
 */
const BATCH: FulfillmentBatch = {
  id: 'b1',
  store_id: '',
  code: 'AD-1',
  status: 'processing',
  assigned_to: null,
  assigned_to_name: null,
  assigned_to_username: null,
  assigned_at: null,
  notes: 'Back door',
  created_by: null,
  synced: 0,
  version: 1,
  created_at: nowIso(),
  updated_at: nowIso(),
};
/**
 * The same key under which places.ts keeps its copy in the key-value store.
 */
const ITEM = 'rescue:pending-uploads';

const afterCycle = (cycleStatus = 'partial') => backupPendingUploadsAfterSyncCycle({ cycleStatus });
/**
 * Compares what was done and by whom. State such as the retry count is left out, because a restore
 * may reset it.
 */
const whatIsQueued = async () =>
  (await listOpenQueueItems()).map((row) => [row.id, row.payload, row.created_by_user_id]);

/**
 * A string goes into the file as it is, which lets a test hand in broken JSON; anything else is
 * serialized first. It then takes the way of a real import, picker included.
 */
function importFile(content: unknown) {
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  vi.mocked(pickFile).mockResolvedValue(new File([text], 'pack.json'));
  return pickAndImportRescuePack();
}

afterEach(() => void vi.restoreAllMocks());

describe('the silent backup', () => {
  test('is written again only for a changed payload, or until the cloud has it', async () => {
    const id = await queueChange('products', 'rice', { price: 1 });
    // Refuses one upload. The first cycle therefore writes the copy here but not in the cloud, the
    // second has to try again although the queue is the same, and the third has nothing left to
    // do.
    await cloud.addRule({ when: { path: '*/pending-upload-backup' }, do: { status: 400 } });
    expect(await afterCycle()).toMatchObject({ ok: true, skipped: false, cloudUploaded: false });
    expect(await afterCycle()).toMatchObject({ skipped: false, cloudUploaded: true, queueCount: 1 });
    expect(await afterCycle()).toMatchObject({ skipped: true });
    // The id and the number of rows stay the same, so this shows that a backup notices a change in
    // the payload alone.
    await db.run(`UPDATE sync_queue SET payload = '{"price":2}' WHERE id = ?`, [id]);
    expect(await afterCycle()).toMatchObject({ skipped: false });
  });

  test('is not written again and again while the device is offline, and reaches the cloud when it is back', async () => {
    till.device.setOnline(false);
    await till.sellRice();
    expect(await afterCycle('skipped')).toMatchObject({ skipped: false, cloudUploaded: false });
    // Without a network the missing cloud copy is no reason to write the same pack again. Only the
    // next sale is, and later the return of the network.
    expect(await afterCycle('skipped')).toMatchObject({ skipped: true });
    await till.sellRice();
    expect(await afterCycle('skipped')).toMatchObject({ skipped: false });
    till.device.setOnline(true);
    expect(await afterCycle()).toMatchObject({ skipped: false, cloudUploaded: true });
  });

  test('comes back from the cloud when the device has lost its copies, and is then made anew', async () => {
    const sale = await till.sellRice();
    const queued = await whatIsQueued();
    await afterCycle();
    await clearLocalDatabaseStorage();
    // The copy in the key-value store has to go as well as the database, or it would be found
    // before the one in the cloud.
    keyValueStorage.removeItem(ITEM);
    expect(await restorePendingUploadsBackupIfNeeded()).toMatchObject({ restored: true, source: 'cloud' });
    expect(await whatIsQueued()).toEqual(queued);
    expect(await getRow('transactions', sale)).toMatchObject({ synced: 0 });
    // The queue holds what the cloud copy holds, yet the device has no copy of its own after the
    // loss, so this cycle must not be skipped.
    expect(await afterCycle()).toMatchObject({ skipped: false });
  });

  test('brings back the sale that a power cut has cost the database, and is not taken in twice', async () => {
    till.device.setOnline(false);
    await till.sellRice();
    await afterCycle();
    // The state that the power cut will fall back to: the note after the first backup, and the ids
    // that were queued by then.
    const [note, known] = [await readCopiesNote(), (await whatIsQueued()).map(([id]) => id)];
    const sale = await till.sellRice();
    const queued = await whatIsQueued();
    await afterCycle();
    // Marks the older rows so that the next statement can tell them from those of the second sale,
    // which still have no error.
    for (const id of known) await db.run('UPDATE sync_queue SET last_error = ? WHERE id = ?', ['kept', id]);
    await db.run('DELETE FROM sync_queue WHERE last_error IS NULL');
    await db.run('DELETE FROM transaction_items WHERE transaction_id = ?', [sale]);
    await db.run('DELETE FROM transactions WHERE id = ?', [sale]);
    // With the older note in place, the database no longer knows of the second backup, while the
    // copy still holds it.
    await writeCopiesNote(note!);

    await takeInLostWrites();
    expect(await getRow('transactions', sale)).toMatchObject({ synced: 0 });
    // Both sides are sorted, since rows that were taken in need not stand in the place they had.
    expect((await whatIsQueued()).sort()).toEqual(queued.sort());
    await afterCycle();
    // The backup just before has brought the note up to date. An empty queue then means that the
    // work is done, not lost, and nothing may come back.
    await db.run('DELETE FROM sync_queue');
    await takeInLostWrites();
    expect(await whatIsQueued()).toEqual([]);
  });

  test('leaves a sale voided that was voided before the lost writes were back', async () => {
    till.device.setOnline(false);
    const sale = await till.sellRice();
    await afterCycle();
    const note = await readCopiesNote();
    const lost = await till.sellRice();
    await afterCycle();
    // Removes the queue rows whose entity id ends in the id of the lost sale, so that there is
    // something to take in. The first sale and its rows stay.
    await db.run('DELETE FROM sync_queue WHERE entity_id LIKE ?', [`%${lost}`]);
    await writeCopiesNote(note!);
    // The copy still shows this sale as completed. Taking in the other one must not write that
    // older state over the void.
    await voidTransaction(sale);

    await takeInLostWrites();
    expect(await getRow('transactions', sale)).toMatchObject({ payment_status: 'cancelled' });
  });

  // The second case also removes the product's inventory row, so that its balance on the floor is
  // the one place left that knows of the goods.
  test.each(['', ', though only their place knows of them'])('shows goods again that had come%s', async (elsewhere) => {
    till.device.setOnline(false);
    await afterCycle();
    const note = await readCopiesNote();
    const held = () =>
      db.all(
        "SELECT quantity_base FROM inventory_balances WHERE product_id = ? AND location_id = (SELECT id FROM inventory_locations WHERE store_id = ? AND code = 'floor')",
        [riceId, storeId],
      );
    const [{ quantity_base }] = (await held()) as [{ quantity_base: number }];
    // Queues six pieces that came. The balance read above is from before that, so the test expects
    // it plus 6 once the movement is taken in.
    await queueChange('inventory', `${storeId}:${riceId}`, { adjustment_id: 'came', quantity_change: 6 });
    await afterCycle();
    await db.run('DELETE FROM sync_queue');
    if (elsewhere) await db.run('DELETE FROM inventory WHERE product_id = ?', [riceId]);
    await writeCopiesNote(note ?? { storeIds: [], digest: null });

    await takeInLostWrites();
    expect(await held()).toEqual([{ quantity_base: quantity_base + 6 }]);
  });

  test('voids a sale again whose void was lost, though the clock was set back before that', async () => {
    till.device.setOnline(false);
    const sale = await till.sellRice();
    // The sale is dated 17 minutes ahead, and so is the reading of when the clock was set. A void
    // made now therefore bears an earlier time than its sale: with the void at 12:00, the sale
    // says 12:17. Sorting by the bare times would put the void first.
    const setBackMs = 17 * MINUTE_MS;
    const madeAt = [toIso(nowMs() + setBackMs), clockSetMs() + setBackMs];
    await db.run('UPDATE sync_queue SET created_at = ?, clock_set_ms = ?, clock_ahead_ms = NULL', madeAt);
    await afterCycle();
    const [note, before] = [await readCopiesNote(), await getRow('transactions', sale)];
    const queued = (await whatIsQueued()).map(([id]) => String(id));
    await voidTransaction(sale);
    await afterCycle();
    await db.run(`DELETE FROM sync_queue WHERE id NOT IN ${SQL_LIST}`, [listOf(queued)]);
    // Puts the sale back to how it was before the void. Together with the deleted rows and the
    // older note this is a database that has never heard of the void.
    await updateRow('transactions', sale, before!);
    await writeCopiesNote(note!);

    await takeInLostWrites();
    expect(await getRow('transactions', sale)).toMatchObject({ payment_status: 'cancelled' });
  });

  test('what is typed before the lost writes are back stands over them in the cloud too', async () => {
    const id = demoCustomerId('adwoa');
    // Read before the town goes up, for the sake of its version: the row is later put back to a
    // version that the cloud has already left behind.
    const older = await getRow('customers', id);
    await updateCustomer(id, { town: 'Adum' });
    await triggerForegroundSync();
    till.device.setOnline(false);
    await afterCycle();
    const note = await readCopiesNote();
    await updateCustomer(id, { notes: 'lost' });
    await afterCycle();
    await db.run("DELETE FROM sync_queue WHERE sync_status <> 'synced'");
    // Undoes the lost note on the customer too, so that the next edit starts from a row that shows
    // no trace of it.
    await updateRow('customers', id, { notes: null, version: older!.version });
    await writeCopiesNote(note!);
    // Typed while the copy still holds 'lost' for the same field. The newer text has to win here
    // and, after the sync, in the cloud.
    await updateCustomer(id, { notes: 'typed since' });

    await takeInLostWrites();
    till.device.setOnline(true);
    await triggerForegroundSync();
    expect(await getRow('customers', id)).toMatchObject({ notes: 'typed since' });
    expect(await cloud.row('customers', id)).toMatchObject({ notes: 'typed since' });
  });

  test('what had gone up before the lost writes replaces nothing newer when it is sent again', async () => {
    const id = demoCustomerId('adwoa');
    const older = await getRow('customers', id);
    till.device.setOnline(false);
    await updateCustomer(id, { notes: 'first' });
    // Kept as it was before the upload. Written back later, it makes the device believe that this
    // edit has never been sent.
    const [first] = await listOpenQueueItems();
    till.device.setOnline(true);
    await triggerForegroundSync();
    await updateCustomer(id, { notes: 'second' });
    await triggerForegroundSync();
    till.device.setOnline(false);
    await afterCycle();
    const note = await readCopiesNote();
    await updateCustomer(id, { town: 'Adum' });
    await afterCycle();
    await db.run("DELETE FROM sync_queue WHERE sync_status <> 'synced'");
    await updateRow('sync_queue', first!.id, first!);
    // The device is back at 'first', while the cloud has 'second' and the copy has the town.
    // Sending 'first' again must not undo 'second', and the town must still arrive.
    await updateRow('customers', id, { notes: 'first', town: null, version: older!.version });
    await writeCopiesNote(note!);

    await takeInLostWrites();
    till.device.setOnline(true);
    await triggerForegroundSync();
    expect(await cloud.row('customers', id)).toMatchObject({ notes: 'second', town: 'Adum' });
  });

  test('a change that was taken back once the lost writes were there does not go up', async () => {
    const id = demoCustomerId('adwoa');
    till.device.setOnline(false);
    await updateCustomer(id, { is_active: false });
    const [older] = await listOpenQueueItems();
    await afterCycle();
    const note = await readCopiesNote();
    await updateCustomer(id, { notes: 'lost' });
    await afterCycle();
    await db.run("DELETE FROM sync_queue WHERE sync_status <> 'synced'");
    // The edit that joined is gone from the row, which is again the one that only made the
    // customer inactive.
    await updateRow('sync_queue', older!.id, older!);
    await updateRow('customers', id, { notes: null });
    await writeCopiesNote(note!);

    await takeInLostWrites();
    // Taken back after the lost note has returned. The cloud must end up with an active customer
    // and still receive the note, so the row can be neither sent as it was nor dropped as a whole.
    await updateCustomer(id, { is_active: true });
    till.device.setOnline(true);
    await triggerForegroundSync();
    expect(await cloud.row('customers', id)).toMatchObject({ is_active: true, notes: 'lost' });
  });

  test.each([
    ['was emptied after the upload', true],
    ['could not be emptied', false],
  ])('brings nothing that was sent back from a cloud copy that %s', async (_, isOnline) => {
    await till.sellRice();
    await afterCycle();
    // The backup was made before this sync, so its copies still hold a sale that has since gone
    // up.
    await triggerForegroundSync();
    // Decides whether the wipe can reach the cloud copy. Offline that copy stays, and the restore
    // must still see that its work is done.
    till.device.setOnline(isOnline);
    await wipeKeepingUnsentWork();
    till.device.setOnline(true);
    expect(await restorePendingUploadsBackupIfNeeded()).toMatchObject({ ok: true, skipped: true });
    expect(await whatIsQueued()).toEqual([]);
  });
});

test('an old file brings unsent edits back, and leaves out and names what was changed since', async () => {
  const [oil, customerId] = [demoProductId('NP-113'), demoCustomerId('kofi')];
  await triggerForegroundSync();
  till.device.setOnline(false);
  await updateProduct({ id: riceId, priceCents: 3500 });
  await updateCustomer(customerId, { notes: 'Old' });
  await updateProduct({ id: oil, description: 'Red' });
  // The file holds the price of 3500, the note 'Old' and the description 'Red'. From here on the
  // first two are overtaken.
  const file = await buildRescuePack(storeId);
  await updateProduct({ id: riceId, priceCents: 3600 });
  await updateCustomer(customerId, { notes: 'New' });
  // The edit to the oil is now in the file and nowhere else in the outbox, so it never goes up by
  // itself.
  await db.run('DELETE FROM sync_queue WHERE entity_id = ?', [oil]);
  till.device.setOnline(true);
  await triggerForegroundSync();
  // A change by somebody else in the cloud, on top of the 3600 that this till has sent. The price
  // in the file is two steps behind.
  await cloud.change('products', 'update', { id: riceId, price_cents: 3900 });
  await triggerForegroundSync();
  // With no queue rows left to compare with, the import has to find out by other means what was
  // changed since.
  await db.run('DELETE FROM sync_queue');

  const { leftOut } = await importFile(file);
  expect(leftOut).toEqual(expect.arrayContaining(['Perfumed rice 1 kg', 'Kofi Asante']));
  await triggerForegroundSync();
  expect(await cloud.row('products', riceId)).toMatchObject({ price_cents: 3900 });
  expect(await cloud.row('customers', customerId)).toMatchObject({ notes: 'New' });
  expect(await cloud.row('products', oil)).toMatchObject({ description: 'Red' });
});

test('a file brings an edit to a record that has unsent changes here, unless they set the same field', async () => {
  const oil = demoProductId('NP-113');
  await triggerForegroundSync();
  till.device.setOnline(false);
  await updateProduct({ id: riceId, priceCents: 3500 });
  await updateProduct({ id: oil, description: 'Red' });
  const file = await buildRescuePack(storeId);
  await db.run('DELETE FROM sync_queue');
  // The same field as in the file for the rice, another field for the oil. So 3500 is left out and
  // named, while 'Red' and 9900 both reach the cloud.
  await updateProduct({ id: riceId, priceCents: 3600 });
  await updateProduct({ id: oil, priceCents: 9900 });

  expect(await importFile(file)).toMatchObject({ ok: true, leftOut: ['Perfumed rice 1 kg'] });
  till.device.setOnline(true);
  await triggerForegroundSync();
  expect(await cloud.row('products', riceId)).toMatchObject({ price_cents: 3600 });
  expect(await cloud.row('products', oil)).toMatchObject({ price_cents: 9900, description: 'Red' });
});

test('a void that a file brings back shows on its sale, unless the cloud has changed that since', async () => {
  const sales = [await till.sellRice(), await till.sellRice()];
  await triggerForegroundSync();
  const before = await Promise.all(sales.map((id) => getRow('transactions', id)));
  till.device.setOnline(false);
  for (const id of sales) await voidTransaction(id);
  const file = await buildRescuePack(storeId);
  await db.run('DELETE FROM sync_queue');
  const [sold, changed] = before.map((row) => row!);
  await updateRow('transactions', sales[0]!, sold!);
  // Both sales look completed again, but this one is ten versions further on, as if the cloud had
  // changed it after the void was saved. Its row stays as it is, and only the other shows the
  // void.
  await updateRow('transactions', sales[1]!, { ...changed!, version: changed!.version + 10 });

  expect(await importFile(file)).toMatchObject({ ok: true });
  expect(await getRow('transactions', sales[0]!)).toMatchObject({ payment_status: 'cancelled', outcome: 'voided' });
  expect(await getRow('transactions', sales[1]!)).toMatchObject({ payment_status: 'completed' });
});

test('what another device has dated by a slow clock keeps its moment in the queue of this one', async () => {
  till.device.setOnline(false);
  await till.sellRice();
  const file = await buildRescuePack(storeId);
  await db.run('DELETE FROM sync_queue');
  // A clock two hours behind: a sale made at 12:00 is dated 10:00.
  const [aheadMs, setMs] = [-2 * HOUR_MS, 5 * HOUR_MS];
  const slow = (time = '') => toIso(Date.parse(time) + aheadMs);
  // The rows carry no measure of their own for how far the clock was off. They share the clock
  // setting of the pack, whose aheadMs is what tells of the two hours.
  const queue = file.queue.map((entry) => ({
    ...entry,
    created_at: slow(entry.created_at),
    clock_ahead_ms: null,
    clock_set_ms: setMs,
  }));
  await importFile({ ...file, deviceId: 'another', clock: { aheadMs, setMs }, queue });
  const rows = await listOpenQueueItems();
  expect(rows).toHaveLength(queue.length);
  for (const row of rows) {
    const madeAt = file.queue.find(({ id }) => id === row.id)?.created_at ?? '';
    // Compares the likely cloud time of the imported row with the time before it was shifted. Less
    // than a minute apart means that the two hours were made good.
    const offMs = Date.parse(toLikelyCloudTime(row.created_at, row)) - Date.parse(madeAt);
    // The type of the row stands on both sides so that a failure shows which one is off.
    expect([row.entity_type, Math.abs(offMs) < MINUTE_MS]).toEqual([row.entity_type, true]);
  }
});

test('a file restored on the device that saved it names what was changed since', async () => {
  const oil = demoProductId('NP-113');
  await triggerForegroundSync();
  till.device.setOnline(false);
  await updateProduct({ id: riceId, priceCents: 3500 });
  await updateProduct({ id: oil, description: 'Red' });
  const file = await buildRescuePack(storeId);
  // Joins the change that is still waiting, so the file and the queue hold different prices for
  // the same record.
  await updateProduct({ id: riceId, priceCents: 3600 });
  const restored = { ok: true, queueInserted: 0, leftOut: ['Perfumed rice 1 kg'] };
  // The device has both rows already, so nothing is inserted; the person still has to hear that
  // 3500 was not taken.
  expect(await importFile(file)).toMatchObject(restored);

  till.device.setOnline(true);
  await triggerForegroundSync();
  // The same answer once the changes have gone up, when no unsent row speaks of the price any
  // more.
  expect(await importFile(file)).toMatchObject(restored);
  expect(await getRow('products', riceId)).toMatchObject({ price_cents: 3600 });
});

describe('after a wipe', () => {
  // Each of these runs between the wipe and the sync that has to bring the work up. None may take
  // the freshly emptied outbox for the truth and lose the copies over it.
  test.each([
    ['a cycle', () => triggerForegroundSync()],
    ['a backup of the empty outbox', backupPendingUploadsBeforeUpdate],
    ['another wipe', () => wipeKeepingUnsentWork()],
  ])('%s loses neither a sale, nor its void, nor a movement of the same product', async (_, comesFirst) => {
    const before = await till.riceInCloud();
    const sales = [await till.sellRice(), await till.sellRice(), await till.sellRice()];
    await voidTransaction(sales[2]!, 'Mistake');
    await wipeKeepingUnsentWork();
    await comesFirst();
    await triggerForegroundSync();
    expect(await listOpenQueueItems()).toEqual([]);
    // Three sales take three bags and the void gives one back, so two are missing. One lost
    // movement, or one counted twice, would show here.
    expect(await till.riceInCloud()).toBe(before - 2);
    for (const id of sales.slice(0, 2)) expect(await cloud.row('transactions', id)).toBeDefined();
  });

  test('an edit that may have arrived is sent again whole, though a later one changed a part of it', async () => {
    const customerId = demoCustomerId('kofi');
    await updateCustomer(customerId, { notes: 'Old', email: 'kofi@example.com' });
    // A row with an error has been tried, and a missing answer leaves open whether the cloud has
    // it.
    await db.run(`UPDATE sync_queue SET last_error = 'No answer'`);
    await updateCustomer(customerId, { notes: 'New' });
    await wipeKeepingUnsentWork();
    await triggerForegroundSync();
    // The email stands in the first edit alone, so it would be lost if the later one simply took
    // its place.
    expect(await cloud.row('customers', customerId)).toMatchObject({ notes: 'New', email: 'kofi@example.com' });
  });

  test('a row from Review is sent again, and is not taken for one that never left', async () => {
    const state = { sync_status: 'failed', retry_policy_reason: 'needs_review', last_error: 'No' } as const;
    await queueChange('customers', 'ama', {}, { ...state, retry_count: 3 });
    await wipeKeepingUnsentWork();
    await restorePendingUploadsBackupIfNeeded();
    // The restore makes it an ordinary waiting row, with its three attempts back at 0.
    expect(await getPending(5)).toMatchObject([{ sync_status: 'pending', retry_count: 0 }]);
    // The earlier attempts must still be known after that reset, since the cloud may have seen the
    // row.
    expect(await wasNeverSent('customers', 'ama')).toBe(false);
  });

  test('what a new customer has paid counts once, though the cloud has the payment and not yet the customer', async () => {
    const result = { success: false, needs_review: true, error: 'Please check this.' };
    // Holds the new customer back for as long as the rule stands, while the payment of 500 can go
    // up. The second one, of 200, is recorded after that sync.
    await cloud.addRule({ when: { path: '/sync/push', entity_type: 'customers' }, times: 0, do: { result } });
    const { id } = await createCustomer({ name: 'Efua Sarpong', phone: '0244000111', store_id: storeId });
    await recordCreditTransaction(id, storeId, -500, 'payment');
    await triggerForegroundSync();
    await recordCreditTransaction(id, storeId, -200, 'payment');
    const balance = async () => (await getRow('customers', id))?.credit_balance_cents;
    await wipeKeepingUnsentWork();
    await downloadAndBootstrapStore(storeId);
    // -500 from the cloud and -200 from the outbox make -700. Counting the first from the copy as
    // well would give -1200.
    expect(await balance()).toBe(-700);
    await cloud.clearRules();
    // The customer was set aside for review, so the rows are made to wait again before the sync
    // may send them.
    await db.run("UPDATE sync_queue SET sync_status = 'pending', retry_policy_reason = NULL");
    await triggerForegroundSync();
    expect([await balance(), (await cloud.row('customers', id)).credit_balance_cents]).toEqual([-700, -700]);
  });

  test('a product is there again, even while the cloud refuses the change that was made to it', async () => {
    const result = { success: false, code: 'BARCODE_EXISTS', error: 'No' };
    await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { result } });
    await queueChange('products', riceId, { barcode: '1' }, { operation: 'update' });
    // The wipe takes the product with the rest of the data and the cloud goes on refusing the
    // edit, so the row has to come from the download, beside the change that still waits.
    await wipeKeepingUnsentWork();
    await downloadAndBootstrapStore(storeId);
    expect(await listOpenQueueItems()).toHaveLength(1);
    expect(await getRow('products', riceId)).toMatchObject({ deleted_at: null });
  });

  test('a pick batch that was made offline is still there, with its orders', async () => {
    await storeBatch({ ...BATCH, store_id: storeId }, ['t1', 't2']);
    await wipeKeepingUnsentWork();
    await restorePendingUploadsBackupIfNeeded();
    // With synced still at 0 the batch has come back as work that has yet to go up, and its links
    // to the orders have come with it.
    expect(await getRow('fulfillment_batches', BATCH.id)).toMatchObject({ code: 'AD-1', synced: 0 });
    expect(await saleIdsOfBatch(BATCH.id)).toEqual(['t1', 't2']);
  });

  test('an edited copy is refused and kept', async () => {
    await till.sellRice();
    await wipeKeepingUnsentWork();
    // Changes one id in the stored text. The checksum is built from the ids, so it no longer fits.
    keyValueStorage.setItem(ITEM, keyValueStorage.getItem(ITEM)!.replace('"id":"sync_', '"id":"other_'));
    expect(await restorePendingUploadsBackupIfNeeded()).toMatchObject({
      ok: false,
      error: 'Backup checksum failed — the file may be corrupted or edited.',
    });
    // A refusal must not clear the copy, which may be the last trace of the sale.
    expect(keyValueStorage.getItem(ITEM)).not.toBeNull();
  });
});

test('no pack holds what would let its reader write in the name of a colleague', async () => {
  const author_token = (await getOutboxAuthorToken(storeId, DEMO_PEOPLE.abena.id))!;
  // The token sits inside JSON that is itself a text. Within the payload below its quotes are
  // escaped once more, so the pattern has to match at several depths.
  const metadata = JSON.stringify({ cod_delivery_override: { author_token } });
  const sale = await till.sellRice();
  await db.run('UPDATE transactions SET metadata = ? WHERE id = ?', [metadata, sale]);
  await queueChange('payment_allocations', 'a', { review_decision: { author_token }, metadata });
  const text = JSON.stringify(await buildRescuePack(storeId));
  expect(text).not.toContain(author_token);
  // Only the token is blanked out; the note about the delivery around it stays.
  expect(text).toContain('cod_delivery_override');
});

test('nothing is wiped when no copy can be written', async () => {
  const sale = await till.sellRice();
  // Fails each write to the key-value store. The wipe has to write its copy before it deletes
  // anything, so it stops with the data in place.
  vi.spyOn(keyValueStorage, 'setItem').mockImplementation(() => expect.unreachable('full'));
  await expect(wipeKeepingUnsentWork()).rejects.toThrow('this device was left unchanged');
  expect(await getRow('transactions', sale)).not.toBeNull();
});

describe('a rescue file', () => {
  // The pack is built while the sale is there, and the database emptied after that, so whatever is
  // found later has come from the file.
  async function packOfLostSale() {
    const sale = await till.sellRice();
    const pack = await buildRescuePack(storeId);
    await clearLocalDatabaseStorage();
    return { sale, pack };
  }

  test('that is damaged, foreign or of another version says so and changes nothing', async () => {
    const { sale, pack } = await packOfLostSale();
    const cases: [unknown, string][] = [
      [JSON.stringify(pack).slice(0, -9), 'Backup file is not valid JSON.'],
      [[], 'Backup file is empty or invalid.'],
      [{ ...pack, format: 'other' }, 'This file is not an Tavo POS pending-upload backup.'],
      [{ ...pack, formatVersion: 0 }, 'Unsupported backup version (0).'],
      [{ ...pack, queue: {} }, 'Backup is missing store or queue data.'],
      [{ ...pack, storeId: 'osu' }, 'This backup is for another store.'],
      [{ ...pack, queue: [...pack.queue, { ...pack.queue[0], id: 'x', payload: '{"cut' }] }, 'This backup is damaged'],
    ];
    for (const [file, error] of cases) {
      expect(await importFile(file)).toMatchObject({ ok: false, error: expect.stringContaining(error) });
    }
    // Looked at once after the last case, so a single row left behind by any of them would show.
    expect([await getRow('transactions', sale), await whatIsQueued()]).toEqual([null, []]);
  });

  test('from before a change of columns is taken once, without what has been changed since', async () => {
    const { sale, pack } = await packOfLostSale();
    // An unsent change to the product that the added entry is about. That entry has no payload
    // either, so it is left out under the plain word 'Product'.
    await queueChange('products', 'rice', { price: 2 }, { sync_status: 'failed' });
    const credit = { customer_id: 'ama', type: 'payment', amount_cents: 5 };
    // The spread keeps the old checksum though the queue has grown, which works because a picked
    // file is taken without it. The sale has a column that is not there here and an older spelling
    // of its payment method, and the ledger row belongs to another store. Hence one related row
    // goes in, not two.
    const file = {
      ...pack,
      queue: [...pack.queue, { id: 'old-price', entity_type: 'products', entity_id: 'rice', operation: 'update' }],
      related: {
        transactions: [{ ...pack.related.transactions![0], 'gone"; --': 1, payment_method: 'on-account' }],
        credit_transactions: [{ ...credit, id: 'foreign', store_id: 'osu' }],
      },
    };
    const queueInserted = pack.queue.length;
    expect(await importFile(file)).toMatchObject({ ok: true, queueInserted, relatedInserted: 1, leftOut: ['Product'] });
    expect(await getRow('transactions', sale)).toMatchObject({ payment_method: 'on_account' });
    // A second import finds the rows in place and adds none, whatever the first one has left out.
    expect(await importFile(file)).toMatchObject({ ok: true, queueInserted: 0, relatedInserted: 0 });
  });

  test('takes a payment off what a customer who is here owes, once', async () => {
    const owed = () =>
      db.first<{ id: string; cents: number }>(
        'SELECT id, credit_balance_cents AS cents FROM customers WHERE credit_balance_cents > 500 ORDER BY id LIMIT 1',
      );
    const { id, cents } = (await owed())!;
    const payment = { id: 'paid', customer_id: id, store_id: storeId, type: 'payment', amount_cents: -500 };
    const upload = { id: 'upload', entity_type: 'credit_transactions', entity_id: 'paid', operation: 'create' };
    const queue = [{ ...upload, payload: JSON.stringify(payment) }];
    const file = { ...(await buildRescuePack(storeId)), queue, related: { credit_transactions: [payment] } };
    // The first round inserts the payment and takes 500 off. The second inserts nothing, and the
    // balance must stay at cents - 500 instead of falling by another 500.
    for (const relatedInserted of [1, 0]) {
      expect(await importFile(file)).toMatchObject({ ok: true, relatedInserted });
      expect(await getRow('customers', id)).toMatchObject({ credit_balance_cents: cents - 500 });
    }
  });
});

test('a cloud copy that times out rests, so that the sales have the line to themselves', async () => {
  const timeout = new ApiError(TIMED_OUT_MESSAGE, undefined, undefined, undefined, API_ERROR_REASON.NETWORK_TIMEOUT);
  const put = vi.spyOn(apiClient, 'put').mockRejectedValue(timeout);
  // A new sale in each round gives both cycles something to write. The first upload times out, and
  // the second round comes well within the five minutes of rest, so it writes the device copy and
  // leaves the cloud alone.
  for (const _ of [1, 2]) {
    await till.sellRice();
    expect(await afterCycle()).toMatchObject({ skipped: false, cloudUploaded: false });
  }
  expect(await afterCycle()).toMatchObject({ skipped: true });
  // One call for two written backups is the proof: the second never tried the line.
  expect(put).toHaveBeenCalledOnce();
});

test("desktop: one outlet's unsent sale outlasts the program's data, also if another outlet is opened first", async () => {
  // Stands for the file in Documents. It lives outside the database and the page's storage, so it
  // outlasts startAnew below.
  let file: string | null = null;
  const host = {
    isDesktopHost: true,
    readPendingUploadsBackup: async () => ({ ok: true, contents: file }),
    async writePendingUploadsBackup(text: string) {
      file = text;
      return { ok: true };
    },
    async clearPendingUploadsBackup() {
      file = null;
      return { ok: true };
    },
  };
  vi.stubGlobal('desktopHostAPI', host);
  onTestFinished(() => void vi.unstubAllGlobals());
  till.device.setOnline(false);
  const [lost, unsent] = [await till.sellRice(), await whatIsQueued()];
  await afterCycle();

  // The program's data is gone and somebody signs in at the given outlet, while the variable above
  // keeps its contents.
  const startAnew = async (outlet: DemoOutletKey) => {
    await clearLocalDatabaseStorage();
    resetDevice(cloud.apiUrl);
    await signInAs('abena', outlet);
  };
  await startAnew('tafo');
  await triggerForegroundSync();
  // Gives the second outlet unsent work of its own, so its backups have something to write to the
  // same file.
  await queueChange('products', 'rice', { price: 1 }, { sync_status: 'failed', retry_policy_reason: 'needs_review' });
  // Two cycles, one for each letter.
  for (const _ of 'ab') await afterCycle();
  await db.run('DELETE FROM sync_queue');
  // Now the second outlet has nothing left and its backup is done with. The unsent sale of the
  // first must still be in the file after that.
  await afterCycle('success');

  await signInAs('abena', 'adum');
  // Offline, so the cloud can't be what brings the sale back.
  setNetworkOnline(false);
  await restoreIntoNewDatabase();
  expect((await whatIsQueued()).map(([id]) => id)).toEqual(unsent.map(([id]) => id));
  setNetworkOnline(true);
  await triggerForegroundSync();
  expect(await cloud.row('transactions', lost)).toBeDefined();
  // The sale has gone up by now, so an empty queue is no loss, and the file must not bring the
  // sale back a second time.
  await db.run('DELETE FROM sync_queue');
  await restoreIntoNewDatabase();
  expect(await whatIsQueued()).toEqual([]);
});
