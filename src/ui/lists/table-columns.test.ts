/*
 * Checks the sorting, cell text and column widths of a table on small fixed cases.
 */
import { expect, test } from 'vitest';
import { cellContent, columnWidths, sortRows } from './table-columns.ts';

// Empty values come last in both directions, and figures inside a text compare as numbers.
test.each([
  [['Rice 10', '', 'rice 2'], 'ascending', ['rice 2', 'Rice 10', '']],
  [[0, null, -5, 12], 'descending', [12, 0, -5, null]],
  [[null, -1.5, -5], 'ascending', [-5, -1.5, null]],
] as const)('%j sorted %s', (values, direction, sorted) => {
  const rows = values.map((value) => ({ value }));
  expect(sortRows(rows, { key: 'value', direction }, true).map((row) => row.value)).toEqual(sorted);
});

test('a zero is shown, a missing field is not', () => {
  expect([{ stock: 0 }, {}].map((row) => cellContent({ key: 'stock', label: '' }, row))).toEqual(['0', '']);
});

test.each([
  [700, [400, 200, 100]],
  [200, [192, 96, 100]],
])('in %i px a width goes before a share, and no share gets too thin to read', (available, widths) => {
  // At 700 the fixed 100 leaves 600, shared 2 to 1. At 200 the shares stop at 96 per unit of
  // `flex`, though the sum then exceeds the room.
  const columns = [{ flex: 2 }, {}, { width: 100, flex: 5 }].map((column) => ({ key: '', label: '', ...column }));
  expect(columnWidths(columns, available)).toEqual(widths);
});
