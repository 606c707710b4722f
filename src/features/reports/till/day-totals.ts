import { listCommercialSales } from '#services/reports/commercial-sales.ts';
import { ROW_CAP_NOTICE } from '#services/reports/limits.ts';
import { computeDayClose, type DayClose } from '#services/reports/till/day-close.ts';
import type { TillReportScope } from '../use-till-report.ts';

export type Period = Pick<TillReportScope, 'storeId' | 'range' | 'timezone'>;

export async function loadDayTotals({ storeId, range, timezone }: Period) {
  const sales = await listCommercialSales(storeId, range.start, range.end);
  return { sales, close: computeDayClose(sales, timezone, range.dates) };
}

export const NO_TOTALS = { sales: [], close: computeDayClose([], null, []) };

export const capNoticeOf = (close: DayClose): string | undefined => (close.isCapped ? ROW_CAP_NOTICE : undefined);
