/*
 * Checks a share's limits: at 1040 px, 1 - 240 / 1024 caps it at 0.765625; unusable input gives
 * half.
 */
import { expect, test } from 'vitest';
import { clampMasterShare } from './split-share.ts';

test.each([
  [0.7, 1040, 0.7],
  [0.793, 1040, 0.765625],
  [0.7, 600, 0.589],
  [0.1, 500, 0.45],
  [0.7, 0, 0.5],
  [Number.NaN, 1040, 0.5],
])('a share of %f in %i px shows as %f', (share, width, shown) => {
  expect(clampMasterShare(share, width)).toBeCloseTo(shown, 3);
});
