/*
 * Pins down how a name becomes initials and how a seed becomes a tint.
 */
import { expect, test } from 'vitest';
import { avatarSeedHash, getAvatarPalette, getInitials } from './initials.ts';

test.each([
  [' north gate pharmacy', 'NP'],
  ['Zed', 'ZE'],
  ['Q', 'Q'],
  ['3 Blue Depot', 'BD'],
  ['#1 Depot', 'DE'],
  ['7up', 'UP'],
  ['123', '?'],
  ['  ', '?'],
])('"%s" has the initials %s', (name, initials) => expect(getInitials(name)).toBe(initials));

test('a seed keeps its colour, however long it is', () => {
  const id = '7c02e4a1-9d27-4c11-8b10-5b10c71f94c2';
  // BigInt keeps the whole product at each letter, so this is the exact value modulo 2^32 that the
  // hash's 32-bit steps must reach too.
  const exact = [...id].reduce((hash, letter) => (hash * 31n + BigInt(letter.charCodeAt(0))) % 2n ** 32n, 0n);
  expect(avatarSeedHash(id)).toBe(Number(exact));
  expect(getAvatarPalette('abc').background).toBe('var(--tint-6)');
});
