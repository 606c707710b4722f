/*
 * Types each row's keys, split at spaces, through `applyKeypadKey` from an empty text and compares
 * the result.
 */
import { expect, test } from 'vitest';
import { applyKeypadKey } from './money-typing.ts';

test.each([
  ['0 0 7', '7'],
  ['. 5', '0.5'],
  ['1 . . 2 5 0 9', '1.25'],
  ['1 . backspace 0', '10'],
  ['9, 5 0', '9,50'],
  ['- 5 0', '50'],
])('the keys %s give %s', (keys, expected) => {
  expect(keys.split(' ').reduce((text, key) => applyKeypadKey(text, key), '')).toBe(expected);
});
