/*
 * Checks in tables how cents become text and how text becomes cents again. The formatters take
 * minor units, so the table of short forms lists major units and multiplies them by 100 on the way
 * in. The closing test joins both directions, feeding what one function shows to the other.
 */
import { expect, test } from 'vitest';
import {
  formatCurrency,
  formatCurrencyCompact,
  formatCurrencyStatShorthand,
  formatMoneyInput,
  formatPrice,
  SUPPORTED_CURRENCIES,
  withShortSign,
} from './money.ts';
import { parseCurrency } from './offered.ts';

// A code without a symbol stands for itself. The last row is -0.002 in major units, which rounds
// to 0.00 and so loses its minus.
test.each([
  [250075, 'GHS', '₵2,500.75'],
  [-1250, 'USD', '$-12.50'],
  [undefined, 'GHS', '₵0.00'],
  [100, 'JPY', 'JPY1.00'],
  [12.5, '', '₵0.13'],
  [-0.2, 'GHS', '₵0.00'],
])('%s cents of %s show as %s', (cents, code, text) => expect(formatCurrency(cents, code)).toBe(text));

// The two forms round at different moments: 999,999 is still below a million when the first picks
// K, while the second rounds to 1,000,000 before it picks M.
test.each([
  [999.99, '₵999.99', '₵999.99'],
  [1000, '₵1K', '₵1,000.00'],
  [1250, '₵1.3K', '₵1,250.00'],
  [99_950, '₵100K', '₵99,950.00'],
  [123_456, '₵123K', '₵120K'],
  [999_999, '₵1000K', '₵1M'],
  [1_049_999, '₵1M', '₵1.05M'],
  [1_050_000, '₵1.1M', '₵1.05M'],
  [1_250_000_000, '₵1.3B', '₵1.25B'],
  [-45_600, '₵-45.6K', '₵-45,600.00'],
])('%s shortens to %s and %s', (major, stat, compact) => {
  expect([formatCurrencyStatShorthand(major * 100, 'GHS'), formatCurrencyCompact(major * 100, 'GHS')]).toEqual([
    stat,
    compact,
  ]);
});

test('a price that is not set is a dash, and ready-made labels take the short sign', () => {
  expect([formatPrice(null, 'GHS'), formatPrice(0, 'GHS'), formatPrice(123456, 'KES')]).toEqual([
    '—',
    '₵0.00',
    'KSh1,234.56',
  ]);
  expect(['Loss GH₵8.53', 'Price: ₵ 12.50', '5.0%'].map((label) => withShortSign(label, 'GHS'))).toEqual([
    'Loss ₵8.53',
    'Price: ₵12.50',
    '5.0%',
  ]);
});

// A trailing point already counts as decimals, so padding adds nothing to it.
test.each([
  ['9876543.219', '9,876,543.21', '9,876,543.21'],
  ['₵ 2500', '2,500', '2,500.00'],
  ['2500.', '2,500.', '2,500.'],
  ['0012', '0,012', '0,012.00'],
  ['1.2.3', '1.2', '1.2'],
  ['abc', '', ''],
])('typing %s shows %s, padded %s', (typed, live, padded) => {
  expect([formatMoneyInput(typed), formatMoneyInput(typed, true)]).toEqual([live, padded]);
});

// Halves go up, towards zero for a negative: -1234.5 becomes -1234.
test.each([
  ['KSh 1,000', 100000],
  ['-12.345', -1234],
  ['1.005', 101],
  ['abc', 0],
  ['1e999', 0],
])('%s reads as %s cents', (text, cents) => expect(parseCurrency(text)).toBe(cents));

test.each(SUPPORTED_CURRENCIES)('what is shown in %s reads back as the same amount', (code) => {
  for (const cents of [123456789, -1250]) expect(parseCurrency(formatCurrency(cents, code))).toBe(cents);
});
