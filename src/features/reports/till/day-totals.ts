import { sumCommercialSales } from '#services/reports/commercial-sales.ts';
import { computeDayClose } from '#services/reports/till/day-close.ts';
import type { TillReportScope } from '../use-till-report.ts';

export type Period = Pick<TillReportScope, 'storeId' | 'range' | 'timezone'>;

export async function loadDayTotals({ storeId, range, timezone }: Period) {
  const sales = await sumCommercialSales(storeId, range.start, range.end, timezone);
  return { sales, close: computeDayClose(sales, timezone, range.dates) };
}

export const NO_TOTALS = { sales: [], close: computeDayClose([], null, []) };
