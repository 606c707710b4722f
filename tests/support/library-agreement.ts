/*
 * Holds the cloud's reports against the figures that the device works out from its own database,
 * for one outlet and a range of days. The device's sales are summed into a day close, which is the
 * yardstick for most of the checks; the others use the device's own lists of customers,
 * categories, taxes, debts and stock. Later checks compare the cloud's reports with one another.
 * The first mismatch throws and ends the run, so both sides must hold the same sales beforehand.
 */
import { expect } from 'vitest';
import { withLocalDb } from '#db/connection.ts';
import { listBusinessDates } from '#lib/calendar/index.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { sumBy } from '#lib/values.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { apiFetch } from '#services/cloud/transport.ts';
import { sumCommercialSales } from '#services/reports/commercial-sales.ts';
import { fetchMerchantReportData, type ReportData } from '#services/reports/library/api.ts';
import { computeDayClose } from '#services/reports/till/day-close.ts';
import { buildConcessionsCsv, listConcessions } from '#services/reports/till/returns-discounts.ts';
import {
  bucketSalesByHour,
  listCategorySales,
  listHourlySalePoints,
  listTopCustomers,
} from '#services/reports/till/sales-breakdowns.ts';
import { listStockOnHand } from '#services/reports/till/stock-reports.ts';
import { loadTaxReport } from '#services/reports/till/tax-report.ts';
import { buildCollectionsCsv } from '#services/reports/till/till-csv.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';

/**
 * Skips the title line and reads every other line as a JSON array, so texts must be quoted as JSON
 * would have them. Columns count from 0: for `"Ann",250` column 1 gives 250.
 */
export const sumOfColumn = (csv: string, column: number): number =>
  sumBy(csv.split('\n').slice(1), (line) => Number(JSON.parse(`[${line}]`)[column]));

/** A report of one outlet's days, as the cloud reckons it. */
export async function readLibrary(id: string, storeId: string, from: string, to: string): Promise<ReportData> {
  // The cloud is asked by merchant, which the device looks up from its own row of the outlet. An
  // outlet that isn't in the local database makes this throw.
  const store = await withLocalDb((db) =>
    db.first<{ merchant_id: string }>('SELECT merchant_id FROM stores WHERE id = ?', [storeId]),
  );
  return fetchMerchantReportData(store!.merchant_id, id, { store_id: storeId, from, to });
}

/** What the file of all sales comes to, without those that were called off. */
async function readSalesFile(storeId: string, from: string, to: string) {
  const path = withQuery('/analytics/export/sales', { store_id: storeId, start_date: from, end_date: to });
  const headers = { Authorization: `Bearer ${await secureStorage.getAuthToken()}` };
  const [titles, ...lines] = (await (await apiFetch(API_BASE_URL + path, { headers })).text())
    .split('\n')
    .map((line): string[] => JSON.parse(`[${line}]`));
  // Columns are found by title, so their order in the file doesn't matter. A title that is not
  // there gives an empty text, which adds up as 0.
  const cell = (line: string[], title: string) => line[titles!.indexOf(title)] ?? '';
  const counted = lines.filter((line) => !NEVER_COUNTED.includes(cell(line, 'lifecycle_status')));
  // The file is fetched once, and the function handed back can then add up one column after
  // another.
  return (title: string) => sumBy(counted, (line) => Number(cell(line, title)));
}

/** The cloud's reports of these days must say what the device's own do. */
export async function expectLibraryToAgree(storeId: string, from: string, to: string): Promise<void> {
  const report = (id: string) => readLibrary(id, storeId, from, to);
  /** A report without a line adds up nothing. */
  const total = async (id: string, field: string) => (await report(id)).totals[field] ?? 0;
  // The rows keep the order of the report, so the checks built on this compare the ranking as well
  // as the amounts.
  const amounts = async (id: string) => (await report(id)).rows.map((row) => row.net_merchandise_cents);
  const net = (rows: { netCents: number }[]) => rows.map((row) => row.netCents);
  const sales = await sumCommercialSales(storeId, from, to, null);
  const close = computeDayClose(sales, null, listBusinessDates(from, to));

  // The close under the cloud's field names. The daily summary, the comparison of outlets and the
  // dashboard are all measured against it.
  const ofTheClose = {
    net_merchandise_cents: close.netCents,
    visit_count: close.txCount,
    basket_cents: close.basketCents,
    returns_cents: close.returnCents,
    discounts_cents: close.discountCents,
  };
  expect((await report('daily_summary')).kpis).toEqual(ofTheClose);
  // Exactly one row may come back, as one outlet was asked for, but it may carry more fields than
  // these.
  expect((await report('outlet_compare')).rows).toMatchObject([ofTheClose]);
  expect(await total('pivot_builder', 'net_merchandise_cents')).toBe(close.netCents);
  expect(await amounts('payment_mix')).toEqual(close.tender.map(({ cents }) => cents));
  expect(await amounts('sales_by_cashier')).toEqual(net(close.cashiers));
  expect(await amounts('top_customers')).toEqual(net(await listTopCustomers(storeId, from, to)));
  const categories = net(await listCategorySales(storeId, from, to));
  expect(await amounts('category_sales')).toEqual(categories);
  expect(await total('product_sales', 'net_merchandise_cents')).toBe(sumBy(categories, Number));
  // What all tenders took together. The funds and the channels are each split in another way, yet
  // must come to the same sum.
  const sold = sumBy(close.tender, ({ cents }) => cents);
  expect(await total('funds_status', 'amount_cents')).toBe(sold);
  // This report takes moments instead of days, so the range runs from the first millisecond of
  // `from` to the last of `to`, in UTC.
  const tax = await loadTaxReport(storeId, { from: `${from}T00:00:00.000Z`, to: `${to}T23:59:59.999Z` });
  expect(await total('tax_report', 'net_cents')).toBe(sumBy(net(tax), Number));
  expect(await total('debtors', 'outstanding_cents')).toBe(
    sumOfColumn(buildCollectionsCsv(await listCollectionsDue(storeId)), 1),
  );
  // The device's hours without a ticket are dropped before comparing, as the cloud's rows are
  // expected to cover only hours with sales.
  const hours = bucketSalesByHour(await listHourlySalePoints(storeId, from, to), close.timezone);
  expect((await report('sales_by_hour')).rows.map((row) => [row.net_merchandise_cents, row.visit_count])).toEqual(
    hours.filter(({ tickets }) => tickets > 0).map(({ netCents, tickets }) => [netCents, tickets]),
  );
  expect(await total('channel_mix', 'net_merchandise_cents')).toBe(sold);
  expect(await total('channel_mix', 'visit_count')).toBe(close.txCount);
  const concessions = listConcessions(sales, close);
  // Returns and discounts stand in one list, told apart by `kind`; a row of the other kind counts
  // as 0.
  const givenAway = (kind: string) => sumBy(concessions, (row) => (row.kind === kind ? row.cents : 0));
  expect(await total('returns_discounts', 'returns_cents')).toBe(givenAway('Return'));
  expect(await total('returns_discounts', 'discounts_cents')).toBe(givenAway('Discount'));
  const sumOf = await readSalesFile(storeId, from, to);
  expect(['total_cents', 'tax_cents', 'discount_cents'].map(sumOf)).toEqual([
    close.netCents,
    close.taxCents,
    close.discountCents,
  ]);
  // Column 6 holds the amounts of both kinds, hence the sum of the two.
  expect(sumOfColumn(buildConcessionsCsv(concessions, false), 6)).toBe(close.returnCents + close.discountCents);

  const [customers, debtors] = [await report('top_customers'), await report('debtors')];
  const buyers = (await report('institution_book')).rows;
  // Without a buyer the loop below would check nothing and still pass.
  expect(buyers.length).toBeGreaterThan(0);
  for (const { customer_id, ...buyer } of buyers) {
    const own = ({ rows }: ReportData) => rows.find((row) => row.customer_id === customer_id);
    // A buyer who bought nothing in these days, or owes nothing, may have no row in the other
    // reports and is then expected to show 0.
    const { net_merchandise_cents = 0, visit_count = 0 } = own(customers) ?? {};
    const { outstanding_cents = 0 } = own(debtors) ?? {};
    expect(buyer).toMatchObject({ net_merchandise_cents, visit_count, outstanding_cents });
  }
  const costs = (await report('cogs_estimated')).rows;
  // Quantities may be fractions, whose sums can differ in the last digits by the order of adding,
  // so they need only be close.
  expect(sumBy(costs, (row) => Number(row.quantity))).toBeCloseTo(Number(await total('pivot_builder', 'units')));

  // The rankings are lists taken from other reports, so they are split off and the remaining
  // figures can be compared exactly.
  const { rankings, ...glance } = (await report('command_dashboard')).kpis;
  expect(glance).toEqual({ ...ofTheClose, outstanding: debtors.totals.outstanding_cents });
  // Only the products are cut, to the first five; the other rankings must match their whole
  // report.
  expect(rankings).toMatchObject({
    outlets: (await report('outlet_compare')).rows,
    products: (await report('product_sales')).rows.slice(0, 5),
    categories: (await report('category_sales')).rows,
    tenders: (await report('payment_mix')).rows,
    channels: (await report('channel_mix')).rows,
  });

  expect(await total('stock_on_hand', 'estimated_cost_value_cents')).toBe(
    sumBy(await listStockOnHand(storeId), (row) => row.costValueCents),
  );
}
