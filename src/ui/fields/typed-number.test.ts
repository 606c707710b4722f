/*
 * Checks the helpers that clean a typed number, tell why it is refused, and apply the keys of a
 * keypad.
 */
import { expect, test } from 'vitest';
import { applyKeypadKey, cleanTypedNumber, typedNumberRefusal } from './typed-number.ts';

test.each([
  ['12.345', 2, '12.34'],
  ['1.2.3', 2, '1.23'],
  ['₵1,300.5', 2, '1300.5'],
  ['2.5', 0, '2'],
])('%s typed with %i decimals reads %s', (typed, decimals, expected) => {
  expect(cleanTypedNumber(typed, decimals)).toBe(expected);
});

// "1,200.0" passes as a whole number since its decimal is zero; "1,5" fails since three digits
// must follow a comma.
test.each([
  ['1.5', 0, 'Enter a whole number'],
  ['1.2345', 3, 'Enter at most 3 decimals'],
  ['-3', 0, 'Enter a number of 0 or more'],
  ['1,5', 2, 'Enter a number of 0 or more'],
  ['1/2', 2, 'Enter a number of 0 or more'],
  ['6001234567890', 0, 'This number is too large'],
  ['1,200.0', 0, null],
  ['.5', 1, null],
  ['', 0, null],
])('%s with %i decimals is refused with: %s', (typed, decimals, expected) => {
  expect(typedNumberRefusal(typed, decimals)).toBe(expected);
});

test.each([
  ['0 0 7', '7'],
  ['. 5', '0.5'],
  ['1 . . 2 5 9', '1.25'],
  ['1 . backspace 0', '10'],
])('the keys %s give %s', (keys, expected) => {
  // Starts empty with the default of two decimals, so in the third row the second point and the 9
  // are dropped.
  expect(keys.split(' ').reduce((text, key) => applyKeypadKey(text, key), '')).toBe(expected);
});
