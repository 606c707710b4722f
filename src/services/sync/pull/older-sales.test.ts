/*
 * Runs a till's download and the paged copy of older sales against a simulated cloud, breaking the
 * line at chosen points. The first test loses a pull partway, checks that the stored boundary
 * agrees with the rows present, then compares the finished copy with a forced whole download. The
 * second cuts two bootstrap answers and checks the offsets from which the copy resumes. Both use
 * the handles of one useSyncedDevice call, and each starts its own device.
 */
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { fetchOlderSales, salesAreHereSince } from './older-sales.ts';

const { db, cloud, storeId, newDevice, sync } = useSyncedDevice();

const TABLES = [
  'transactions',
  'transaction_items',
  'sales',
  'sale_items',
  'sale_returns',
  'inventory_adjustments',
  'payment_allocations',
];

/**
 * Ordering by id lets two reads be compared whatever order the rows were written in.
 */
async function readSales() {
  const read = async (table: string) => [table, await db.all(`SELECT * FROM ${table} ORDER BY id`)] as const;
  return Object.fromEntries(await Promise.all(TABLES.map(read)));
}

const countSales = async (where = 'TRUE') =>
  (await db.first<{ count: number }>(`SELECT count(*) AS count FROM sales WHERE ${where}`))!.count;

test('a new till gets the last month at once, the rest behind it, and keeps what came before the line broke', async () => {
  cloud.grow({ sales: 340, days: 170 });
  await newDevice();
  const monthAgo = toIso(nowMs() - 31 * DAY_MS);
  // Thirteen characters of an ISO time reach to the hour, as in 2024-05-01T09, so minutes and
  // seconds don't count.
  expect(await salesAreHereSince(storeId)).toMatch(monthAgo.slice(0, 13));
  expect(await countSales(`placed_at < '${monthAgo}'`)).toBe(0);
  expect(await countSales()).toBeGreaterThan(50);

  await cloud.configure({ page_size: 100 });
  await cloud.addRule({ when: { path: '/sync/pull' }, skip: 3, times: 1, do: { drop: 'after' } });
  await expect(fetchOlderSales()).rejects.toThrow();
  const halfway = await salesAreHereSince(storeId);
  expect(await countSales(`placed_at < '${monthAgo}'`)).toBeGreaterThan(100);
  // Pages come newest first, so nothing older than the boundary may be here yet.
  expect(await countSales(`placed_at < '${halfway}'`)).toBe(0);
  await fetchOlderSales();
  expect(await salesAreHereSince(storeId)).toBeNull();
  const arrived = await readSales();

  await downloadAndBootstrapStore(storeId, { force: true });
  expect(await salesAreHereSince(storeId)).toBeNull();
  expect(arrived).toEqual(await readSales());
});

test('a first download goes on where the line broke, and what was done meanwhile follows', async () => {
  cloud.grow({ sales: 60, days: 20 });
  const sales = await cloud.rows('sales');
  const cutAfter = (path: string, cut: number) => cloud.addRule({ when: { path }, do: { cut } });
  await Promise.all([cutAfter('/stores/*/bootstrap', 300_000), cutAfter('/stores/*/bootstrap/rest', 50_000)]);
  const device = newDevice();
  // Waiting for the resumed request puts the new customer in the middle of the download, so only
  // the later sync may bring it.
  await expect.poll(() => cloud.requests('/stores/*/bootstrap/rest')).toHaveLength(1);
  await cloud.change('customers', 'create', { id: 'late', store_id: storeId, name: 'Ama' });
  await device;
  const rest = await cloud.requests('/stores/*/bootstrap/rest');
  // The second offset is the first plus the next cut: 300000 + 50000 = 350000.
  expect(rest.map(({ query }) => query.after)).toEqual(['300000', '350000']);
  expect(await countSales()).toBe(sales.filter(({ store_id }) => store_id === storeId).length);
  expect(await getRow('customers', 'late')).toBeNull();
  await sync();
  expect(await getRow('customers', 'late')).toMatchObject({ name: 'Ama' });
});
