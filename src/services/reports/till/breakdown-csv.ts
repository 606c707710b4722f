// The CSV files of the reports that rank categories, hours, customers and stock. Money is in cents.
import { buildCsv, type CsvValue, spreadsheetText } from '#lib/csv.ts';
import { averageCents } from '#lib/money.ts';
import type { StockStatus } from '#lib/trade/goods/stock-status.ts';
import { sumBy } from '#lib/values.ts';
import { formatStockStatusLabel } from '#services/inventory/stock-status.ts';
import type { CategorySales, HourBucket, TopCustomer } from './sales-breakdowns.ts';
import type { CategoryRollup, SlowStock, StockOnHand, StockValuation } from './stock-reports.ts';

/**
 * The whole that the shares of a file are taken from, so it needs all the rows that are written.
 */
export const netOfRows = (rows: readonly { netCents: number }[]): number => sumBy(rows, (row) => row.netCents);

/** A whole percent; null when there is nothing to share. */
export const sharePercent = (part: number, whole: number): number | null =>
  whole > 0 ? Math.round((part / whole) * 100) : null;

/**
 * Each share is rounded by itself, so they need not make 100: three equal categories get 33 each.
 * With a net of zero or less there is no share, and 0 is written.
 */
export function buildCategoryCsv(rows: readonly CategorySales[]): string {
  const total = netOfRows(rows);
  return buildCsv(
    ['category', 'qty_sold', 'net_cents', 'tickets', 'share_pct', 'qty_by_unit'],
    rows.map(({ category, qty, sold, netCents, tickets }) => [
      spreadsheetText(category),
      Math.round(qty),
      netCents,
      tickets,
      sharePercent(netCents, total) ?? 0,
      sold,
    ]),
  );
}

export function buildHourCsv(rows: readonly HourBucket[]): string {
  const total = netOfRows(rows);
  return buildCsv(
    ['hour', 'net_cents', 'tickets', 'share_pct'],
    rows.map(({ label, netCents, tickets }) => [label, netCents, tickets, sharePercent(netCents, total) ?? 0]),
  );
}

/**
 * The rank is the place in `rows`, so they must come sorted.
 */
export const buildTopCustomersCsv = (rows: readonly TopCustomer[]): string =>
  buildCsv(
    ['rank', 'customer', 'visits', 'net_cents', 'avg_basket_cents', 'last_visit'],
    rows.map(({ name, visits, netCents, lastAt }, index) => [
      index + 1,
      spreadsheetText(name),
      visits,
      netCents,
      averageCents(netCents, visits),
      lastAt,
    ]),
  );

/**
 * Goes by header name: "cost" anywhere, or a name that starts with dead_value or share_pct. In the
 * stock files a share is one of cost value, so it would give costs away. A new column that tells
 * costs must match this, or it is shown to everyone.
 */
const COST_COLUMN = /cost|^dead_value|^share_pct/;

/** Without the columns that tell what goods cost, for those who do not see it. */
function stockCsv(headers: string[], rows: CsvValue[][], seesCost: boolean): string {
  // Cells are matched to headers by position, so each row must have its cells in the order of the
  // headers. Headers and rows pass through the same filter and stay aligned.
  const shown = <T>(cells: T[]) => cells.filter((_, index) => seesCost || !COST_COLUMN.test(headers[index] ?? ''));
  return buildCsv(shown(headers), rows.map(shown));
}

const productCells = (row: SlowStock | StockValuation) => [spreadsheetText(row.name), spreadsheetText(row.category)];

/**
 * 'never' stands for null only; a product that sold today keeps its 0.
 */
export const buildSlowStockCsv = (rows: readonly SlowStock[], seesCost: boolean): string =>
  stockCsv(
    ['product', 'category', 'on_hand', 'days_since_sale', 'cost_cents', 'dead_value_cents', 'unit'],
    rows.map((row) => [
      ...productCells(row),
      Math.round(row.onHand),
      row.daysSinceSale ?? 'never',
      row.costCents,
      row.deadValueCents,
      spreadsheetText(row.unit),
    ]),
    seesCost,
  );

/**
 * The quantity on hand isn't rounded here, unlike in the other stock files.
 */
export const buildValuationCsv = (rows: readonly StockValuation[], seesCost: boolean): string =>
  stockCsv(
    ['product', 'category', 'on_hand', 'cost_cents', 'cost_value_cents', 'retail_value_cents', 'unit'],
    rows.map((row) => [
      ...productCells(row),
      row.onHand,
      row.costCents,
      row.costValueCents,
      row.retailValueCents,
      spreadsheetText(row.unit),
    ]),
    seesCost,
  );

/**
 * Expects a row that is already known to be low, and only tells whether anything is left. Zero and
 * below are out of stock.
 */
export const lowStockStatus = ({ onHand }: StockOnHand): StockStatus => (onHand > 0 ? 'low_stock' : 'out_of_stock');

/**
 * The status is taken from the exact quantity and the column shows a rounded one, so 0.4 on hand
 * reads as 0 with the low stock label.
 */
export const buildLowStockCsv = (rows: readonly StockOnHand[], seesCost: boolean): string =>
  stockCsv(
    ['product', 'sku', 'category', 'on_hand', 'reorder_at', 'status', 'value_at_cost_cents', 'unit'],
    rows.map((row) => [
      ...[row.name, row.sku, row.category].map(spreadsheetText),
      Math.round(row.onHand),
      Math.round(row.threshold),
      formatStockStatusLabel(lowStockStatus(row)),
      row.costValueCents,
      spreadsheetText(row.unit),
    ]),
    seesCost,
  );

/**
 * `totalCents` comes from the caller and is not summed here. A category worth 250 of 1000 gets 25,
 * and with a total of 0 each gets 0.
 */
export const buildStockOnHandCsv = (
  rollups: readonly CategoryRollup[],
  totalCents: number,
  seesCost: boolean,
): string =>
  stockCsv(
    ['category', 'skus', 'units', 'low_skus', 'value_at_cost_cents', 'share_pct', 'units_by_unit'],
    rollups.map(({ category, items, units, held, lowItems, costValueCents }) => [
      spreadsheetText(category),
      items,
      Math.round(units),
      lowItems,
      costValueCents,
      sharePercent(costValueCents, totalCents) ?? 0,
      spreadsheetText(held),
    ]),
    seesCost,
  );
