/*
 * Checks the product, category and daily sales summaries against rows put into a test database.
 * One test mixes old and new sales tables with a void and a short supply; the other places sales
 * on either side of midnight in several time zones.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { inventoryReportPeriod } from './inventory-analytics.ts';
import { getCategoryPerformance, getDailySalesSummary, getProductPerformance } from './sales-insights.ts';

useTestDatabase();
/**
 * Months count from 0 in Date, so the report is asked for on 15 January 2027 and "last month" is
 * December 2026.
 */
const december = { storeId: 'adum', ...inventoryReportPeriod('lastMonth', new Date(2027, 0, 15)) };
const at = (day: number, hour = 12) => new Date(2026, 11, day, hour).toISOString();

test('a sale that stands in both tables counts once, a void and goods that were not supplied not at all', async () => {
  const line = { product_id: 'rice', product_name: 'Rice', quantity: 2, subtotal_cents: 500 };
  // Each id doubles as the payment status, which is what makes "cancelled" the void. "old" stays
  // in the old table alone, while "both" gets its second copy below.
  for (const id of ['both', 'old', 'cancelled']) {
    await insertRow('transactions', { id, store_id: 'adum', total_cents: 500, payment_status: id, created_at: at(9) });
    await insertRow('transaction_items', { id, transaction_id: id, ...line });
  }
  await insertRow('sales', { id: 'both', store_id: 'adum', total_cents: 500, placed_at: at(9) });
  await insertRow('sale_items', { id: 'both', sale_id: 'both', ...line });
  const short = { id: 'short', store_id: 'adum', total_cents: 500, short_supply_goods_cents: 500, placed_at: at(10) };
  await insertRow('sales', short);
  await insertRow('sale_items', { id: 'short', sale_id: 'short', ...line, unavailable_selected_quantity: 2 });

  // "both" and "old" give 2 x 500 cents and 2 x 2 pieces. Counting the copy or the void as well
  // would make it 1500 and 6.
  const sold = { total_revenue_cents: 1000, total_quantity_sold: 4, total_transactions: 2 };
  expect(await getProductPerformance(december)).toMatchObject([{ ...sold, product_name: 'Rice', last_sold_at: at(9) }]);
  expect(await getCategoryPerformance(december)).toMatchObject([{ ...sold, product_count: 1 }]);
  expect(await getDailySalesSummary(december)).toMatchObject([
    { date: '2026-12-10', total_revenue_cents: 0 },
    { date: '2026-12-09', transaction_count: 2, average_transaction_cents: 500 },
  ]);
});

// Each pair is the last minute of the 8th and the first of the 9th. New York's midnight is 05:00
// UTC in December but 04:00 on 9 March, the clocks having changed on the 8th, so the offset at the
// period's start cannot serve for every day.
test.each([
  ['America/New_York', '2026-12-01T05:00:00.000Z', ['2026-12-09T04:59:00.000Z', '2026-12-09T05:00:00.000Z']],
  ['America/New_York', '2026-03-01T05:00:00.000Z', ['2026-03-09T03:59:00.000Z', '2026-03-09T04:00:00.000Z']],
  ['Asia/Kolkata', '2026-12-01T00:00:00.000Z', ['2026-12-08T18:29:00.000Z', '2026-12-08T18:30:00.000Z']],
])(
  'a day in %s from %s begins at its own midnight, also after the clocks have changed',
  async (timezone, startDate, times) => {
    await insertRow('store_settings', { store_id: 'adum', timezone });
    for (const placed_at of times) {
      await insertRow('sales', { id: placed_at, store_id: 'adum', total_cents: 500, placed_at });
      await insertRow('sale_items', {
        id: placed_at,
        sale_id: placed_at,
        product_name: 'Rice',
        quantity: 1,
        subtotal_cents: 500,
      });
    }
    const daily = await getDailySalesSummary({ storeId: 'adum', startDate, endDate: '2026-12-31T23:59:59.999Z' });
    const month = startDate.slice(0, 7);
    // Newest day first, with one sale each; a wrong midnight would put both on the same day.
    expect(daily).toMatchObject(
      [`${month}-09`, `${month}-08`].map((date) => ({ date, transaction_count: 1, items_sold: 1 })),
    );
  },
);
