/*
 * Exercises the product card from touch to cart: presses go through quickStep, stepUnit and
 * addDefaultUnit into the real cart store, and the results are read back from its lines. Stock
 * labels, card states and catalog search are checked as plain return values. The cart store and
 * the search cache both live at module level, so the till is reset before each test and the search
 * tests depend on which array they pass.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { findByCode } from '#lib/barcode.ts';
import { useCartStore } from '#state/cart-store.ts';
import { CARTON, milk, resetTill, sellUnit, TIN } from '#tests/sample-cart.ts';
import { addDefaultUnit, quickStep, stepUnit } from './quick-step.ts';
import { searchCatalog } from './search.ts';
import { formatProductTillStockLabel, productCardState } from './stock.ts';

const lines = () => useCartStore.getState().items;

beforeEach(resetTill);

describe('the card’s stepper', () => {
  // Each row gives the unit's rules, the stock, the presses and the cart quantity after each
  // press. A unit sold from six starts at 6, goes to 7 and back to 6; the next minus would give 5,
  // below the minimum, so the line goes and 0 is read.
  test.each([
    ['sold from six', { min_sell_quantity: 6 }, 30, [1, 1, -1, -1], [6, 7, 6, 0]],
    ['loose', { is_fractional: true }, 30, [1, -1], [1, 0]],
    ['with two in stock', {}, 2, [1, 1, 1], [1, 2, 2]],
    ['limited to one', { max_sell_quantity: 1 }, 30, [1, 1], [1, 1]],
  ] as const)('%s', (_, rules, stock_quantity, steps, quantities) => {
    const product = milk({ stock_quantity }, [sellUnit('Tin', rules)]);
    // quickStep returns a non-empty string, so the && always goes on to read the quantity; a line
    // that is gone counts as 0.
    const after = steps.map((direction) => quickStep(product, direction) && (lines()[0]?.quantity ?? 0));
    expect(after).toEqual(quantities);
  });

  test('with several units it asks which, unless only one can be meant', () => {
    expect(quickStep(milk(), 1)).toBe('choose-unit');
    stepUnit(milk(), CARTON, 1);
    stepUnit(milk(), TIN, 1);
    expect(quickStep(milk(), -1)).toBe('choose-unit');
    // With the tin line gone only the carton is left, so a minus can mean nothing else and removes
    // it without asking.
    stepUnit(milk(), TIN, -1);
    quickStep(milk(), -1);
    expect(lines()).toEqual([]);
  });
});

// The first unit in the second row is the carton of 12, which three tins cannot fill. In the last
// row half a tin is left of a loose good: that half is added, so there is no refusal.
test.each([
  [milk({ stock_quantity: 0 }), 'Milk is out of stock.'],
  [milk({ stock_quantity: 3 }, [CARTON, TIN]), 'Milk: Only 3 tins in stock, need 12 for Carton.'],
  [milk({ default_sell_option: null }), 'Milk is not sold at the till.'],
  [milk({ stock_quantity: 0.5 }, [sellUnit('Tin', { is_fractional: true })]), null],
])('a touch that adds nothing says why: %#', (product, refusal) => {
  expect(addDefaultUnit(product)).toBe(refusal);
});

// Columns are stock, units, whether stock is ignored, label and the expected part of the card's
// state. 29 tins are 2 × 12 + 5, hence two cartons and five tins, while a loose base unit keeps
// 30.5 in tins alone. A null stock is not counted, so it has no label and sets no limit.
test.each([
  [29, [TIN, CARTON], false, '2 ctns 5 tins', { canIncrease: true, showLowStockStyle: false }],
  [30.5, [{ ...TIN, is_fractional: true }, CARTON], false, '30.5 tins', { canIncrease: true }],
  [
    30,
    [
      { ...TIN, uom_abbreviation: 'PC' },
      { ...CARTON, uom_abbreviation: 'CART' },
    ],
    false,
    '2 cartons 6 pcs',
    {},
  ],
  [5, [TIN], false, '5 tins', { canIncrease: true, showLowStockStyle: true }],
  [3, [CARTON], false, '0.25 ctns', { canIncrease: false, showLowStockStyle: true }],
  [0, [TIN, CARTON], false, '0 tins', { canIncrease: false, showLowStockStyle: true }],
  [0, [TIN], true, '0 tins', { canIncrease: true }],
  [null, [], false, null, { canIncrease: true, showLowStockStyle: false }],
])('a card with a stock of %s', (stock_quantity, units, ignoreStock, label, state) => {
  const product = milk({ stock_quantity }, units);
  expect(formatProductTillStockLabel(product)).toBe(label);
  expect(productCardState(product, [], ignoreStock)).toMatchObject(state);
});

describe('finding goods', () => {
  // 600123 is the barcode of one product and the stock code of another, which lets the scan test
  // show which of them wins.
  const goods = [
    ['Brown rice 5 kg', 'NP-10', '600123'],
    ['Liquorice', 'NP-1', null],
    ['Nkatiɛ brülée', null, null],
    ['Rice cooker', '600123', null],
  ].map(([name, sku = null, barcode = null]) => ({ name: name ?? '', sku, barcode, shelf_label_name: null }));

  test.each([
    ['rice', ['Rice cooker', 'Brown rice 5 kg', 'Liquorice']],
    ['5 RICE', ['Brown rice 5 kg']],
    ['nkatie brul', ['Nkatiɛ brülée']],
    ['NP-1', ['Liquorice', 'Brown rice 5 kg']],
  ])('by "%s"', (query, names) => {
    expect(searchCatalog(goods, query).map(({ name }) => name)).toEqual(names);
  });

  test('another letter finds what a new search would, also after one is taken back', () => {
    const typed = ['r', 'ri', 'r', 'ri 5', 'rice', 'ice', 'n', 'np-1', 'np-10', 'np-1'];
    // Every copy is a new array, which makes prepareSearch drop the places found before. The next
    // line passes one array throughout, so its searches may narrow the previous result; mixing the
    // two loops would reset that each time and test nothing.
    const anew = typed.map((text) => searchCatalog([...goods], text));
    expect(typed.map((text) => searchCatalog(goods, text))).toEqual(anew);
  });

  test('a scan means a whole code, and a barcode before a stock code', () => {
    const found = ['600123', 'np-1', '60012'].map((code) => findByCode(goods, code)?.name);
    expect(found).toEqual(['Brown rice 5 kg', 'Liquorice', undefined]);
  });

  // A twelve-digit UPC-A code is the same as the thirteen-digit EAN with a leading zero, and
  // scanners may report either.
  test.each([
    ['036000291452', '0036000291452'],
    ['0036000291452', '036000291452'],
    ['shelf-7b', 'SHELF-7B'],
  ])('a barcode stored as %s is found by %s', (barcode, scanned) => {
    const tissues = { name: 'Tissues', sku: null, barcode, shelf_label_name: null };
    expect(findByCode([...goods, tissues], scanned)).toBe(tissues);
    expect(searchCatalog([...goods, tissues], scanned)).toEqual([tissues]);
  });
});
