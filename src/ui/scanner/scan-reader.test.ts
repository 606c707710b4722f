/*
 * Checks how the scan reader tells a scanner's quick keys from a person's typing. The helpers feed
 * it keys with made-up times, so no test has to wait, and collect the codes it reports and the
 * keys it swallows. A code may come from `read` at an end key or from `pause` when nothing
 * follows.
 */
import { expect, test } from 'vitest';
import { createScanReader } from './scan-reader.ts';

/** "." is a pause of 81 ms; the keys follow each other by 10 ms, and Enter comes last. */
function scan(keys: string, prefix?: string) {
  const reader = createScanReader();
  let at = 1000;
  const steps = [...keys, 'Enter'].flatMap((key) => {
    // A pause makes no step of its own: its 71 ms and the 10 ms of the next key add up to the 81.
    at += key === '.' ? 71 : 10;
    return key === '.' ? [] : reader.read(key === '^' ? 'Shift' : key, at, { prefix });
  });
  return { code: steps.at(-1)?.code, passed: steps.filter((step) => !step.swallow).length };
}

// `12345` gives six steps with its Enter, of which two pass and four are swallowed. In `99.1234`
// the pause cuts off the `99`, and `]C123` is no code, as only three characters follow the prefix.
test.each([
  ['12345', undefined, '12345', 2],
  ['12345.', undefined, undefined, 3],
  ['123', undefined, undefined, 3],
  ['99.1234', undefined, '1234', 4],
  ['^A^B12', undefined, 'AB12', 4],
  [']C1234', ']C', '1234', 2],
  [']C123', ']C', undefined, 3],
])('%s with the prefix %s reads %s, and lets %d keys through', (keys, prefix, code, passed) => {
  expect(scan(keys, prefix)).toEqual({ code, passed });
});

interface Pace {
  gapMs?: number;
  endGapMs?: number;
  inField?: boolean;
}

const readAll = (keys: string[], { gapMs = 10, endGapMs = gapMs, inField = false }: Pace) => {
  const reader = createScanReader();
  let at = 1000;
  const steps = keys.map((key) => {
    // Names longer than one character, such as Enter and Tab, are the end keys and follow at their
    // own pace.
    at += key.length > 1 ? endGapMs : gapMs;
    return reader.read(key, at, { inField });
  });
  return { codes: [...steps.map(({ code }) => code), reader.pause({ inField })].filter(Boolean), steps };
};

test.each([
  ['Enter', ['Enter'], {}],
  ['two Enters', ['Enter', 'Enter'], {}],
  ['two slow Enters', ['Enter', 'Enter'], { gapMs: 60, endGapMs: 75 }],
  ['Tab', ['Tab'], {}],
  ['Tab and Enter', ['Tab', 'Enter'], {}],
  ['nothing', [], {}],
  ['Tab in a field', ['Tab'], { inField: true, gapMs: 40 }],
  ['nothing in a field', [], { inField: true, gapMs: 40 }],
])('a code with %s behind it is read once, and none of its end keys counts', (_, ends, pace) => {
  const { codes, steps } = readAll([...'6030017001466', ...ends], pace);
  expect(codes).toEqual(['6030017001466']);
  // The code has 13 digits, so the slice holds just the end keys; with nothing behind the code it
  // is empty and passes.
  expect(steps.slice(13).every(({ swallow }) => swallow)).toBe(true);
});

// In EAN-13 the digits 603001700146 sum to 20 + 3 × 8 = 44, which calls for the check digit 6, so
// the last row with its 4 does not add up.
test.each([
  ['a name typed in a burst', 'Kofi Mensah', {}],
  ['a quantity', '1250', {}],
  ['a phone number that a program fills in', '0244812703', { inField: true }],
  ['a barcode with its digits in another order', '6030017001464', { inField: true }],
])('%s with nothing behind it is no code', (_, text, pace) => {
  expect(readAll([...text], pace).codes).toEqual([]);
});

test.each([true, false])('a code that a busy device hands over in two parts is whole, in a field: %s', (inField) => {
  const reader = createScanReader();
  const codes = [...'6030017001466', 'Enter'].map((key, index) => {
    const step = reader.read(key, 1000 + index * 45, { inField });
    // The pause falls after the ninth key, and must neither report a partial code nor forget the
    // keys before it.
    return index === 8 ? reader.pause({ inField }) : step.code;
  });
  expect(codes.at(-1)).toBe('6030017001466');
});

test('the Enter of a person who has just scanned counts', () => {
  const reader = createScanReader();
  const keys = [...'60300170', 'Enter'];
  for (const [index, key] of keys.entries()) reader.read(key, 1000 + index * 10);
  // The scan's own Enter came at 1080, so this one follows 320 ms later and has to reach the page.
  expect(reader.read('Enter', 1400)).toEqual({ swallow: false, code: undefined });
});
