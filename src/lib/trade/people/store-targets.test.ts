/*
 * Runs stored audiences in several spellings through the plain label and the badges, which part
 * ways where the audience is unclear.
 */
import { expect, test } from 'vitest';
import { storeAudienceBadges, storeAudiencePlainLabel } from './store-targets.ts';

test.each([
  ['{b2b}', 'Companies', 'B2B'],
  [' organization ', 'Companies', 'B2B'],
  ['["Consumer","b2c"]', 'Shoppers', 'B2C'],
  ['{b2c, b2b}', 'Branch', 'B2C,B2B'],
  ['[b2b', 'Branch', 'B2C'],
  [null, 'Branch', 'B2C'],
])('the audience %j', (value, label, badges) => {
  expect(storeAudiencePlainLabel(value)).toBe(label);
  // String joins the labels with commas, so their order counts too.
  expect(String(storeAudienceBadges(value).map((badge) => badge.label))).toBe(badges);
});
