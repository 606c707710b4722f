// What the till reports' figures, tables and bar charts have in common.

import { router } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatBusinessDates } from '#lib/calendar/index.ts';
import { numberText } from '#lib/quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { sumBy } from '#lib/values.ts';
import type { DaySums } from '#services/reports/commercial-book.ts';
import { sharePercent } from '#services/reports/till/breakdown-csv.ts';
import type { StockOnHand } from '#services/reports/till/stock-reports.ts';
import { type Column, Money, Row } from '#ui/index.ts';
import type { KpiItem } from '../frame/kpi-row.tsx';
import { SetFilterChip } from '../frame/report-controls.tsx';
import type { useTillReport } from '../use-till-report.ts';

/**
 * Cuts the ranking without sorting it, so callers must pass their rows with the highest first.
 */
const CHARTED_ROWS = 8;

/** The days that stand in place of one of the four periods. */
export const PickedDates = ({ picked, setPicked }: Pick<ReturnType<typeof useTillReport>, 'picked' | 'setPicked'>) =>
  picked && (
    <Row>
      <SetFilterChip label={formatBusinessDates(picked.start, picked.end)} onClear={() => setPicked(null)} />
    </Row>
  );

/**
 * Rounds to whole units first: 2.4 becomes 2 and 2.5 becomes 3.
 */
export const formatCount = (count: number): string => numberText(Math.round(count));

/** Returns of earlier sales can exceed those of the day. Then there is no average to tell. */
export const basketText = (basketCents: number, money: (cents: number) => string): string =>
  basketCents < 0 ? '—' : money(basketCents);

/**
 * A component of its own, because the currency comes from a hook and the column builders below are
 * plain functions that cannot call one.
 */
export function OutletMoney({ cents }: { cents: number }) {
  return <Money cents={cents} currency={useTillCurrency()} />;
}

/**
 * The extras are spread last, so a label or value among them would replace the one given first.
 */
export const kpi = (label: string, value: string, more?: Partial<KpiItem>): KpiItem => ({ label, value, ...more });

/** For a "Net sales" from which nothing has been taken off yet. */
export function beforeReturns(sums: DaySums | undefined, money: (cents: number) => string, couponCents = 0) {
  // Sums that have not arrived count as no returns, so the note is left out and not shown with a
  // zero.
  const returnedCents = sums?.returnedCents ?? 0;
  // Only amounts above zero are named. Coupons of 500 and returns of 1200 give "Before coupons of
  // … and returns of …"; with coupons at 0 the note speaks of returns alone.
  const later = [
    couponCents > 0 && `coupons of ${money(couponCents)}`,
    returnedCents > 0 && `returns of ${money(returnedCents)}`,
  ];
  const told = later.filter(Boolean).join(' and ');
  return told ? { meta: `Before ${told}` } : {};
}

/** With `summed`, the column ends in the total of those rows. */
export function moneyColumn<Row>(
  key: string,
  label: string,
  width: number,
  centsOf: (row: Row) => number,
  summed?: readonly Row[],
): Column<Row> {
  // An empty list still gets a total, as an array is truthy; only leaving summed out drops it. The
  // sum runs over the rows passed here, which may be more than the table shows.
  const total = summed && <OutletMoney cents={sumBy(summed, centsOf)} />;
  return { key, label, width, align: 'right', render: (row) => <OutletMoney cents={centsOf(row)} />, total };
}

export function countColumn<Row>(
  key: string,
  label: string,
  width: number,
  countOf: (row: Row) => number,
  summed?: readonly Row[],
): Column<Row> {
  // Adds up the raw counts and rounds once at the end. Two rows of 1.4 show as 1 and 1 but end in
  // a total of 3.
  const total = summed && formatCount(sumBy(summed, countOf));
  return { key, label, width, align: 'right', render: (row) => formatCount(countOf(row)), total };
}

/** "12 btl" */
export const onHandText = ({ onHand, unit }: Pick<StockOnHand, 'onHand' | 'unit'>): string =>
  countText({ quantity: onHand, unit });

export const onHandColumn = <Row extends Pick<StockOnHand, 'onHand' | 'unit'>>(): Column<Row> => ({
  key: 'onHand',
  label: 'On hand',
  width: 128,
  align: 'right',
  render: onHandText,
});

/**
 * The total must cover the same rows as the table, or the shares will not add up to about 100.
 */
export const shareColumn = <Row extends { netCents: number }>(totalCents: number): Column<Row> => ({
  key: 'share',
  label: 'Share',
  width: 90,
  align: 'right',
  render(row) {
    // A null percent means there is no share to tell, so the cell shows a dash.
    const percent = sharePercent(row.netCents, totalCents);
    return percent === null ? '—' : `${percent}%`;
  },
});

/** One bar stands out: the answer. */
export function answerBars<Row>(
  rows: readonly Row[],
  labelOf: (row: Row) => string,
  centsOf: (row: Row) => number,
): { label: string; value: number; color: string; emphasis: boolean }[] {
  // The leading 0 keeps an empty list from giving -Infinity, and makes a list of only negative
  // amounts end at 0.
  const most = Math.max(0, ...rows.map(centsOf));
  // The first of equal rows wins, so one bar at most stands out. For 300, 900, 900 and -50 the
  // answer is index 1, and the last bar is drawn as 0. When nothing is above zero, -1 matches no
  // row and all bars stay plain.
  const answer = most > 0 ? rows.findIndex((row) => centsOf(row) === most) : -1;
  return rows.map((row, index) => ({
    label: labelOf(row),
    value: Math.max(0, centsOf(row)),
    color: index === answer ? 'var(--primary)' : 'var(--chart-rest)',
    emphasis: index === answer,
  }));
}

/** The first rows of a ranking. */
export const rankingBars = <Row extends { name: string }>(rows: readonly Row[], centsOf: (row: Row) => number) =>
  answerBars(rows.slice(0, CHARTED_ROWS), ({ name }) => name, centsOf);

export const openProduct = ({ productId }: { productId: string }): void =>
  router.push({ pathname: '/product/[id]', params: { id: productId } });
