import { expect, test } from 'vitest';
import { createScanReader } from './scan-reader.ts';

/** "." is a pause of 81 ms; the keys follow each other by 10 ms, and Enter comes last. */
function scan(keys: string, prefix?: string) {
  const reader = createScanReader();
  let at = 1000;
  const steps = [...keys, 'Enter'].flatMap((key) => {
    at += key === '.' ? 71 : 10;
    return key === '.' ? [] : reader.read(key === '^' ? 'Shift' : key, at, { prefix });
  });
  return { code: steps.at(-1)?.code, passed: steps.filter((step) => !step.swallow).length };
}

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
