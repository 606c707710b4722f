/*
 * Runs the helpers in the order they build on each other: shape after each key, complete the year,
 * then read.
 */
import { expect, test } from 'vitest';
import { completeYear, readTypedDay, shapeTypedDay } from './typed-day.ts';

test.each([
  ['03042026', '2026-04-03'],
  ['03/04/2026', '2026-04-03'],
  ['3.4.26', '2026-04-03'],
  ['030420269', '2026-04-03'],
  ['29022028', '2028-02-29'],
  ['29022026', ''],
  ['04/13/2026', ''],
  ['00/01/2026', ''],
  ['03/04/202', ''],
])('typing %s key by key gives "%s"', (keys, day) => {
  // "03042026" passes through "03/0" and "03/04/2"; the ninth digit of "030420269" is cut.
  const text = [...keys].reduce((before, key) => shapeTypedDay(before + key, before), '');
  expect(readTypedDay(completeYear(text))).toBe(day);
});

test('a pasted day is read, and a correction in the middle moves nothing', () => {
  expect(shapeTypedDay('2026-04-03', '')).toBe('03/04/2026');
  expect(shapeTypedDay('013/04/2026', '03/04/2026')).toBe('013/04/2026');
});
