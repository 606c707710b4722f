// The pivot's data as the table draws it, with nothing left to reckon.
import { firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import {
  buildPivotColumns,
  joinPivotLabels,
  PIVOT_GRAND_TOTAL_KEY,
  type PivotColumnsInput,
  type PivotLeafColumn,
  pivotValueText,
} from './pivot-columns.ts';
import { PIVOT_MEASURES, pivotDimLabel, pivotMeasureLabel } from './pivot-layout.ts';

export const PIVOT_CELL_WIDTH = 132;
export const PIVOT_ROW_HEADER_WIDTH = 240;
export const PIVOT_SECOND_ROW_HEADER_WIDTH = 260;

/**
 * Stock is not broken down by these, so a single one of them on either axis switches off the stock
 * bands for the whole table.
 */
const NON_STOCK_DIMS = ['channel', 'week', 'party_type'];
const LOW_COVER_DAYS = 7;
const HEAVY_COVER_DAYS = 60;

export type PivotCellSelection = Record<'rowKey' | 'colKey' | 'measure', string>;
export type PivotSort = { measure: string; direction: 'asc' | 'desc' };

export interface PivotViewCell {
  key: string;
  colKey: string;
  measure: string;
  text: string;
  empty: boolean;
  numeric: number | null;
  heat: number;
  echo: string;
}

export interface PivotViewRow {
  key: string;
  kind: 'group' | 'leaf' | 'total';
  groupKey: string | null;
  depth: 0 | 1;
  expandable: boolean;
  expanded: boolean;
  headers: { text: string; repeated: boolean }[];
  cells: PivotViewCell[];
  totals: PivotViewCell[];
  stockBand: 'low' | 'ok' | 'heavy' | null;
}

export interface PivotCubeInput extends PivotColumnsInput {
  rowDims: readonly string[];
  rows: readonly JsonRecord[];
  sort?: PivotSort | null;
  collapsedGroups?: ReadonlySet<string>;
  formatMoney(cents: number): string;
  rangeDays: number;
  stockHint?: string;
}

export type PivotCubeView = ReturnType<typeof buildPivotCubeView>;

/**
 * A measure that is not in the table is read from the total column instead, so 'margin' gives
 * '__total__:margin'. The ending of the name also selects the format: '_cents' means money.
 */
const fieldOf = (measure: string): string => PIVOT_MEASURES[measure]?.field ?? `${PIVOT_GRAND_TOTAL_KEY}:${measure}`;

const counts = new Intl.NumberFormat('en', { maximumFractionDigits: 2 });

/**
 * Cover is the number of days the stock lasts at the pace of the range. With 1 on hand, 2 sold and
 * 7 days it is 1 × 7 / 2 = 3.5, so 'low'; with 1 sold it is exactly 7, so 'ok'. Stock without
 * sales lasts forever and is 'heavy'. Unknown stock, or neither stock nor sales, gets no band.
 */
function stockBandOf(row: JsonRecord, rangeDays: number): PivotViewRow['stockBand'] {
  const [onHand, sold] = [firstNumber(row.soh_qty), firstNumber(row.units) ?? 0];
  if (onHand === null || (onHand <= 0 && sold <= 0)) return null;
  const coverDays = sold > 0 ? (onHand * rangeDays) / sold : Number.POSITIVE_INFINITY;
  if (coverDays < LOW_COVER_DAYS) return 'low';
  return coverDays > HEAVY_COVER_DAYS ? 'heavy' : 'ok';
}

/** A basket is an average, so it is worked out anew in every column. What no row has stays empty. */
function sumOfRows(
  rows: readonly JsonRecord[],
  columns: readonly { key: string; colKey: string; measure: string }[],
): JsonRecord {
  // Null means that no row has the field, which the table shows as a dash; a sum of 0 is shown as
  // a number.
  const sum = (field: string) =>
    rows.some((row) => row[field] != null) ? sumBy(rows, (row) => firstNumber(row[field]) ?? 0) : null;
  // A count of null or 0 gives 0 instead of a division by zero.
  const basket = (net: number | null, count: number | null) =>
    net === null ? null : count ? Math.round(net / count) : 0;
  const fields = [...Object.values(PIVOT_MEASURES).map(({ field }) => field), 'soh_qty'];
  // Later entries win: the average replaces the plain sum of basket_cents made by the first line.
  // A column's basket is reckoned from that column's net_merchandise and tx_count fields, so the
  // rows must carry both even when neither is displayed.
  return Object.fromEntries([
    ...fields.map((field) => [field, sum(field)]),
    ['basket_cents', basket(sum('net_merchandise_cents') ?? 0, sum('tx_count'))],
    ...columns.map(({ key, colKey, measure }) => [
      key,
      measure === 'basket' ? basket(sum(`${colKey}:net_merchandise`), sum(`${colKey}:tx_count`)) : sum(key),
    ]),
  ]);
}

/**
 * Each column has its own scale, and group and total rows keep heat 0 because their sums would
 * dwarf the leaf rows. Sizes are absolute, so a large negative is as strong as a large positive:
 * 80 and 20 give 1 and 0.25. The cells are changed in place, so this has to run after the rows are
 * built.
 */
function applyPivotHeat(rows: PivotViewRow[], leaves: PivotLeafColumn[], measure: string): void {
  const body = rows.filter(({ kind }) => kind === 'leaf');
  leaves.forEach((leaf, index) => {
    if (leaf.measure !== measure) return;
    const cells = body.flatMap((row) => row.cells[index] ?? []);
    const scale = cells.reduce((most, { numeric }) => Math.max(most, Math.abs(numeric ?? 0)), 0);
    for (const cell of cells) cell.heat = scale > 0 ? Math.abs(cell.numeric ?? 0) / scale : 0;
  });
}

/**
 * Values are matched to dimensions by position, and an empty one is skipped together with its
 * label.
 */
const placeOf = (dims: readonly string[], values: readonly string[]) =>
  dims.flatMap((dim, index) => (values[index] ? `${pivotDimLabel(dim)} ${values[index]}` : []));

const pivotCellEcho = (place: string[], measure: string, text: string): string =>
  `${place.join(' × ') || 'Total'} · ${pivotMeasureLabel(measure)} · ${text}`;

export function buildPivotCubeView(input: PivotCubeInput) {
  const { rowDims, colDims, sort, formatMoney } = input;
  // Columns and measures are kept for the sums and the hint, and so do not become part of the
  // returned view.
  const { columns, measures, ...head } = buildPivotColumns(input);
  const splitsStock = ![...rowDims, ...colDims].some((dim) => NON_STOCK_DIMS.includes(dim));
  const valuesOf = (row: JsonRecord) => rowDims.map((dim) => pivotValueText(dim, row[dim]));

  function viewRow(
    row: JsonRecord,
    kind: PivotViewRow['kind'],
    headers: string[],
    more?: Partial<PivotViewRow>,
  ): PivotViewRow {
    const place = placeOf(rowDims, valuesOf(row));
    const cellOf = ({ key, colKey, measure, labels }: PivotLeafColumn): PivotViewCell => {
      // The leaf's own key comes first. The second field serves leaves whose key matches no field
      // of the row, such as a folded column or a total of the whole row.
      const numeric = firstNumber(
        row[key],
        row[colKey === PIVOT_GRAND_TOTAL_KEY ? fieldOf(measure) : `${colKey}:${measure}`],
      );
      const format = fieldOf(measure).endsWith('_cents') ? formatMoney : counts.format;
      const text = numeric === null ? '—' : format(numeric);
      const echo = pivotCellEcho([...place, ...placeOf(colDims, labels)], measure, text);
      return { key, colKey, measure, text, empty: numeric === null, numeric, heat: 0, echo };
    };
    return {
      key: firstText(row.row_key, row.row_label) ?? 'row',
      kind,
      groupKey: null,
      depth: 0,
      expandable: false,
      expanded: false,
      headers: headers.map((text, index) => ({ text, repeated: more?.depth === 1 && index === 0 })),
      cells: head.leaves.map(cellOf),
      totals: head.totalLeaves.map(cellOf),
      stockBand: splitsStock ? stockBandOf(row, input.rangeDays) : null,
      ...more,
    };
  }

  const isTotal = (row: JsonRecord) => row.is_total === true || row.row_key === PIVOT_GRAND_TOTAL_KEY;
  // The filter makes a new array, so the sort below leaves the caller's rows in their order.
  const body = input.rows.filter((row) => !isTotal(row));
  if (sort) {
    // Rows are ordered by the measure of the whole row, whichever columns are displayed, and a
    // missing value counts as 0.
    const sizeOf = (row: JsonRecord) => firstNumber(row[fieldOf(sort.measure)]) ?? 0;
    body.sort((a, b) => (sizeOf(a) - sizeOf(b)) * (sort.direction === 'asc' ? 1 : -1));
  }

  const [firstDim = ''] = rowDims;
  // A group stands where its first row landed after the sort, not by the size of its own sum.
  const grouped = () =>
    [...Map.groupBy(body, (row) => firstText(row[firstDim], row.row_key) ?? '')].flatMap(([groupKey, own]) => {
      const expanded = !input.collapsedGroups?.has(groupKey);
      const name = pivotValueText(firstDim, groupKey);
      // The group's value is put back because the sums hold only figures, and the echo reads the
      // group's name from the row.
      const sums = { ...sumOfRows(own, columns), [firstDim]: groupKey };
      return [
        viewRow(sums, 'group', [name], { key: `group:${groupKey}`, groupKey, expandable: true, expanded }),
        ...(expanded ? own : []).map((row) =>
          viewRow(row, 'leaf', [name, valuesOf(row)[1] || String(row.row_label ?? '')], { groupKey, depth: 1 }),
        ),
      ];
    });
  // Only the row directly above is compared, and all its dimension values must match for a header
  // to count as repeated.
  const flat = () =>
    body.map((row, index) => {
      const [values, above] = [valuesOf(row), body[index - 1]];
      const repeated = above !== undefined && joinPivotLabels(valuesOf(above)) === joinPivotLabels(values);
      return viewRow(row, 'leaf', [], { headers: values.map((text) => ({ text, repeated })) });
    });

  const rows = rowDims.length > 1 ? grouped() : flat();
  const total = input.rows.find(isTotal);
  // The total is held out of sorting and grouping and added at the end, wherever it stood in the
  // input.
  if (total) rows.push(viewRow(total, 'total', ['Total'], { key: PIVOT_GRAND_TOTAL_KEY }));
  applyPivotHeat(rows, head.leaves, head.primaryMeasure);

  // One row dimension gives 240 and two give 240 + 260 = 500. With none, the maximum keeps the
  // first header's width.
  const rowHeaderWidth = PIVOT_ROW_HEADER_WIDTH + Math.max(0, rowDims.length - 1) * PIVOT_SECOND_ROW_HEADER_WIDTH;
  const ownHint =
    !splitsStock && measures.includes('stock_value') ? 'Stock is not split by channel, week, or party type.' : null;
  return {
    ...head,
    rowDimIds: [...rowDims],
    colDimIds: [...colDims],
    rowHeaderTitles: rowDims.length > 0 ? rowDims.map(pivotDimLabel) : ['Row'],
    rows,
    rowHeaderWidth,
    tableWidth: rowHeaderWidth + (head.leaves.length + head.totalLeaves.length) * PIVOT_CELL_WIDTH,
    stockHint: input.stockHint ?? ownHint,
  };
}

/**
 * The measure has to match as well, since the grand total and the row totals share one colKey. No
 * selection, or one that is no longer in the table, gives null.
 */
export function findPivotCell(
  { rows }: PivotCubeView,
  selection: PivotCellSelection | null | undefined,
): PivotViewCell | null {
  const row = rows.find(({ key }) => key === selection?.rowKey);
  const cells = row ? [...row.cells, ...row.totals] : [];
  return cells.find(({ colKey, measure }) => colKey === selection?.colKey && measure === selection.measure) ?? null;
}
