// A till's backup brings back the sales that the cloud has yet to get. Of those that it has, it knows better.
import { expect, test } from 'vitest';
import { sharedDb } from '#db/connection.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { login } from '#services/auth/sign-in/login.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { rebuildDatabase } from '#services/support/repair/rebuild.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { signInAs } from '#tests/session.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AKUA, change, ledgerRow, sale } from '../../../../cloud/testing/operations.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { packOf, type QueueEntry, type RescuePack } from './pack.ts';
import { writeCloudCopy } from './places.ts';

const { cloud, storeId, sync } = useSyncedDevice('akosua');

/**
 * Each call makes a new queue id, so the entry never matches a row that is already in sync_queue;
 * `id` names the record instead. The payload is text, as the queue stores it.
 */
const queued = ({ entity_type, payload }: { entity_type: string; payload: object }, id: string) => ({
  id: newSyncUuid(),
  entity_type,
  entity_id: id,
  operation: 'create' as const,
  payload: JSON.stringify(payload),
  client_timestamp: nowIso(),
  created_at: nowIso(),
});

/** The cash to count, once a till that has lost its database has been given this backup. */
async function drawerAfter(...content: [queue: QueueEntry[], related: RescuePack['related']]): Promise<number> {
  // The copy has to be written before the rebuild, as the rows under test exist nowhere but in
  // this pack.
  await writeCloudCopy(await packOf(storeId, ...content));
  await rebuildDatabase();
  return toCount();
}

async function toCount(): Promise<number> {
  await signInAs('akosua');
  await downloadAndBootstrapStore(storeId);
  // What came back into the queue gets its chance to go up before the drawer is read, so the sum
  // includes what the cloud's answer changes.
  await triggerForegroundSync();
  const day = nowIso().slice(0, 10);
  return (await loadCashDrawer(storeId, day, day, 'UTC')).totalCents;
}

/** As the cloud notes it where an order of 1,600.00 was cut to 10.00. */
const CUT = { type: 'adjustment', cause: 'order_changed', amount_cents: 159_000, transaction_id: 'known' };

/** What somebody has left on a till alone stays there as it is, and is in no backup. */
const LEFT_HERE = { conflict_resolution: 'kept_here' };

// `id` is the sale that the pack's own row describes, `uploadId` the one that its queue sends. A
// unit costs 3,200, so the 50 and the 1 already in the cloud make 163,200. Only a sale unknown
// there adds its 1,000, for 164,200.
test.each<[string, string, string, cents: number, more?: object]>([
  ['that the cloud has yet to get counts', 'unsent', 'unsent', 160_000 + 3200 + 1000],
  ['that the cloud has does not', 'known', 'other', 160_000 + 3200],
  ['that the cloud has does not, also where it goes up once more', 'known', 'known', 160_000 + 3200],
  ['that the cloud has does not, though it was left here alone', 'known', 'known', 160_000 + 3200, LEFT_HERE],
])('what a backup says of a sale %s', async (_, id, uploadId, cents, more) => {
  const cashier = await cloud.signIn('akosua');
  await cashier.push(sale('known', 50, AKUA), sale('other', 1, AKUA));
  await sync();
  const [known] = await sharedDb.all<JsonRecord>("SELECT * FROM transactions WHERE id = 'known'");
  const money = { subtotal_cents: 1000, total_cents: 1000, total_amount_cents: 1000 };
  // Of another outlet, so that no download of this one would replace it.
  const metadata = JSON.stringify({ type: 'return', refundedBy: { cash: 160_000 } });
  const returned = { id: 'never', payment_ref: 'known', store_id: newSyncUuid(), total_cents: -160_000, metadata };
  // The high version is there to tempt: if the highest one won, "known" would count 1,000 in place
  // of 160,000. The second row is a cash refund of that whole sale with no queue entry, and must
  // not lower the sum in any case.
  const transactions = [
    { ...known, ...money, id, version: 1000, synced: 0, upload_intent: 1 },
    { ...known, ...returned, total_amount_cents: -160_000 },
  ];
  const waiting = { ...queued(sale(uploadId, 1, { ...AKUA, ...money }), uploadId), ...more };
  expect(await drawerAfter([waiting], { transactions })).toBe(cents);
});

// A payment is negative in the ledger and adds to the drawer. Two of 100 here make 160,200; with
// the second at her own outlet it is 160,100.
test.each([
  ['here', 200],
  ['at her own outlet', 100],
])('a backup changes no sale by what its cashier was paid %s', async (_, cents) => {
  const cashier = await cloud.signIn('akosua');
  await cashier.push(sale('known', 50, AKUA));
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', {
    storeName: 'Own',
    countryCode: 'GH',
  });
  await sync();
  const paid = (id: string, store_id: string) =>
    queued(ledgerRow('payment', -100, { id, store_id, tender: 'cash' }), id);
  // The expected cents also choose the outlet of the second payment.
  const queue = [paid('first', storeId), paid('second', cents > 100 ? storeId : store.id)];
  const entry = { store_id: storeId, ...AKUA, created_at: nowIso(), version: 1000, ...CUT };
  // These rows share their ids with the queued payments but claim to be cuts of the sale by
  // 159,000. If one were believed, the sale would count 1,000 instead of 160,000.
  const credit_transactions = [
    { ...entry, id: 'first' },
    { ...entry, id: 'second' },
  ];
  expect(await drawerAfter(queue, { credit_transactions })).toBe(160_000 + cents);
});

test('a refused change of a sale is under Review for the outlet that the cloud has read, and changes no cash', async () => {
  await (await cloud.signIn('akosua')).push(sale('known', 50, AKUA));
  await sync();
  const [known] = await sharedDb.all<JsonRecord>("SELECT * FROM transactions WHERE id = 'known'");
  const packed = queued(change('known', { fulfillment_status: 'packed', store_id: storeId }), 'known');
  // Cutting off the opening brace puts a second store_id in front: {"store_id":"other", and then
  // the original members, with the real outlet among them. JSON.parse keeps the last of the two,
  // SQLite reads the first.
  const namedTwice = {
    ...packed,
    operation: 'update' as const,
    payload: `{"store_id":"other",${packed.payload.slice(1)}`,
  };
  // The pack's row says 1,000 at a high version, yet the drawer stays at the 160,000 that the
  // cloud has.
  expect(await drawerAfter([namedTwice], { transactions: [{ ...known, total_cents: 1000, version: 1000 }] })).toBe(
    160_000,
  );
  // This is asked in SQL on purpose. Parsing the payload here would give the last store_id even if
  // both had been stored, and the test would pass without the import having written the payload
  // anew.
  const [waiting] = await sharedDb.all("SELECT payload ->> '$.store_id' AS outlet FROM sync_queue WHERE id = ?", [
    packed.id,
  ]);
  expect(waiting).toEqual({ outlet: storeId });
});

// Both ids are already in the cloud under the first outlet, and the pack claims them for her own
// with smaller amounts. The rows come from functions, so each is built when its test runs.
test.each<[string, () => PushedOperation]>([
  ['sale', () => sale('known', 1)],
  ['payment', () => ledgerRow('payment', -1, { id: 'paid' })],
])('a backup of the outlet that somebody runs herself takes no %s out of the drawer of another', async (_, rowOf) => {
  const cashier = await cloud.signIn('akosua');
  await cashier.push(sale('known', 50, AKUA), ledgerRow('payment', -50_000, { id: 'paid' }));
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', {
    storeName: 'Own',
    countryCode: 'GH',
  });
  await sync();
  const { entity_type, payload } = rowOf();
  const own = { entity_type, payload: { ...payload, store_id: store.id } };
  // A sale's payload nests its columns under `transaction`, while a ledger payload is flat
  // already. Spreading both gives a table row in either case, and store_id comes after them so
  // that her own outlet wins.
  const record: JsonRecord = { ...payload, ...asRecord(payload.transaction), store_id: store.id, created_at: nowIso() };
  const { phone, passcode } = DEMO_PEOPLE.akosua;
  await login(phone, passcode, store.id);
  await writeCloudCopy(await packOf(store.id, [queued(own, String(record.id))], { [entity_type]: [record] }));
  await rebuildDatabase();
  // The rebuilt database is filled for her own outlet first, and only then does toCount sign in at
  // the other and read its drawer.
  await login(phone, passcode, store.id);
  await downloadAndBootstrapStore(store.id);
  // That is the sale of 160,000 and the payment of 50,000. Had the backup moved the sale to her
  // own outlet, 50,000 would be left; had it moved the payment, 160,000.
  expect(await toCount()).toBe(210_000);
});
