/*
 * Pins down how a product's units are judged before saving, stepped through, chosen by default and
 * put into words. The cases start from a sound pair, a tin as base unit and a carton of 12, and
 * mostly change one field, so that a failure points at one rule.
 */
import { expect, test } from 'vitest';
import { pickDefaultSellableUom } from './offered.ts';
import { cycleSellableUom, displayQtyFromBase, formatFocusQty, sellableUomList } from './sellable-units.ts';
import { type UnitStackRow, validateUomStackBeforeSave } from './unit-stack.ts';

const tin = { uom_id: 'tin', conversion_factor: 1, allow_selling: true, is_default_pos: true };
const carton = {
  uom_id: 'carton',
  conversion_factor: 12,
  allow_selling: true,
  sell_price_cents: 100,
  uom_name: 'Carton',
};

// Each case gives the stack, the base unit's id and a part of the expected complaint, with null
// for a stack that passes. The second shows that a unit smaller than the base, with factor 0.5, is
// allowed.
test.each<[UnitStackRow[], string | null, string | null]>([
  [[tin, carton], 'tin', null],
  [[tin, { ...carton, conversion_factor: 0.5 }], 'tin', null],
  [[], null, 'at least one unit'],
  [[carton], 'tin', 'Exactly one base unit is required'],
  [[tin, carton], 'carton', 'factor of 1'],
  [[tin, { ...carton, conversion_factor: 1 }], 'tin', 'CARTON has an invalid pack size'],
  [[tin, { ...carton, conversion_factor: 1 }], null, 'with factor 1 is required'],
  [[tin, { ...carton, sell_price_cents: null }], 'tin', 'CARTON is sellable but has no'],
  [[tin, { ...carton, is_default_pos: true }], 'tin', 'one POS default'],
  [[tin, { ...carton, marketplace_enabled: true }], 'tin', 'one Marketplace default'],
])('stack %# is judged', (rows, baseId, problem) => {
  // The naming function returns the id in capitals, so "CARTON" in a message proves that it was
  // used.
  const verdict = validateUomStackBeforeSave(rows, (id) => id.toUpperCase(), baseId);
  expect(verdict).toEqual(problem && expect.stringContaining(problem));
});

test('units run from the largest down and round again; the base unit counts even where it is not sold', () => {
  // The tin stays in the list as base unit although it isn't sold; the pallet drops out.
  const rows = [{ ...tin, allow_selling: false }, carton, { ...carton, uom_id: 'pallet', allow_selling: false }];
  const list = sellableUomList(rows, 'tin');
  expect(['carton', 'tin'].map((id) => cycleSellableUom(list, id)?.uom_id)).toEqual(['tin', 'carton']);
  expect(pickDefaultSellableUom(rows, 'tin').name).toBe('Carton');
  expect(pickDefaultSellableUom([], 'tin')).toEqual({ uom_id: 'tin', conversion_factor: 1, name: 'Unit' });
  // `list[0]` is the carton: 24 makes 2 packs, 25 does not divide evenly and stays 25, and -3
  // counts as 0.
  expect([24, 25, -3].map((base) => displayQtyFromBase(base, list[0]))).toEqual([2, 25, 0]);
});

test.each([
  [30, 12, '2.5 cartons'],
  [12, 12, '1 carton'],
  [5, 1, '5 units'],
])('%d in packs of %d reads "%s"', (base, factor, text) => {
  expect(formatFocusQty(base, factor, 'carton')).toBe(text);
});
