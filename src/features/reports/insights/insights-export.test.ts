/*
 * Checks the CSV of each insights tab by its file name and first row of data.
 */
import { expect, test } from 'vitest';
import { type Insights, insightsCsv } from './insights-export.ts';

/**
 * Two sales, one of a box and one of a box and a piece, which is why the quantity is 3 and the
 * text '2 boxes · 1 pcs'.
 */
const sold = {
  units: ['[["box",1]]', '[["box",1],["pcs",1]]'],
  shelf_label_name: null,
  total_revenue_cents: 2469,
  total_quantity_sold: 3,
  total_transactions: 2,
};
const period = { startDate: '2026-02-01T00:00:00.000Z', endDate: '2026-02-28T23:59:59.999Z' };
/**
 * The comma in the name shows that cells are quoted, the nulls give empty cells, and the average
 * of 1234.5 has to come out as 1235.
 */
const rows = {
  products: [{ ...sold, product_name: 'Gari, loose', last_sold_at: null }],
  categories: [{ ...sold, product_count: 1 }],
  daily: [
    {
      date: '2026-02-05',
      total_revenue_cents: 2469,
      transaction_count: 2,
      items_sold: 3,
      sold: '2 boxes · 1 pcs',
      average_transaction_cents: 1234.5,
    },
  ],
};

test.each([
  ['products', 'top_products', '"Gari, loose","","2469","3","2","","2 boxes · 1 pcs"'],
  ['categories', 'category_performance', '"Uncategorized","2469","3","2","1","2 boxes · 1 pcs"'],
  ['daily', 'daily_sales', '"2026-02-05","2469","2","3","1235","2 boxes · 1 pcs"'],
] as const)('the %s tab is saved under its period, in whole cents', (tab, name, line) => {
  const { fileName, content } = insightsCsv({ period, tab, rows: rows[tab] } as Insights);
  expect([fileName, content.split('\n')[1]]).toEqual([`${name}_2026-02-01_2026-02-28.csv`, line]);
});
