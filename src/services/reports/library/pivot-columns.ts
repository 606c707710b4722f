// The pivot's value columns and the headers above them.
import { formatBusinessDate, isCalendarDay } from '#lib/calendar/index.ts';
import type { JsonRecord } from '#lib/values.ts';
import { pivotMeasureLabel } from './pivot-layout.ts';

/**
 * It marks the total on both axes: as a column key here, and as the row key of the total row in
 * the cube.
 */
export const PIVOT_GRAND_TOTAL_KEY = '__total__';
const PIVOT_DEFAULT_MEASURE = 'net_merchandise';

export interface PivotHeaderGroup {
  key: string;
  labels: string[];
  span: number;
  collapsible: boolean;
}

/**
 * The key is tried first when a cell's value is read from a row, while colKey and measure together
 * form the second way to find it. Several leaves can share one colKey.
 */
export interface PivotLeafColumn {
  key: string;
  colKey: string;
  measure: string;
  measureLabel: string;
  groupKey: string;
  kind: 'crosstab' | 'scorecard' | 'grand_total' | 'row_total';
  /** Its value of each column dimension, for the echo. */
  labels: string[];
}

/**
 * Null and undefined become an empty string, which joinPivotLabels then drops. A week that is not
 * a calendar day is shown as it came.
 */
export const pivotValueText = (dim: string | undefined, value: unknown): string =>
  dim === 'week' && isCalendarDay(value) ? formatBusinessDate(value) : String(value ?? '');

export const joinPivotLabels = (labels: readonly string[]): string => labels.filter(Boolean).join(' / ');

export interface PivotColumnsInput {
  colDims: readonly string[];
  measures?: readonly string[];
  columns: readonly JsonRecord[];
  collapsedColumns?: ReadonlySet<string>;
}

export function buildPivotColumns({ colDims, collapsedColumns, ...input }: PivotColumnsInput) {
  const columns = input.columns.map(({ key, col_key, measure, labels }) => ({
    key: String(key),
    colKey: String(col_key ?? ''),
    measure: String(measure),
    labels: (Array.isArray(labels) ? labels : []).map((label, index) => pivotValueText(colDims[index], label)),
  }));
  // An empty list counts as no choice, and the measures are then taken from the columns in order
  // of first appearance.
  const measures = input.measures?.length ? input.measures : [...new Set(columns.map(({ measure }) => measure))];
  const primaryMeasure = measures.includes(PIVOT_DEFAULT_MEASURE)
    ? PIVOT_DEFAULT_MEASURE
    : (measures[0] ?? PIVOT_DEFAULT_MEASURE);
  const crosstab = colDims.length > 0;
  const base = { columns, measures, primaryMeasure, crosstab };
  // With column dimensions only the primary measure gets columns; without them every measure does.
  // The total's own columns are left out because that leaf is built separately. The unfiltered
  // columns stay in base, since group sums need them all.
  const shown = columns.filter(
    ({ colKey, measure }) => colKey !== PIVOT_GRAND_TOTAL_KEY && (!crosstab || measure === primaryMeasure),
  );
  const leaf = (kind: PivotLeafColumn['kind'], column: (typeof columns)[number], label?: string): PivotLeafColumn => ({
    ...column,
    kind,
    groupKey: kind === 'row_total' ? 'row-total' : column.colKey,
    measureLabel: label || pivotMeasureLabel(column.measure),
  });

  // One header spans all the values, so its span has to equal the number of leaves.
  if (!crosstab) {
    const groups: PivotHeaderGroup[] = [{ key: '', labels: ['Values'], span: shown.length, collapsible: false }];
    return { ...base, groups, leaves: shown.map((column) => leaf('scorecard', column)), totalLeaves: [] };
  }

  // Only one measure is shown, so each column is a group of its own.
  const { open = [], folded = [] } = Object.groupBy(shown, ({ colKey }) =>
    collapsedColumns?.has(colKey) ? 'folded' : 'open',
  );
  const nameOf = ({ labels }: { labels: string[] }) => joinPivotLabels(labels) || 'Hidden';
  const ofWholeRow = (prefix: string, measure: string) => ({
    key: `${prefix}:${measure}`,
    colKey: PIVOT_GRAND_TOTAL_KEY,
    measure,
    labels: [],
  });
  const group = (key: string, labels: string[]) => ({
    key,
    labels,
    span: 1,
    collapsible: key !== PIVOT_GRAND_TOTAL_KEY,
  });
  // Groups and leaves are listed in the same order, open, folded, total, because each header
  // stands above the leaf at its position. A folded leaf gets a key ending in ':collapsed', which
  // tells it from the open one; its value is then found through colKey and measure. The other
  // measures go to totalLeaves as totals of the whole row.
  return {
    ...base,
    groups: [
      ...open.map(({ colKey, labels }) => group(colKey, labels)),
      ...folded.map((column) => group(column.colKey, [`+ ${nameOf(column)}`])),
      group(PIVOT_GRAND_TOTAL_KEY, ['Grand Total']),
    ],
    leaves: [
      ...open.map((column) => leaf('crosstab', column, joinPivotLabels(column.labels))),
      ...folded.map((column) =>
        leaf('crosstab', { ...column, key: `${column.colKey}:collapsed`, labels: [] }, nameOf(column)),
      ),
      leaf('grand_total', ofWholeRow(PIVOT_GRAND_TOTAL_KEY, primaryMeasure), 'Grand Total'),
    ],
    totalLeaves: measures
      .filter((id) => id !== primaryMeasure)
      .map((id) => leaf('row_total', ofWholeRow('row-total', id))),
  };
}
