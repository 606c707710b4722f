import type { ReactNode } from 'react';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';

type SortValue = string | number | null | undefined;

export interface Column<Row> {
  /** The column's identity, and the field it shows unless it has `render`. */
  key: string;
  label: string;
  width?: number;
  /** Its share of the free width, when it has no `width`. */
  flex?: number;
  align?: 'left' | 'center' | 'right';
  /** Figures stay on one line; this lets words among them take more, as in "38 olonkas · 1.25 kg". */
  wraps?: boolean;
  render?: (row: Row) => ReactNode;
  /** What the row is called by, where that is not the first column: its cell becomes the row's button. */
  namesRow?: boolean;
  /** Makes the header sort: by the field, or by what the function gives. */
  sortable?: boolean | ((row: Row) => SortValue);
  /** Its figure in a last row, which the table has once a column gives one. The first column says "Total". */
  total?: ReactNode;
  /** Left out while the table is narrower than this. */
  hideBelow?: number;
}

/** The `width` of a day with its time: the widest, "30 Dec 2026, 00:04", stays on one line. */
export const DATE_TIME_PX = 188;

export interface Sort {
  key: string;
  direction: 'ascending' | 'descending';
}

const fieldOf = (row: unknown, key: string) => (row as Record<string, SortValue>)[key];

export function cellContent<Row>(column: Column<Row>, row: Row): ReactNode {
  const content = column.render ? column.render(row) : String(fieldOf(row, column.key) ?? '');
  return typeof content === 'string' ? withUnbrokenFigures(content) : content;
}

const collator = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

/** "Item 2" comes before "Item 10"; rows without a value come last in both directions. */
export function sortRows<Row>(
  rows: readonly Row[],
  { key, direction }: Sort,
  sortable: Column<Row>['sortable'],
): Row[] {
  const sign = direction === 'ascending' ? 1 : -1;
  return rows
    .map((row) => ({ row, value: (typeof sortable === 'function' ? sortable(row) : fieldOf(row, key)) ?? '' }))
    .sort(({ value: a }, { value: b }) => {
      if (a === '' || b === '') return Number(a === '') - Number(b === '');
      return sign * (typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(String(a), String(b)));
    })
    .map(({ row }) => row);
}

/** Figures are first asked for from the largest down, names from A. */
export function nextSort<Row>(current: Sort | undefined, { key, align }: Column<Row>): Sort {
  const descending = current?.key === key ? current.direction === 'ascending' : align === 'right';
  return { key, direction: descending ? 'descending' : 'ascending' };
}

const FLEX_UNIT_MIN_PX = 96;

/** The width of each column within `available`; together they are wider where they can't be read otherwise. */
export function columnWidths<Row>(columns: readonly Column<Row>[], available: number, textScale = 1): number[] {
  const fixed = sumBy(columns, (column) => (column.width ?? 0) * textScale);
  const shares = sumBy(columns, (column) => (column.width ? 0 : (column.flex ?? 1)));
  const unit = Math.max(FLEX_UNIT_MIN_PX * textScale, (available - fixed) / shares);
  return columns.map((column) => Math.floor(column.width ? column.width * textScale : (column.flex ?? 1) * unit));
}
