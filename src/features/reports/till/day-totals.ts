/*
 * Sums the commercial sales of a period and turns them into a day close, whole or also split into
 * parts. The screens share the range type and the empty result, so they can draw before data is
 * there.
 */
import type { LocalDb } from '#db/types.ts';
import { sumCommercialSales } from '#services/reports/commercial-sales.ts';
import { computeDayClose, type DayClosePart, type PartOf, splitDayClose } from '#services/reports/till/day-close.ts';
import type { TillReportScope } from '../use-till-report.ts';

export type Period = Pick<TillReportScope, 'storeId' | 'range' | 'timezone'>;

export const sumSales = ({ storeId, range, timezone }: Period, db?: LocalDb) =>
  sumCommercialSales(storeId, range.start, range.end, timezone, db);

/** All sales and returns of the period, and the same figures for each part of them: `(sale) => sale.channel`. */
export async function loadDayTotals(period: Period, partOf?: PartOf, db?: LocalDb) {
  const { timezone, range } = period;
  const sales = await sumSales(period, db);
  return {
    close: computeDayClose(sales, timezone, range.dates),
    parts: partOf ? splitDayClose(sales, timezone, range.dates, partOf) : [],
  };
}

/**
 * Built by the same function as real totals, so it has every field of a close.
 */
export const NO_TOTALS = { close: computeDayClose([], null, []), parts: [] as DayClosePart[] };
