import { expect, test } from 'vitest';
import { DAY_MS, nowMs, toIso } from '#lib/time.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { fetchOlderSales, salesAreHereSince } from './older-sales.ts';

const { db, cloud, storeId, newDevice } = useSyncedDevice();

const TABLES = [
  'transactions',
  'transaction_items',
  'sales',
  'sale_items',
  'sale_returns',
  'inventory_adjustments',
  'payment_allocations',
];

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
  expect(await salesAreHereSince(storeId)).toMatch(monthAgo.slice(0, 13));
  expect(await countSales(`placed_at < '${monthAgo}'`)).toBe(0);
  expect(await countSales()).toBeGreaterThan(50);

  await cloud.configure({ page_size: 100 });
  await cloud.addRule({ when: { path: '/sync/pull' }, skip: 3, times: 1, do: { drop: 'after' } });
  await expect(fetchOlderSales()).rejects.toThrow();
  const halfway = await salesAreHereSince(storeId);
  expect(await countSales(`placed_at < '${monthAgo}'`)).toBeGreaterThan(100);
  expect(await countSales(`placed_at < '${halfway}'`)).toBe(0);
  await fetchOlderSales();
  expect(await salesAreHereSince(storeId)).toBeNull();
  const arrived = await readSales();

  await downloadAndBootstrapStore(storeId, { force: true });
  expect(await salesAreHereSince(storeId)).toBeNull();
  expect(arrived).toEqual(await readSales());
});
