import { expect, test } from 'vitest';
import { inOneLine } from './reading.ts';

test.each([
  ['Aveyime\u200B Mills\u00AD', 'Aveyime Mills'],
  ['\u202A024 400 0001\u202C', '024 400 0001'],
  ['Kofi\u200D Mensah', 'Kofi Mensah'],
  ['Drinks \u2764\uFE0F \u{1F469}\u{1F3FD}\u200D\u{1F373}', 'Drinks \u2764\uFE0F \u{1F469}\u{1F3FD}\u200D\u{1F373}'],
])('of a name only what people see counts, and its pictures stay whole: %j', (sent, read) => {
  expect(inOneLine(sent)).toBe(read);
});
