/*
 * Checks which unit names take a plural, and which figures are tied to the word behind them.
 */
import { expect, test } from 'vitest';
import { unitNameFor, withUnbrokenFigures } from './quantity.ts';

test.each([
  [1, 'box', 'box'],
  [5, 'box', 'boxes'],
  [2, 'bunch', 'bunches'],
  [0.5, 'carton', 'cartons'],
  [3, 'pcs', 'pcs'],
  [2.5, 'kg', 'kg'],
  [2, 'ctn', 'ctn'],
  [2, 'BOX', 'BOX'],
])('%d of "%s" are %s', (count, name, spoken) => {
  expect(unitNameFor(count, name)).toBe(spoken);
});

test.each([
  ['Baking powder 100 g', ['100 g']],
  ['Oil 1.5 L, 6 x 75 cl', ['1.5 L', '6 x', '75 cl']],
  ['38 olonkas · 1.25 kg', ['38 olonkas', '1.25 kg']],
  ['Diapers size 4, 30', []],
])('%s', (text, whole) => {
  // Splitting at plain spaces leaves the tied pairs whole, each with its no-break space inside.
  const drawn = withUnbrokenFigures(text);
  const parts = drawn.split(' ').filter((part) => part.includes('\u00a0'));
  expect(parts.map((part) => part.replace('\u00a0', ' ').replace(/,$/, ''))).toEqual(whole);
  // Turning those spaces back must restore the text, so nothing else was changed.
  expect(drawn.replaceAll('\u00a0', ' ')).toBe(text);
});
