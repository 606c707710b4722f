/*
 * Renders names to static markup and checks which sizes get a span of their own, and that no text
 * is lost.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { WholeSizes } from './whole-sizes.tsx';

test.each([
  ['Baking powder 100 g', ['100 g']],
  ['Oil 1.5 L, 6 x 75 cl', ['1.5 L', '6 x', '75 cl']],
  ['Diapers size 4, 30', []],
  ['Exercise book, 40 leaves', []],
])('%s', (name, whole) => {
  const drawn = renderToStaticMarkup(<WholeSizes text={name} />);
  // Names without a size render no span, hence the empty lists.
  expect([...drawn.matchAll(/<span[^>]*>([^<]*)/g)].map(([, size]) => size)).toEqual(whole);
  expect(drawn.replace(/<[^>]*>/g, '')).toBe(name);
});
