/*
 * Feeds typed texts to the two readers and compares the number, the null or the words of the
 * refusal that come back. The first table reads each text as a whole count, with four decimals and
 * as money in cents; the second reads changes, which may carry a sign.
 */
import { expect, test } from 'vitest';
import { readMoney, readNumber } from './typed-number.ts';

const WHOLE = 'Enter a whole number';
const NO_NUMBER = 'Enter a number of 0 or more';
const TWO = 'Enter at most 2 decimals';

type Answer = number | string | null;

// The row '1,500' shows how the readers differ: with four decimals it could be 1.5 or 1500 and is
// refused, while pieces and money take the comma as grouping and give 1500 and 150000 cents.
test.each<[typed: string, ofWhole: Answer, inParts: Answer, cents: Answer]>([
  ['12', 12, 12, 1200],
  ['1.5', WHOLE, 1.5, 150],
  ['2,5', WHOLE, 2.5, 250],
  ['9,50', WHOLE, 9.5, 950],
  ['0,500', WHOLE, 0.5, 50],
  [',5', WHOLE, 0.5, 50],
  ['1,500', 1500, 'Write 1.500 or 1500', 150_000],
  ['1,125,000', 1_125_000, 1_125_000, 112_500_000],
  ['1,234,567.5', WHOLE, 1_234_567.5, 123_456_750],
  ['1 500', 1500, 1500, 150_000],
  ['1\u202f500,25', WHOLE, 1500.25, 150_025],
  ['1500,5', WHOLE, 1500.5, 150_050],
  ['7.0', 7, 7, 700],
  // On the way to 12.5 and 12,5.
  ['12.', 12, 12, 1200],
  ['12,', 12, 12, 1200],
  ['0.1234', WHOLE, 0.1234, TWO],
  ['1.005', WHOLE, 1.005, TWO],
  ['0.12345', WHOLE, 'Enter at most 4 decimals', TWO],
  ['', null, null, null],
  [' ', null, null, null],
  ['-5', NO_NUMBER, NO_NUMBER, NO_NUMBER],
  ['1500,500', NO_NUMBER, NO_NUMBER, NO_NUMBER],
  ['1,23,4', NO_NUMBER, NO_NUMBER, NO_NUMBER],
  ['1 5', NO_NUMBER, NO_NUMBER, NO_NUMBER],
  ['1.500,25', NO_NUMBER, NO_NUMBER, NO_NUMBER],
  ['12abc', NO_NUMBER, NO_NUMBER, NO_NUMBER],
  ['.', null, null, null],
  ['1e3', NO_NUMBER, NO_NUMBER, NO_NUMBER],
  ['99999999999.99', WHOLE, 99_999_999_999.99, 9_999_999_999_999],
  ['036000291452', 'This number is too large', 'This number is too large', 'This number is too large'],
  ['6034000181142', 'This number is too large', 'This number is too large', 'This number is too large'],
  ['GH₵ 9,50', NO_NUMBER, NO_NUMBER, 950],
  ['US$5', NO_NUMBER, NO_NUMBER, NO_NUMBER],
])('"%s" is %s pieces, %s kg and %s cents', (typed, ofWhole, inParts, cents) => {
  const answers = [readNumber(typed), readNumber(typed, { decimals: 4 }), readMoney(typed)];
  // The refusal goes first because its value is null, which would otherwise look like an empty
  // field.
  expect(answers.map(({ value, refusal }) => refusal ?? value)).toEqual([ofWhole, inParts, cents]);
});

// A sign counts only in front, so '5-3' is refused, while a lone '-' still waits for its digits
// and gives null.
test.each([
  ['-2,5', -2.5],
  ['+1 000', 1000],
  ['−3', -3],
  ['-', null],
  ['-1,125', 'Write 1.125 or 1125'],
  ['5-3', 'Enter a number'],
])('as a change, "%s" is %s', (typed, expected) => {
  const { value, refusal } = readNumber(typed, { decimals: 4, signed: true });
  expect(refusal ?? value).toBe(expected);
});
