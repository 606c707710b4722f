/*
 * Ranks cashiers by their sales on the chosen dates, gives each a daily trend, and puts the change
 * of a net figure into words. Totals and order come from `computeDayClose`; the same sales are
 * then counted again over the sparkline dates. So the caller must pass sales that cover both sets
 * of dates.
 */
import { addCalendarDay, listBusinessDates } from '#lib/calendar/index.ts';
import { wholeCents } from '#lib/money.ts';
import { sumBy } from '#lib/values.ts';
import { dateOf } from '../commercial-sales.ts';
import { type AnySale, type CashierTotal, computeDayClose, countedSales } from './day-close.ts';

export interface CashierPerformance extends CashierTotal {
  atvCents: number;
  /** Of the outlet's net, which is after returns; a cashier's is before them. */
  sharePct: number;
  /** The cashier's sales on each sparkline date. */
  series: number[];
  rank: number;
  unassigned: boolean;
}

export const CASHIER_TREEMAP_FILLS = ['#0F766E', '#1D4ED8', '#0369A1', '#4F46E5', '#0E7490', '#1E3A8A'] as const;

const SPARKLINE_DAYS = 7;

/**
 * Fewer than seven dates become the seven that end on the last one: 10 March alone gives 4 to 10
 * March. No dates give no trend.
 */
export function sparklineDatesForRange(dates: readonly string[]): string[] {
  const last = dates.at(-1);
  if (!last || dates.length >= SPARKLINE_DAYS) return [...dates];
  return listBusinessDates(addCalendarDay(last, 1 - SPARKLINE_DAYS), last);
}

const COMPARED_WITH: Record<string, string> = {
  today: 'vs yesterday',
  thisWeek: 'vs last week',
  lastMonth: 'vs month before',
};

export function formatNetDelta(
  current: number,
  previous: number,
  preset: string,
): { text: string; tone: 'up' | 'down' | 'flat' } | null {
  if (current === 0 && previous === 0) return null;
  const suffix = COMPARED_WITH[preset] ?? 'vs prev. month';
  if (previous === 0) return { text: `New ${suffix}`, tone: 'up' };
  // Dividing by the absolute value keeps the sign right after a negative period: from -1000 to 0
  // is +100%, not -100%.
  const change = ((current - previous) / Math.abs(previous)) * 100;
  const size = Math.abs(change);
  // Anything smaller would print as 0.0% with an arrow.
  if (size < 0.05) return { text: `Flat ${suffix}`, tone: 'flat' };
  const text = `${change > 0 ? '↑' : '↓'} ${size.toFixed(size >= 10 ? 0 : 1)}% ${suffix}`;
  return { text, tone: change > 0 ? 'up' : 'down' };
}

export function buildCashierPerformance(input: {
  sales: readonly AnySale[];
  timezone: string;
  dates: readonly string[];
  sparklineDates: readonly string[];
}): CashierPerformance[] {
  const { sales, timezone, dates, sparklineDates } = input;
  const { cashiers, netCents } = computeDayClose(sales, timezone, dates);
  // The fallback to 'unassigned' must match the one in the cashier totals, or sales without a
  // cashier would find no series. Returns are left out, as they are from a cashier's net.
  const byDay = Map.groupBy(
    countedSales(sales, timezone, sparklineDates).filter((sale) => !sale.isReturn),
    (sale) => `${dateOf(sale, timezone)} ${sale.cashierId || 'unassigned'}`,
  );
  // The cashiers come sorted by net, largest first, so the position is the rank, and equal nets
  // still get different ranks.
  return cashiers.map((cashier, index) => ({
    ...cashier,
    atvCents: cashier.txCount > 0 ? wholeCents(cashier.netCents / cashier.txCount) : 0,
    sharePct: netCents > 0 ? (cashier.netCents / netCents) * 100 : 0,
    series: sparklineDates.map((date) =>
      sumBy(byDay.get(`${date} ${cashier.cashierId}`) ?? [], (sale) => wholeCents(sale.totalCents)),
    ),
    rank: index + 1,
    unassigned: cashier.cashierId === 'unassigned',
  }));
}

export const namedCashierCount = (rows: readonly CashierPerformance[]): number =>
  rows.filter((row) => !row.unassigned && row.txCount > 0).length;
