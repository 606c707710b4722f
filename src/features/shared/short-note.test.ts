/*
 * Checks that `leadOf` cuts at the last end within 90 letters, or else at the first end after
 * them.
 */
import { expect, test } from 'vitest';
import { leadOf } from './short-note.tsx';

/**
 * With 107 letters it passes the limit alone.
 */
const LONG =
  'what is changed, voided, cancelled or bounces later counts on that later day, so a past day stays as it was';

test.each([
  ['After returns.', 'After returns.'],
  [`Adum · 01 Dec – 29 Dec 2026 · ${LONG}. More.`, 'Adum · 01 Dec – 29 Dec 2026'],
  [`Returns are not taken off. At ₵1.50 each. ${LONG}.`, 'Returns are not taken off. At ₵1.50 each.'],
  [`${LONG}. More.`, `${LONG}.`],
  [LONG, LONG],
])('of "%s" stands on the line: "%s"', (text, lead) => {
  expect(leadOf(text)).toBe(lead);
});
