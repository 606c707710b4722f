/*
 * Checks the shape of new ids at both extremes of the random bytes.
 */
import { afterEach, expect, test } from 'vitest';
import { newSyncUuid, setRandomSource } from './ids.ts';

afterEach(() => setRandomSource());

// The variant digit follows from digit 16: 0 % 4 picks 8, and 15 % 4 = 3 picks b.
test.each([
  [0x00, '00000000-0000-4000-8000-000000000000'],
  [0xff, 'ffffffff-ffff-4fff-bfff-ffffffffffff'],
])('a new id carries version and variant whatever the random bytes are (%i)', (byte, id) => {
  setRandomSource((count) => new Uint8Array(count).fill(byte));
  expect(newSyncUuid()).toBe(id);
});
