// The pivot's fields, and how a drop or a tap changes where they stand.
import { asRecord, clamp } from '#lib/values.ts';

export interface PivotLayout {
  rowDims: readonly string[];
  colDims: readonly string[];
  measures: readonly string[];
}

/**
 * Each list is joined with commas, as in 'category/outlet/net_merchandise,units'. The order of
 * fields counts, and an empty list still keeps its place between the slashes.
 */
export const pivotLayoutKey = ({ rowDims, colDims, measures }: PivotLayout): string =>
  [rowDims, colDims, measures].join('/');

export type PivotAxis = 'row' | 'col';
export type PivotZone = PivotAxis | 'values';

export type PivotDragPayload =
  | { kind: 'dim'; id: string; from: PivotAxis | 'catalog' }
  | { kind: 'measure'; id: string; from: 'values' | 'catalog' };

export interface PivotDrop {
  payload: PivotDragPayload;
  zone: PivotZone;
  /** Of the chip that it was dropped on. */
  index?: number;
}

/**
 * A refused drop carries the layout unchanged together with a text for the user, so the lists can
 * be used either way.
 */
export type PivotDropResult = PivotLayout & { ok: boolean; rejected?: string };

export const PIVOT_DND_MIME = 'application/x-tavo-pivot-field';

export const PIVOT_DIMENSIONS: Record<string, string> = {
  outlet: 'Outlet',
  category: 'Category',
  product: 'Product',
  cashier: 'Cashier',
  channel: 'Channel',
  week: 'Week',
  party_type: 'Party type',
};

/** `field` holds the measure of a whole row. */
export const PIVOT_MEASURES: Record<string, { label: string; field: string }> = {
  net_merchandise: { label: 'Net', field: 'net_merchandise_cents' },
  tx_count: { label: 'Transactions', field: 'tx_count' },
  basket: { label: 'Basket', field: 'basket_cents' },
  units: { label: 'Units', field: 'units' },
  returns_cents: { label: 'Returns', field: 'returns_cents' },
  stock_value: { label: 'Stock value', field: 'stock_value_cents' },
};

/**
 * An unknown id serves as its own label, so a field added elsewhere still shows up.
 */
export const pivotDimLabel = (id: string): string => PIVOT_DIMENSIONS[id] ?? id;
export const pivotMeasureLabel = (id: string): string => PIVOT_MEASURES[id]?.label ?? id;

/** The table has a group and its rows, and no level below. */
const PIVOT_MAX_AXIS_DIMS = 2;

export const DEFAULT_PIVOT_ROW_DIMS = ['category'];
export const DEFAULT_PIVOT_COL_DIMS = ['outlet'];
export const DEFAULT_PIVOT_MEASURES = ['net_merchandise', 'units'];

const named = (id: string, label: string, rowDims: string[], colDims: string[], measures: string[]) => ({
  id,
  label,
  layout: { rowDims, colDims, measures },
});

/**
 * The first view holds the very arrays exported as defaults, so changing a layout in place would
 * alter both. The functions below work on copies.
 */
export const PIVOT_NAMED_VIEWS = [
  named('categories', 'Categories by outlet', DEFAULT_PIVOT_ROW_DIMS, DEFAULT_PIVOT_COL_DIMS, DEFAULT_PIVOT_MEASURES),
  named('scorecard', 'Outlet scorecard', ['outlet'], [], Object.keys(PIVOT_MEASURES)),
  named('weeks', 'Products by week', ['category', 'product'], ['week'], ['net_merchandise']),
  named('stock', 'Sales and stock', ['category', 'product'], [], ['net_merchandise', 'units', 'stock_value']),
  named('cashiers', 'Cashiers by channel', ['cashier'], ['channel'], ['net_merchandise', 'tx_count']),
];

export const PIVOT_PANE_DEFAULT_WIDTH = 260;
/**
 * The minimum outweighs the half: a frame of 300 has a half of 150, which is raised to 220. In a
 * frame of 600 a width of 400 is cut to 300.
 */
export const PIVOT_PANE_MIN_WIDTH = 220;
export const PIVOT_PANE_MAX_WIDTH = 440;

/** The table keeps at least half of the frame. */
export const clampPivotPaneWidth = ({ width, frameWidth }: { width: number; frameWidth: number }): number =>
  Math.round(clamp(width, PIVOT_PANE_MIN_WIDTH, clamp(frameWidth / 2, PIVOT_PANE_MIN_WIDTH, PIVOT_PANE_MAX_WIDTH)));

/**
 * Drag data can come from anywhere, so each field is checked and a new object is built from just
 * these three. A measure that claims to come from an axis, or a dimension from the values, gives
 * null.
 */
export function parsePivotDragPayload(data: unknown): PivotDragPayload | null {
  const { kind, id, from } = asRecord(data);
  if (typeof id !== 'string' || !id) return null;
  if (kind === 'dim' && (from === 'row' || from === 'col' || from === 'catalog')) return { kind, id, from };
  return kind === 'measure' && (from === 'values' || from === 'catalog') ? { kind, id, from } : null;
}

const without = (ids: readonly string[], id: string) => ids.filter((other) => other !== id);

/** Before the chip at `index`, also when the field comes from further up the same list. */
const placed = (ids: readonly string[], id: string, index = ids.length) => [
  ...without(ids.slice(0, index), id),
  id,
  ...without(ids.slice(index), id),
];

/**
 * The lists passed in are never changed; the result holds copies. The kind of field is settled
 * before the axis, so the row and column limits concern dimensions only.
 */
export function dropPivotField(
  drop: PivotDrop & PivotLayout & { maxRows?: number; maxCols?: number },
): PivotDropResult {
  const { payload, zone, index } = drop;
  const layout = { rowDims: [...drop.rowDims], colDims: [...drop.colDims], measures: [...drop.measures] };
  const refuse = (rejected: string) => ({ ...layout, ok: false, rejected });

  if (payload.kind === 'measure') {
    return zone === 'values'
      ? { ...layout, ok: true, measures: placed(layout.measures, payload.id, index) }
      : refuse('Measures go in Values');
  }
  if (zone === 'values') return refuse('Dimensions go in Rows or Columns');

  const [target, other] = zone === 'row' ? (['rowDims', 'colDims'] as const) : (['colDims', 'rowDims'] as const);
  // A limit of 0 is respected, because only null or undefined falls back to the default.
  const limit = (zone === 'row' ? drop.maxRows : drop.maxCols) ?? PIVOT_MAX_AXIS_DIMS;
  // Moving a field within its own list adds nothing, so it passes even when the list is full. With
  // category and product in the rows and a limit of 2, product can be moved but week is refused.
  if (without(layout[target], payload.id).length >= limit && !layout[target].includes(payload.id)) {
    return refuse(`${zone === 'row' ? 'Rows' : 'Columns'} can hold ${limit} fields. Remove one first.`);
  }
  // The index counts in the list as it was before the drop: product dropped at 0 on category,
  // product gives product, category. Taking the field off the other axis keeps a dimension from
  // standing on both. The computed keys must follow the spread to replace the old lists.
  return {
    ...layout,
    ok: true,
    [target]: placed(layout[target], payload.id, index),
    [other]: without(layout[other], payload.id),
  };
}

/** A second tap takes the dimension off again. */
export function assignPivotDim(
  tap: Omit<PivotLayout, 'measures'> & { axis: PivotAxis; id: string; max?: number },
): Omit<PivotDropResult, 'measures'> {
  const { axis, id, max } = tap;
  const target = axis === 'row' ? 'rowDims' : 'colDims';
  // Taking off is handled before the drop, so a full axis cannot prevent it.
  if (tap[target].includes(id))
    return { ok: true, rowDims: [...tap.rowDims], colDims: [...tap.colDims], [target]: without(tap[target], id) };
  const payload = { kind: 'dim', id, from: 'catalog' } as const;
  // Going through the drop gives a tap the same limit and the same move from the other axis.
  // Without an index the field lands at the end. Both limits get the same value, since only the
  // one for the tapped axis is read.
  const { measures, ...result } = dropPivotField({
    ...tap,
    payload,
    zone: axis,
    measures: [],
    maxRows: max,
    maxCols: max,
  });
  return result;
}
