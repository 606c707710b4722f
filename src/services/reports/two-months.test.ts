/*
 * Compares the figures of this month and the last between a synced device and the library, then
 * checks that all this trade has left the stock where the demo goods list puts it.
 */
import { expect, test } from 'vitest';
import { previousTillBusinessRange, tillBusinessRange } from '#lib/calendar/index.ts';
import { expectLibraryToAgree } from '#tests/library-agreement.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_GOODS } from '../../../cloud/demo/goods.ts';

const ZONE = 'Africa/Accra';

const { cloud, db, storeId, sync } = useSyncedDevice('abena', 'adum', 'trading');

test('two months of trade read the same on the device and in the library, and leave the shelves as they are', async () => {
  // The download holds a month; older sales follow.
  await sync();
  for (const { start, end } of [tillBusinessRange('thisMonth', ZONE), previousTillBusinessRange('thisMonth', ZONE)])
    await expectLibraryToAgree(storeId, start, end);

  const sold = await db.first<{ sales: number }>('SELECT count(*) AS sales FROM sales');
  // Two empty reports would agree as well, so there must be enough sales for the comparison to
  // mean something.
  expect(sold!.sales).toBeGreaterThan(250);
  const shelves = await db.all<{ sku: string; quantity: number }>(
    'SELECT sku, quantity FROM inventory JOIN products ON products.id = product_id WHERE inventory.store_id = ?',
    [storeId],
  );
  // Keyed by sku, the comparison ignores row order but fails on a product that either side lacks.
  expect(Object.fromEntries(shelves.map(({ sku, quantity }) => [sku, quantity]))).toEqual(
    Object.fromEntries(DEMO_GOODS.map(({ sku, stock }) => [sku, stock])),
  );
  // A shelf can end right after dipping below zero, so each adjustment is checked too.
  expect((await cloud.rows('inventory_adjustments')).filter(({ quantity_after }) => quantity_after < 0)).toEqual([]);
});
