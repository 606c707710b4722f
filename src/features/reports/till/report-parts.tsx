// What the till reports' figures, tables and bar charts have in common.

import { router } from '#features/shell/navigation.tsx';
import { sumBy } from '#lib/values.ts';
import { sharePercent } from '#services/reports/breakdown-csv.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { chartColorAt } from '#ui/charts/index.ts';
import { type Column, Money } from '#ui/index.ts';
import type { KpiItem } from '../frame/kpi-row.tsx';

export const STOCK_TABLES = ['products', 'inventory', 'inventory_balances'] as const;

const CHARTED_ROWS = 8;

export const formatCount = (count: number): string => Math.round(count).toLocaleString('en');

export function OutletMoney({ cents }: { cents: number }) {
  return <Money cents={cents} currency={useAuthStore((state) => state.selectedStore?.currency_code)} />;
}

export const kpi = (label: string, value: string, icon: KpiItem['icon'], more?: Partial<KpiItem>): KpiItem => ({
  key: label,
  label,
  value,
  icon,
  ...more,
});

/** With `summed`, the column ends in the total of those rows. */
export function moneyColumn<Row>(
  key: string,
  label: string,
  width: number,
  centsOf: (row: Row) => number,
  summed?: readonly Row[],
): Column<Row> {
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
  const total = summed && formatCount(sumBy(summed, countOf));
  return { key, label, width, align: 'right', render: (row) => formatCount(countOf(row)), total };
}

export const shareColumn = <Row extends { netCents: number }>(totalCents: number): Column<Row> => ({
  key: 'share',
  label: 'Share',
  width: 90,
  align: 'right',
  render(row) {
    const percent = sharePercent(row.netCents, totalCents);
    return percent === null ? '—' : `${percent}%`;
  },
});

/** The first rows of a ranking, under names that fit a bar. */
export const rankingBars = <Row extends { name: string }>(
  rows: readonly Row[],
  centsOf: (row: Row) => number,
  mode: Parameters<typeof chartColorAt>[1],
) =>
  rows.slice(0, CHARTED_ROWS).map((row, index) => ({
    label: row.name.length > 10 ? `${row.name.slice(0, 9)}…` : row.name,
    value: Math.max(0, centsOf(row)),
    color: chartColorAt(index, mode),
  }));

export const openProduct = ({ productId }: { productId: string }): void =>
  router.push({ pathname: '/product/[id]', params: { id: productId } });
