/*
 * Checks how quantities in base units are put into words and turned back into changes. The first
 * table sends one quantity through the stock breakdown, the till label, the base total and the
 * signed movement label, so the five texts can be compared side by side. The other cases cover the
 * edit field, which picks packs or pieces, and the warehouse entry, which yields a signed change
 * in base units or throws.
 */
import { expect, test } from 'vitest';
import { warehouseChangeOf } from '../warehouse/warehouse-change.ts';
import { fromBaseQuantityForEdit } from './offered.ts';
import {
  decomposeStock,
  formatMovementQuantityLabel,
  formatStockBaseSecondary,
  formatTillStockLabel,
} from './packaging.ts';

const carton = { uomId: 'ctn', conversionFactor: 12, name: 'Carton', abbr: 'ctn' };
const piece = { uomId: 'pc', conversionFactor: 1, name: 'Piece', abbr: 'pc' };
/**
 * Carton stands here twice, with 6 and with 12, and `x` has a factor of 0. Normalizing keeps the
 * 12 and drops `x`, so 26 reads as 2 cartons and 2 pieces.
 */
const units = [piece, { ...carton, conversionFactor: 6 }, carton, { ...carton, uomId: 'x', conversionFactor: 0 }];

// At -5 the stock texts read 0 while the movement keeps its sign.
test.each([
  [26, '2 ctn · 2 pc', '2 Cartons · 2 Pieces', '2 ctns 2 pcs', '26 Pieces total', '+2 ctn · 2 pc'],
  [24, '2 ctn', '2 Cartons', '2 ctns', '24 Pieces total', '+2 ctn'],
  [0, '0 pc', '0 Pieces', '0 pcs', null, '0 pc'],
  [-5, '0 pc', '0 Pieces', '0 pcs', null, '-5 pc'],
])('%d pieces read %s', (quantity, ...texts) => {
  const stock = decomposeStock(quantity, units);
  const moved = formatMovementQuantityLabel(quantity, units, 'pc', { signed: true });
  expect([
    stock.short,
    stock.long,
    formatTillStockLabel(quantity, units),
    formatStockBaseSecondary(stock),
    moved,
  ]).toEqual(texts);
});

// 30 / 12 is 2.5, so the piece is used; 36 / 12 is 3.
test('an edit field speaks in packs only where they come out even', () => {
  expect([30, 36].map((base) => fromBaseQuantityForEdit(base, carton, piece))).toEqual([
    { qty: 30, unit: piece },
    { qty: 3, unit: carton },
  ]);
});

test.each([
  [{ mode: 'delta', amount: -5, factor: 12, isFractional: false }, -60],
  [{ mode: 'delta', amount: 0.5, factor: 1, isFractional: true }, 0.5],
  [{ mode: 'delta', amount: 0.5, factor: 1, isFractional: false }, 'whole number'],
  [{ mode: 'delta', amount: null, factor: 1, isFractional: true }, 'non-zero number'],
  [{ mode: 'set', counted: 7.4, current: 7 }, 0.4],
  [{ mode: 'set', counted: 0, current: 10 }, -10],
  [{ mode: 'set', counted: null, current: 10 }, 'valid count'],
] as const)('at a warehouse, %j gives %s', (entry, change) => {
  if (typeof change === 'number') expect(warehouseChangeOf(entry)).toBe(change);
  else expect(() => warehouseChangeOf(entry)).toThrow(change);
});
