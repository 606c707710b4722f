/*
 * Pins down the pure rules behind the report frame: columns, outlets, paging, key figures and
 * grouping by status. Most cases are tables of input and expected result, with lists joined into
 * short strings so that order is checked as well.
 */
import { expect, test } from 'vitest';
import { aggregateByStatus } from '../offered.ts';
import { parseStoredColumnKeys, resolveVisibleColumnKeys, toggleVisibleColumnKey } from './column-prefs.ts';
import { paginateReportRows, partitionReportKpis } from './layout-rules.ts';
import { outletScopeChipLabel, toggleOutletSelection } from './outlet-scope.ts';
import { groupItemsByStatus } from './status-groups.ts';

const availableKeys = ['a', 'b', 'c'];

// The first case keeps the stored order and drops the repeat; the last three have nothing usable
// and show the defaults "a, b".
test.for([
  ['["c","a","c"]', 'ca'],
  ['["gone","b",3]', 'b'],
  ['["gone"]', 'ab'],
  ['[]', 'ab'],
  ['{', 'ab'],
] as const)('the stored columns %s show %s', ([text, shown]) => {
  const stored = parseStoredColumnKeys(text);
  expect(resolveVisibleColumnKeys({ stored, availableKeys, defaultKeys: ['a', 'b'] }).join('')).toBe(shown);
});

test('the last column stays', () => {
  expect(toggleVisibleColumnKey({ current: ['b'], key: 'b', availableKeys })).toEqual(['b']);
});

// Null stands for all outlets, so switching B off leaves A and C, and switching it on again
// returns to null. Ids that are gone are ignored, and the last outlet stays selected.
test.for([
  [null, 'B', ['A', 'C'], '2 of 3 outlets'],
  [['A', 'C'], 'B', null, 'All 3 outlets'],
  [['B'], 'B', ['B'], 'Shop B'],
  [['gone', 'C'], 'A', ['A', 'C'], '2 of 3 outlets'],
  [['gone', 'C'], 'C', ['C'], 'Shop C'],
] as const)('outlets %j with %s toggled', ([selection, id, selectedIds, label]) => {
  const outlets = ['A', 'B', 'C'].map((id) => ({ id, name: `Shop ${id}` }));
  expect(toggleOutletSelection(outlets, selection, id)).toEqual(selectedIds);
  expect(outletScopeChipLabel({ outlets, selectedIds })).toBe(label);
});

// Page 9 is held to the last page, a size of 2.7 counts as 2, a size of 0 puts all rows on one
// page, and NaN leads to the first page.
test.for([
  [1, 0, [1, 2, 3, 4, 5]],
  [2, 2.7, [3, 4]],
  [9, 2, [5]],
  [Number.NaN, 2, [1, 2]],
] as const)('page %d of size %d', ([page, size, rows]) => {
  expect(paginateReportRows([1, 2, 3, 4, 5], page, size).pageRows).toEqual(rows);
});

test('a phone shows four figures until more are asked for', () => {
  const overflow = (expanded: boolean) =>
    partitionReportKpis({ items: [1, 2, 3, 4, 5], isWide: false, expanded }).overflow;
  expect([overflow(false), overflow(true)]).toEqual([[5], []]);
});

test('what needs a look is grouped first, and unknown statuses last', () => {
  const rows = [' ', 'Paid', 'Partially reversed', 'Failed', 'Paid'].map((label, index) => ({ label, id: `${index}` }));
  const labelOf = (row: { label: string }) => row.label;
  const entries = groupItemsByStatus(
    rows,
    labelOf,
    (row) => row.id,
    () => 100,
  );
  // Headings read "title=sum" and rows are their ids: Paid holds rows 1 and 4 at 100 cents each,
  // hence 200. The blank label ends up under "Unknown".
  expect(entries.map((entry) => (entry.type === 'row' ? entry.key : `${entry.title}=${entry.sumCents}`)).join()).toBe(
    'Failed=100,3,Paid=200,1,4,Partially reversed=100,2,Unknown=100,0',
  );
  expect(aggregateByStatus(rows, labelOf, () => 100)[1]).toEqual({ label: 'Paid', cents: 200, count: 2 });
});
