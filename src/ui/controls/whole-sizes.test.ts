/*
 * Checks which sizes in a product name are held together by a no-break space, and that the name is
 * otherwise unchanged.
 */
import { expect, test } from 'vitest';
import { wholeSizes } from './whole-sizes.ts';

test.each([
  ['Baking powder 100 g', ['100 g']],
  ['Oil 1.5 L, 6 x 75 cl', ['1.5 L', '6 x', '75 cl']],
  ['Diapers size 4, 30', []],
  ['Exercise book, 40 leaves', []],
])('%s', (name, whole) => {
  const drawn = wholeSizes(name);
  // Splitting at plain spaces leaves a joined size in one piece.
  const parts = drawn.split(' ').filter((part) => part.includes('\u00a0'));
  expect(parts.map((part) => part.replace('\u00a0', ' ').replace(/,$/, ''))).toEqual(whole);
  expect(drawn.replaceAll('\u00a0', ' ')).toBe(name);
});
