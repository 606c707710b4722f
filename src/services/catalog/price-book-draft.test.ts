/*
 * Checks how typed cells of a price book grid become changes, warnings and counts, and where a
 * long grid is cut.
 */
import { expect, test } from 'vitest';
import {
  buildPriceBookChanges,
  buildPriceBookDraftRows,
  describeSaveWarnings,
  draftWarnings,
  summarizePriceBookDrafts,
} from './price-book-draft.ts';

/**
 * The cost lies above the public price, so one draft can earn both warnings: 1300 is over 1200 and
 * under 1400.
 */
const gridRow = (uom_id: string, book_price_cents: number | null) => ({
  product_id: 'cola',
  name: 'Cola',
  sku: null,
  barcode: null,
  uom_id,
  unit_label: uom_id,
  is_default_sell: false,
  public_price_cents: 1200,
  outlet_price_cents: 1200,
  cost_cents: 1400,
  book_price_cents,
  book_row_id: null,
});

test('only what was set or blanked is saved, and only what was set warns', () => {
  // Each pair is the saved price in cents and the text typed over it. 12.5 equals the saved 1250,
  // so that cell is unchanged.
  const cells = {
    kept: [1250, '12.5'],
    blanked: [1250, ' '],
    free: [null, '0'],
    dear: [null, '13'],
    wrong: [1250, '-3'],
  } as const;
  // The draft is replaced after the build, which fills it from the saved price.
  const rows = Object.entries(cells).flatMap(([unit, [saved, draft]]) =>
    buildPriceBookDraftRows([gridRow(unit, saved)]).rows.map((row) => ({ ...row, draft })),
  );
  expect(buildPriceBookChanges(rows).map((change) => [change.uom_id, change.sell_price_cents])).toEqual([
    ['blanked', null],
    ['free', 0],
    ['dear', 1300],
  ]);
  expect(rows.map(draftWarnings)).toEqual([[], [], ['below_cost'], ['above_public', 'below_cost'], []]);
  expect(summarizePriceBookDrafts(rows)).toEqual({
    setCount: 2,
    clearCount: 1,
    invalidCount: 1,
    warningRowCount: 2,
    dirty: 3,
  });
  // A code without a label is printed as it is.
  expect(describeSaveWarnings(['below_cost', 'odd'].map((code) => ({ code, book_price_cents: 5 })))).toEqual([
    'below cost: 0.05',
    'odd: 0.05',
  ]);
});

test.each([
  [500, false],
  [501, true],
])('a grid of %i rows is cut: %s', (length, truncated) => {
  // Exactly 500 rows fit, so nothing counts as cut until the 501st.
  const grid = buildPriceBookDraftRows(Array.from({ length }, (_, at) => gridRow(String(at), null)));
  expect([grid.rows.length, grid.truncated]).toEqual([500, truncated]);
});
