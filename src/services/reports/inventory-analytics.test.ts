/*
 * Checks the stock reports against rows written for December 2026: which adjustments fall in the
 * period, and how they add up by kind. The first test covers the edges of the month and the sales,
 * the second warehouse goods and a count with its correction.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { getInventoryMovements, getStockMovementSummary, inventoryReportPeriod } from './inventory-analytics.ts';

useTestDatabase();
const december = { storeId: 'adum', ...inventoryReportPeriod('lastMonth', new Date(2027, 0, 15)) };
/**
 * In local time, like the period itself; day 32 of December rolls over to 1 January.
 */
const at = (day: number, hour = 12) => new Date(2026, 11, day, hour).toISOString();

test('the movements of last month, seen from January', async () => {
  const moves = [
    ['sale', -3, at(1, 0)],
    ['sale', 1, at(31, 23)],
    ['damage', -2, at(9)],
    ['sale', -50, at(32, 0)],
  ] as const;
  for (const [adjustment_type, quantity_change, created_at] of moves)
    await insertRow('inventory_adjustments', {
      id: created_at,
      store_id: 'adum',
      product_id: 'rice',
      adjustment_type,
      quantity_change,
      created_at,
    });
  // The 1 that came back on a sale is an addition and also adds to the sales by its size, 3 + 1 =
  // 4. The net is -3 + 1 - 2 = -4. The -50 lies on the first instant of January and stays out.
  expect(await getStockMovementSummary(december)).toMatchObject({
    total_additions: 1,
    total_removals: 2,
    total_sales: 4,
    net_change: -4,
  });
});

test("deliveries, one change a count, and no warehouse's goods", async () => {
  await insertRow('inventory_locations', { id: 'depot', merchant_id: 'm', location_type: 'warehouse' });
  await insertRow('inventory_locations', { id: 'shop', store_id: 'adum', code: 'floor' });
  const row = { store_id: 'adum', product_id: 'rice', created_at: at(9) };
  const delivery = { ...row, adjustment_type: 'received', reference_type: 'consignment', quantity_change: 24 };
  const count = { ...row, reference_type: 'count', reference_id: 'sheet' };
  for (const each of [
    { ...delivery, id: 'to-floor', location_id: 'shop' },
    { ...delivery, id: 'to-depot', location_id: 'depot' },
    { ...count, id: 'counted', adjustment_type: 'manual', quantity_change: -3 },
    { ...count, id: 'corrected', adjustment_type: 'correction', quantity_change: 2 },
  ])
    await insertRow('inventory_adjustments', each);
  // The count's -3 and its correction of 2 are one change of -1, so additions stay 24 rather than
  // 26, and the net is 24 - 1 = 23. The depot's 24 is left out although its row names the store.
  expect(await getStockMovementSummary(december)).toMatchObject({
    total_consignments: 24,
    total_additions: 24,
    total_removals: 1,
    net_change: 23,
  });
  expect((await getInventoryMovements(december)).map((move) => move.quantity_change).sort()).toEqual([-1, 24]);
});
