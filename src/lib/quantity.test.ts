import { expect, test } from 'vitest';
import { unitNameFor } from './quantity.ts';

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
