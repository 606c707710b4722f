/*
 * Turns the rows of one insights tab into a CSV, given as a file name and its content. The tab's
 * name tells which type the rows have and so which columns are written, while a shared helper puts
 * the period into the file name. Amounts stay in cents.
 */
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import {
  type CategoryPerformance,
  type DailySales,
  type ProductPerformance,
  soldIn,
} from '#services/reports/sales-insights.ts';
import { UNCATEGORIZED } from '#services/reports/till/sales-breakdowns.ts';

/** What one tab shows. */
export type Insights = { period: { startDate: string; endDate: string } } & (
  | { tab: 'products'; rows: ProductPerformance[] }
  | { tab: 'categories'; rows: CategoryPerformance[] }
  | { tab: 'daily'; rows: DailySales[] }
);

/**
 * Taken from the union, so a tab added there is known here at once. It also needs a branch below,
 * as whatever is neither products nor categories is written as days.
 */
export type InsightsTab = Insights['tab'];

/**
 * Tab and rows stay together in one object, so that a check of the tab also narrows the type of
 * the rows.
 */
export function insightsCsv({ period, ...insights }: Insights) {
  // Only the first ten characters of each date are kept: 2026-02-28T23:59:59.999Z becomes
  // 2026-02-28.
  const file = (name: string, ...table: Parameters<typeof buildCsv>) => ({
    fileName: `${name}_${period.startDate.slice(0, 10)}_${period.endDate.slice(0, 10)}.csv`,
    content: buildCsv(...table),
  });
  // A product without a shelf label gets an empty cell here, unlike the categories, where the
  // missing label is the row's own name and is written out as uncategorized.
  if (insights.tab === 'products') {
    return file(
      'top_products',
      ['product', 'shelf_label', 'revenue_cents', 'qty_sold', 'orders', 'last_sold_at', 'qty_by_unit'],
      insights.rows.map((row) => [
        spreadsheetText(row.product_name),
        spreadsheetText(row.shelf_label_name),
        row.total_revenue_cents,
        row.total_quantity_sold,
        row.total_transactions,
        row.last_sold_at,
        soldIn(row),
      ]),
    );
  }
  if (insights.tab === 'categories') {
    return file(
      'category_performance',
      ['category', 'revenue_cents', 'qty_sold', 'transactions', 'products', 'qty_by_unit'],
      insights.rows.map((row) => [
        spreadsheetText(row.shelf_label_name ?? UNCATEGORIZED),
        row.total_revenue_cents,
        row.total_quantity_sold,
        row.total_transactions,
        row.product_count,
        soldIn(row),
      ]),
    );
  }
  // An average can fall between two cents and is rounded to a whole one. The units arrive as
  // finished text in row.sold, so soldIn is not called.
  return file(
    'daily_sales',
    ['date', 'revenue_cents', 'orders', 'items_sold', 'avg_ticket_cents', 'items_by_unit'],
    insights.rows.map((row) => [
      row.date,
      row.total_revenue_cents,
      row.transaction_count,
      row.items_sold,
      Math.round(row.average_transaction_cents),
      row.sold,
    ]),
  );
}
