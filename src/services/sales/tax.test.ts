/*
 * Pins the cent arithmetic of prices that include tax: splitting an amount, taxing a cart, merging
 * components, giving tax back on a return and reading a store's tax settings. The tables hold
 * inputs beside their expected results, with rounding and odd input among the rows. The shares
 * must add up to the whole tax, so a change in rounding shows up as a difference of one cent.
 */
import { expect, test } from 'vitest';
import {
  calculateCartTax,
  calculateTaxFromDisplayPrice,
  decomposeInclusiveFlat,
  mergeComponentAmounts,
  proportionalReturnTax,
} from '#lib/trade/money/tax.ts';
import {
  GHANA_DEFAULT_TAX_COMPONENTS as GHANA,
  resolveStoreTaxConfig,
  type StoreTaxSource,
} from '#lib/trade/money/tax-config.ts';
import { calculateCartSubtotal, formatTaxInfo } from './offered.ts';

const centsOf = ({ components }: { components: { cents: number }[] }) => components.map(({ cents }) => cents);

// 10000 / 1.2 rounds to 8333, leaving 1667 to share as 1250 + 208 + 209. An exempt amount has no
// components at all, while a disabled tax keeps its three at zero. Negative and NaN amounts count
// as zero.
test.each([
  [10000, {}, 8333, [1250, 208, 209]],
  [999, {}, 833, [125, 21, 20]],
  [999, { taxExempt: true }, 999, []],
  [999, { taxEnabled: false }, 999, [0, 0, 0]],
  [-5, {}, 0, [0, 0, 0]],
  [Number.NaN, {}, 0, [0, 0, 0]],
])('%d with %j is %d before tax, and the shares are %j', (amount, options, preTax, shares) => {
  const split = decomposeInclusiveFlat(amount, GHANA, options);
  expect([split.preTaxAmount, centsOf(split)]).toEqual([preTax, shares]);
});

// A rate may be given as a fraction or as a percentage; both forms here mean 15 percent.
test.each([0.15, 15])('a single rate of %d takes 150 out of 1150', (rate) => {
  const split = calculateTaxFromDisplayPrice(1150, rate, true);
  expect(split.components).toEqual([{ code: 'TAX', name: 'Tax', rate_percent: 15, cents: 150 }]);
  expect(formatTaxInfo(split, 'GHS')).toBe('Tax (15.00%): ₵1.50');
});

test('a cart is taxed line by line, but for what is exempt', () => {
  const lines = [
    { quantity: 3, priceCents: 333 },
    { quantity: 0.5, priceCents: 1000, taxExempt: true },
  ];
  // The first line is 999, of which 166 is tax and 833 is not. The exempt line adds its full 500
  // to the subtotal, giving 1333.
  expect([calculateCartTax(lines, 0.2, true, GHANA), calculateCartSubtotal(lines, 0.2, true, GHANA)]).toEqual([
    166, 1333,
  ]);
  // With no components the single rate applies: 999 / 1.11 is 900, so 99 is tax.
  expect([calculateCartTax(lines, 0.11, true, []), calculateCartTax(lines, 0.2, false, GHANA)]).toEqual([99, 0]);
});

test('components merge by code, whatever its case', () => {
  const merged = mergeComponentAmounts([{ code: 'vat', name: 'First', rate_percent: 15, cents: 5 }], null, [
    { code: 'VAT', name: 'Second', cents: 7 },
    { cents: 9 },
  ]);
  // The first name and rate are kept and the cents added, 5 + 7. The null list and the entry
  // without a code leave no trace.
  expect(merged).toEqual([{ code: 'VAT', name: 'First', rate_percent: 15, cents: 12 }]);
});

// 4000 of 10000 gives 666.8, rounded to 667. A return above the sale's total is capped at the full
// 1667.
test.each([
  [4000, 667, [500, 83, 84]],
  [12000, 1667, [1250, 208, 209]],
  [0, 0, []],
])('returning %d of 10000 gives back %d of tax', (returned, tax, shares) => {
  const back = proportionalReturnTax(decomposeInclusiveFlat(10000, GHANA).components, 1667, returned, 10000);
  expect([back.taxCents, centsOf(back)]).toEqual([tax, shares]);
});

// A country code outranks the currency, as the NG rows show. Unreadable settings fall back to the
// default for Ghana, and a list with no enabled component turns tax off despite the store's own
// rate.
test.each<[StoreTaxSource, number, boolean]>([
  [{ country_code: 'GHA' }, 0.2, true],
  [{ store_code: '123-456-gh', tax_configuration: '{broken' }, 0.2, true],
  [{ currency_code: 'GHS', tax_configuration: { taxes_enabled: false } }, 0, false],
  [{ currency_code: 'GHS', tax_configuration: { taxes_enabled: false, tax_included: true } }, 0.2, true],
  [{ currency_code: 'GHS', tax_included: 0 }, 0, false],
  [{ country_code: 'NG', currency_code: 'GHS', tax_rate: 15 }, 0.15, true],
  [{ country_code: 'NG', tax_configuration: '{"default_tax_rate":12.5}' }, 0.125, true],
  [{ tax_rate: 15, tax_configuration: { components: [{ code: 'X', rate_percent: 5, enabled: false }] } }, 0, false],
])('%j is taxed at %d: %s', (store, taxRate, taxEnabled) => {
  expect(resolveStoreTaxConfig(store)).toMatchObject({ taxRate, taxEnabled });
});
