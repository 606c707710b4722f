/*
 * Runs the housekeeping against a test database and checks what is deleted, what stays and when it
 * refuses. Before each test the device is reset, a session is set up, the last sync is put 23
 * hours back and one sale, 'settled', is stored that meets each condition for removal. A test then
 * adds rows that differ from it in one or two columns, so a row that wrongly goes or stays points
 * at the condition that broke. The storage snapshot and its texts are checked at the end against
 * the same data.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { DAY_MS, HOUR_MS, nowMs, toIso } from '#lib/time.ts';
import { writeLastSuccessfulSyncAt } from '#services/sync/pull/pull-cursor.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { queueChange } from '#tests/outbox.ts';
import { pretendSignedIn } from '#tests/session.ts';
import {
  formatBytes,
  formatCacheUsageLines,
  getDeviceStorageSnapshot,
  getDeviceStorageWarnings,
} from './device-storage.ts';
import { clearSyncedQueueNow, freeUpDeviceSpace } from './free-space.ts';

const db = useTestDatabase();
const ago = (ms: number) => toIso(nowMs() - ms);
/**
 * Sorted, because the query promises no order and the tests compare whole lists.
 */
const salesLeft = async () => (await db.all<{ id: string }>('SELECT id FROM transactions')).map(({ id }) => id).sort();

/**
 * Writes a transaction, its sale and one sale item under the same id. The overrides are kept apart
 * because the two tables are judged separately: ofSale changes just the sales row, ofTransaction
 * just the transactions row.
 */
async function sale(id: string, ofSale: object = {}, ofTransaction: object = {}) {
  // The defaults describe a removable sale: 200 days old against the 180 that are kept, sent and
  // paid.
  const both = { id, store_id: 'store-1', total_cents: 500, synced: 1, created_at: ago(200 * DAY_MS) } as const;
  await insertRow('transactions', { ...both, ...ofTransaction });
  await insertRow('sales', { ...both, placed_at: both.created_at, buyer_payment_status: 'paid', ...ofSale });
  await insertRow('sale_items', { id, sale_id: id });
}

beforeEach(async () => {
  resetDevice();
  await pretendSignedIn();
  // One hour inside the 24-hour limit, so freeing space is allowed unless a test moves this time
  // back.
  await writeLastSuccessfulSyncAt('store-1', ago(23 * HOUR_MS));
  await sale('settled');
});

test('freeing space takes only old sales that are sent, paid and handed over', async () => {
  // 100 of 500 cents are paid, so neither the payment status nor the amount clears it.
  await sale('debt', { buyer_payment_status: 'partially_paid', amount_paid_cents: 100 });
  await sale('held', { store_funds_status: 'in_escrow' });
  // Voiding doesn't release a sale whose payout failed: the check on the funds comes before the
  // one on the lifecycle.
  await sale('payout failed, then voided', { lifecycle_status: 'voided', store_funds_status: 'failed_payout' });
  await sale('elsewhere', {}, { store_id: 'osu' });
  await sale('packed', { fulfillment_status: 'packed' });
  // One day short of the 180.
  await sale('recent', {}, { created_at: ago(179 * DAY_MS) });
  await sale('unsent', {}, { synced: 0 });
  // Goes although it is unpaid, since an undone sale owes nothing. With 'settled' it makes the two
  // that are trimmed.
  await sale('voided', { buyer_payment_status: 'unpaid', lifecycle_status: 'voided' });
  expect(await freeUpDeviceSpace()).toMatchObject({ trimmedTransactions: 2, trimmedSales: 2 });
  expect(await salesLeft()).toEqual([
    'debt',
    'elsewhere',
    'held',
    'packed',
    'payout failed, then voided',
    'recent',
    'unsent',
  ]);
  // Nine sales were stored and two went, so seven items show that the items went along with their
  // sales.
  expect(await db.all('SELECT id FROM sale_items')).toHaveLength(7);
});

// Places are counted apart, and a null location is a place of its own. On the floor the 200-day
// movement stays because nothing newer exists there; in the depot the 150-day one goes because the
// 10-day one is newer.
test('freeing space drops stock movements of more than 90 days, but the newest of each product and place', async () => {
  const moved = (id: string, days: number, location_id: string | null = null) =>
    insertRow('inventory_adjustments', {
      id,
      product_id: 'rice',
      store_id: 'store-1',
      adjustment_type: 'sale',
      location_id,
      created_at: ago(days * DAY_MS),
    });
  await moved('old', 300);
  await moved('last on the floor', 200);
  await moved('old in the depot', 150, 'depot');
  await moved('recent in the depot', 10, 'depot');
  expect(await freeUpDeviceSpace()).toMatchObject({ trimmedMovements: 2 });
  const left = await db.all<{ id: string }>('SELECT id FROM inventory_adjustments ORDER BY id');
  expect(left.map(({ id }) => id)).toEqual(['last on the floor', 'recent in the depot']);
});

// Each row breaks one precondition, and the last column is a part of the message that proves which
// check refused. The sale must still be there afterwards.
test.each([
  ['an upload waits', () => queueChange('transactions', 'store-1:settled'), 'Sync first.'],
  ['the last sync is too old', () => writeLastSuccessfulSyncAt('store-1', ago(25 * HOUR_MS)), 'within 24 hours'],
])('no space is freed while %s', async (_, arrange, error) => {
  await arrange();
  await expect(freeUpDeviceSpace()).rejects.toThrow(error);
  expect(await salesLeft()).toEqual(['settled']);
});

test('clearing the sync queue leaves what is unsent', async () => {
  // Marked as synced one millisecond ago, so it lies before the time at which the queue is
  // cleared.
  await queueChange('products', 'sent', {}, { sync_status: 'synced', synced_at: ago(1) });
  await queueChange('products', 'unsent');
  expect(await clearSyncedQueueNow()).toBe(1);
  expect((await getDeviceStorageSnapshot()).syncQueue).toMatchObject({ pending: 1, synced: 0 });
});

test('the snapshot, and what is said about it', async () => {
  // Two sales in other stores, which the counts of 1 below must leave out.
  for (const store_id of ['osu', 'tafo']) await sale(`at ${store_id}`, { store_id }, { store_id });
  const snapshot = await getDeviceStorageSnapshot();
  expect(snapshot).toMatchObject({
    saleCount: 1,
    transactionCount: 1,
    dbBytesApprox: expect.any(Number),
    httpCacheMeasurable: false,
  });
  expect(formatCacheUsageLines({ ...snapshot, cdnCacheEntryCount: 12 })).toEqual([
    'ImageKit cache: 12 entries (opaque bytes not measurable)',
  ]);
  // The limits themselves are still fine: 2000 products and 200 MiB give no warning, one more of
  // each gives two.
  expect(getDeviceStorageWarnings({ productCount: 2000, dbBytesApprox: 209_715_200 })).toEqual([]);
  expect(getDeviceStorageWarnings({ productCount: 2001, dbBytesApprox: 209_715_201 })).toHaveLength(2);
  expect([1023, 1024, 1_048_576, null].map(formatBytes)).toEqual(['1023 B', '1.0 KB', '1.0 MB', 'Unknown']);
});
