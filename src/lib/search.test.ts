/*
 * Checks which goods a query finds, and in what order.
 */
import { expect, test } from 'vitest';
import { searchByWords } from './search.ts';

const GOODS = ['Mosquito coils', 'Noodles with vegetable', 'Red palm oil 1 L', 'Toilet roll', 'Vegetable oil 5 L'];

// "Oil" also sits inside "coils" and "toilet": those come last, and within a rank the order of
// GOODS stays.
test.each([
  [' Oil', ['Red palm oil 1 L', 'Vegetable oil 5 L', 'Mosquito coils', 'Toilet roll']],
  ['vegetable', ['Vegetable oil 5 L', 'Noodles with vegetable']],
  ['oil veg', ['Vegetable oil 5 L']],
  ['', GOODS],
])('what is found for "%s" begins with what was most likely meant', (query, found) => {
  expect(searchByWords(GOODS, query, (name) => name)).toEqual(found);
});
