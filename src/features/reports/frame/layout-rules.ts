/*
 * Holds the pure sizing rules of a report page: when a width counts as wide, how many KPIs show
 * before the rest overflow, and which rows make up a table page. Nothing is remembered here, so
 * the page number and the expanded flag come in with every call.
 */
import { MERCHANT_SHELL_WIDE_BREAKPOINT } from '#features/merchant/shell/nav-items.ts';
import { clamp } from '#lib/values.ts';

export const REPORT_FRAME_NARROW_KPI_VISIBLE = 4;
export const REPORT_FRAME_WIDE_KPI_VISIBLE = 6;
export const REPORT_FRAME_NARROW_KPI_COLUMNS = 2;
export const REPORT_TABLE_PAGE_SIZE = 8;

export const isReportFrameWide = (width: number): boolean => width >= MERCHANT_SHELL_WIDE_BREAKPOINT;

export const reportTableLayout = (isWide: boolean) => (isWide ? 'table' : 'cards');

export function partitionReportKpis<Item>(row: { items: readonly Item[]; isWide: boolean; expanded: boolean }) {
  const { items, isWide, expanded } = row;
  const limit = isWide ? REPORT_FRAME_WIDE_KPI_VISIBLE : REPORT_FRAME_NARROW_KPI_VISIBLE;
  const shown = expanded ? items.length : limit;
  // Three KPIs on a wide frame get three columns, and an empty row still gets one.
  const columns = isWide ? clamp(items.length, 1, limit) : REPORT_FRAME_NARROW_KPI_COLUMNS;
  return { visible: items.slice(0, shown), overflow: items.slice(shown), columns };
}

export function paginateReportRows<Row>(rows: readonly Row[], requestedPage: number, pageSize: number) {
  // Zero or less means no paging, and the caller gets its own array back rather than a copy.
  if (pageSize <= 0) return { pageRows: rows, page: 1, totalPages: 1 };
  const size = Math.max(1, Math.floor(pageSize));
  const totalPages = Math.max(1, Math.ceil(rows.length / size));
  // NaN and 0 become page 1, and a page past the end becomes the last: 17 rows at 8 a page give 3
  // pages, so page 9 shows row 17 alone.
  const page = clamp(Math.floor(requestedPage) || 1, 1, totalPages);
  return { pageRows: rows.slice((page - 1) * size, page * size), page, totalPages };
}
