/*
 * Checks that the app's version matches the package and how a version becomes one comparable
 * number.
 */
import { expect, test } from 'vitest';
import manifest from '../../package.json' with { type: 'json' };
import { getNumericVersion } from './offered.ts';
import { APP_VERSION } from './version.ts';

test('the pages and the package name the same release', () => {
  expect(APP_VERSION).toBe(manifest.version);
});

// Two digits are kept for each later part: 1.31.6 gives 10000 + 3100 + 6.
test.each([
  ['1.31.6', 13106],
  ['2', 20000],
  ['1.2.3-beta', 10200],
  [' 1 . 2 . 3 .4', 10203],
])('%j counts as %i', (version, number) => {
  expect(getNumericVersion(version)).toBe(number);
});
