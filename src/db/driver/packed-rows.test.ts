import { expect, test } from 'vitest';
import type { SqlParams } from '../types.ts';
import { packRecords, packRows, unpackRecords, unpackRows } from './packed-rows.ts';

test.each<[string, SqlParams[], number]>([
  ['none', [], 0],
  ['without values', [[], []], 0],
  ['one', [['a', null, 1]], 0],
  [
    'that differ by kind alone',
    [
      [1, null, '', 'same', 0],
      ['1', undefined, null, 'same', false],
    ],
    4,
  ],
])('rows come out as they went in: %s', (_, rows, differing) => {
  const packed = packRows(rows);
  expect(packed.columns).toHaveLength(differing);
  expect(unpackRows(structuredClone(packed))).toStrictEqual(rows);
});

test.each([
  ['none', []],
  ['one', [{ id: 'a', price: null }]],
  [
    'many',
    [
      { id: 'a', store: 's', price: 1 },
      { id: 'b', store: 's', price: null },
    ],
  ],
])('an answer comes out as it went in: %s', (_, records) => {
  expect(unpackRecords(structuredClone(packRecords(records)))).toStrictEqual(records);
});
