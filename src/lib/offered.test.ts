/*
 * Checks that two kinds of input give one local date, and that unreadable text is kept.
 */
import { expect, test } from 'vitest';
import { formatDateOnly, formatDisplayDate } from './offered.ts';

/**
 * Built from local parts, so the expected texts hold in every time zone; month 2 is March.
 */
const afternoon = new Date(2024, 2, 5, 14, 7, 9);

test.each([
  [afternoon.getTime(), '05-Mar-2024', '05-Mar-2024 14:07:09'],
  [afternoon.toISOString(), '05-Mar-2024', '05-Mar-2024 14:07:09'],
  ['soon', 'soon', 'soon'],
])('%s shows as %s', (value, day, dayAndTime) => {
  expect([formatDateOnly(value), formatDisplayDate(value)]).toEqual([day, dayAndTime]);
});
