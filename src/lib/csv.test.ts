/*
 * Pins the exact text that buildCsv writes.
 */
import { expect, test } from 'vitest';
import { buildCsv } from './csv.ts';

test('commas, quotes and line breaks stay inside their cell; zero is not empty', () => {
  const rows = [
    ['Ama, "Junior"\nKumasi', 0],
    [null, -12.3],
  ];
  // Only null becomes an empty cell; 0 is written as "0".
  expect(buildCsv(['name', 'due'], rows)).toBe('"name","due"\n"Ama, ""Junior""\nKumasi","0"\n"","-12.3"');
});
