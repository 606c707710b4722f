import { expect } from 'vitest';
import { withLocalDb } from '#db/connection.ts';
import { listBusinessDates } from '#lib/calendar/index.ts';
import { sumBy } from '#lib/values.ts';
import { listCommercialSales } from '#services/reports/commercial-sales.ts';
import { fetchMerchantReportData } from '#services/reports/library/api.ts';
import { computeDayClose } from '#services/reports/till/day-close.ts';
import { listCategorySales, listTopCustomers } from '#services/reports/till/sales-breakdowns.ts';
import { listStockOnHand } from '#services/reports/till/stock-reports.ts';
import { loadTaxReport } from '#services/reports/till/tax-report.ts';
import { buildCollectionsCsv } from '#services/reports/till/till-csv.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';

export const sumOfColumn = (csv: string, column: number): number =>
  sumBy(csv.split('\n').slice(1), (line) => Number(JSON.parse(`[${line}]`)[column]));

/** The cloud's reports of these days must say what the device's own do. */
export async function expectLibraryToAgree(storeId: string, from: string, to: string): Promise<void> {
  const store = await withLocalDb((db) =>
    db.first<{ merchant_id: string }>('SELECT merchant_id FROM stores WHERE id = ?', [storeId]),
  );
  const report = (id: string) => fetchMerchantReportData(store!.merchant_id, id, { store_id: storeId, from, to });
  const amounts = async (id: string) => (await report(id)).rows.map((row) => row.net_merchandise_cents);
  const net = (rows: { netCents: number }[]) => rows.map((row) => row.netCents);
  const close = computeDayClose(await listCommercialSales(storeId, from, to), null, listBusinessDates(from, to));

  expect((await report('daily_summary')).kpis).toEqual({
    net_merchandise_cents: close.netCents,
    visit_count: close.txCount,
    basket_cents: close.basketCents,
    returns_cents: close.returnCents,
    discounts_cents: close.discountCents,
  });
  expect((await report('pivot_builder')).totals.net_merchandise_cents).toBe(close.netCents);
  expect(await amounts('payment_mix')).toEqual(close.tender.map(({ cents }) => cents));
  expect(await amounts('sales_by_cashier')).toEqual(net(close.cashiers));
  expect(await amounts('top_customers')).toEqual(net(await listTopCustomers(storeId, from, to)));
  const categories = net(await listCategorySales(storeId, from, to));
  expect(await amounts('category_sales')).toEqual(categories);
  expect((await report('product_sales')).totals.net_merchandise_cents).toBe(sumBy(categories, Number));
  const sold = sumBy(close.tender, ({ cents }) => cents);
  expect((await report('funds_status')).totals.amount_cents).toBe(sold);
  const tax = await loadTaxReport(storeId, { from: `${from}T00:00:00.000Z`, to: `${to}T23:59:59.999Z` });
  expect((await report('tax_report')).totals.net_cents).toBe(sumBy(net(tax), Number));
  expect((await report('debtors')).totals.outstanding_cents).toBe(
    sumOfColumn(buildCollectionsCsv(await listCollectionsDue(storeId)), 1),
  );
  expect((await report('stock_on_hand')).totals.estimated_cost_value_cents).toBe(
    sumBy(await listStockOnHand(storeId), (row) => row.costValueCents),
  );
}
