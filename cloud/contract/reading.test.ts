/*
 * Checks how sent values are read: names directly through inOneLine, days and times through
 * readers that readerFor makes from a small shape. Undefined stands for a value that was refused.
 */
import { expect, test } from 'vitest';
import { inOneLine, readerFor } from './reading.ts';
import { date, time } from './words.ts';

test.each([
  ['Aveyime\u200B Mills\u00AD', 'Aveyime Mills'],
  ['\u202A024 400 0001\u202C', '024 400 0001'],
  ['Kofi\u200D Mensah', 'Kofi Mensah'],
  ['Drinks \u2764\uFE0F \u{1F469}\u{1F3FD}\u200D\u{1F373}', 'Drinks \u2764\uFE0F \u{1F469}\u{1F3FD}\u200D\u{1F373}'],
])('of a name only what people see counts, and its pictures stay whole: %j', (sent, read) => {
  expect(inOneLine(sent)).toBe(read);
});

// Hour 24 is the next day's midnight. February 30th is refused, not moved into March, and signed
// years are refused because they would sort wrongly as texts.
test.each([
  ['2027-01-02T03:04:05Z', '2027-01-02T03:04:05.000Z'],
  ['2027-01-02T24:00:00.000Z', '2027-01-03T00:00:00.000Z'],
  ['2027-02-30T03:04:05.000Z', undefined],
  ['-002026-01-02T03:04:05.000Z', undefined],
  ['+012027-01-02T03:04:05.000Z', undefined],
])('times can be compared as texts: %s', (sent, read) => {
  expect(readerFor({ at: time })({ at: sent }).at).toBe(read);
});

test('a day that its month lacks is none', () => {
  const sent = { leap: '2028-02-29', common: '2027-02-29' };
  expect(readerFor({ leap: date, common: date })(sent)).toEqual({ leap: '2028-02-29' });
});
