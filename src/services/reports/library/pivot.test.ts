/*
 * Checks the layout moves and the finished cube through their exported functions, with no
 * rendering. The layout cases start from one shared layout and compare the outcome with it, which
 * also shows that a refusal changes nothing. The cube cases build a small table from two product
 * rows and a total row, then vary sorting, folding and measures through overrides.
 */
import { expect, test } from 'vitest';
import { buildPivotCubeView, findPivotCell, type PivotCubeInput } from './pivot-cube.ts';
import { assignPivotDim, dropPivotField, parsePivotDragPayload } from './pivot-layout.ts';

const layout = { rowDims: ['category', 'product'], colDims: ['outlet'], measures: ['net_merchandise', 'units'] };

// The last column holds only what differs from the shared layout. The index 0 cases cover a move
// within the same list and one across the axes.
test.each([
  ['measure', 'units', 'row', undefined, { rejected: 'Measures go in Values' }],
  ['dim', 'week', 'values', undefined, { rejected: 'Dimensions go in Rows or Columns' }],
  ['dim', 'week', 'row', undefined, { rejected: 'Rows can hold 2 fields. Remove one first.' }],
  ['dim', 'product', 'row', 0, { rowDims: ['product', 'category'] }],
  ['dim', 'product', 'col', 0, { rowDims: ['category'], colDims: ['product', 'outlet'] }],
  ['measure', 'net_merchandise', 'values', undefined, { measures: ['units', 'net_merchandise'] }],
] as const)('the %s %s dropped on %s at %s', (kind, id, zone, index, change) => {
  const result = dropPivotField({ ...layout, payload: { kind, id, from: 'catalog' }, zone, index });
  // The expected ok follows from the case itself: it is false exactly when a rejection text is
  // listed.
  expect(result).toEqual({ ...layout, ...change, ok: !('rejected' in change) });
});

test('a tap toggles a dimension or moves it over; foreign drag data is ignored', () => {
  expect(assignPivotDim({ ...layout, axis: 'row', id: 'product' }).rowDims).toEqual(['category']);
  expect(assignPivotDim({ ...layout, axis: 'col', id: 'product' })).toEqual({
    ok: true,
    rowDims: ['category'],
    colDims: ['outlet', 'product'],
  });
  for (const data of ['hello', '{"kind":"measure","id":"units","from":"row"}', '{"kind":"dim","id":"","from":"row"}'])
    expect(parsePivotDragPayload(data)).toBeNull();
});

/**
 * The basket of a row is its own average, 10 for Brown and 80 for White, so adding them up would
 * give 90. No field belongs to column b, which therefore has to stay empty.
 */
const row = (product: string, net: number, count: number) => ({
  row_key: product,
  category: 'Rice',
  product,
  net_merchandise_cents: net,
  tx_count: count,
  units: count,
  soh_qty: 1,
  'a:net_merchandise': net,
  'a:tx_count': count,
  'a:basket': net / count,
});

/**
 * The total row stands between the products on purpose, so a test fails if it is not moved to the
 * end.
 */
const cube = (more: Partial<PivotCubeInput> = {}) =>
  buildPivotCubeView({
    ...layout,
    columns: ['a', 'b', '__total__'].flatMap((col_key) =>
      ['net_merchandise', 'basket'].map((measure) => ({
        key: `${col_key}:${measure}`,
        col_key,
        measure,
        labels: [col_key.toUpperCase()],
      })),
    ),
    rows: [row('Brown', 20, 2), { row_key: '__total__', net_merchandise_cents: 100 }, row('White', 80, 1)],
    formatMoney: (cents) => `${cents}p`,
    rangeDays: 7,
    ...more,
  });

test('a group sums its rows, the total stays last, and a folded column gives way', () => {
  const view = cube({ sort: { measure: 'net_merchandise', direction: 'desc' }, collapsedColumns: new Set(['a']) });
  expect(view.groups.map(({ labels }) => labels[0])).toEqual(['B', '+ A', 'Grand Total']);
  // The group has 2 in stock and 3 sold in 7 days, about 4.7 days of cover, so 'low'. White has
  // exactly 7 days and is 'ok', while Brown has 3.5. The heat is read from the grand total, the
  // third cell.
  expect(
    view.rows.map(({ key, cells, stockBand }) => [key, stockBand, ...cells.map(({ text }) => text), cells[2]?.heat]),
  ).toEqual([
    ['group:Rice', 'low', '—', '100p', '100p', 0],
    ['White', 'ok', '—', '80p', '80p', 1],
    ['Brown', 'low', '—', '20p', '20p', 0.25],
    ['__total__', null, '—', '—', '100p', 0],
  ]);
  expect(findPivotCell(cube(), { rowKey: 'White', colKey: 'a', measure: 'net_merchandise' })?.echo).toBe(
    'Category Rice × Product White × Outlet A · Net · 80p',
  );
});

test('the basket of a folded group is an average in every column, never a sum of averages', () => {
  const { rows } = cube({ measures: ['basket'], collapsedGroups: new Set(['Rice']) });
  expect(rows.map(({ kind }) => kind)).toEqual(['group', 'total']);
  // Both filled cells are (20 + 80) / (2 + 1), rounded to 33.
  expect(rows[0]?.cells.map(({ numeric }) => numeric)).toEqual([33, null, 33]);
});
