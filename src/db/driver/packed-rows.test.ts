import { expect, test } from 'vitest';
import type { SqlParams } from '../types.ts';
import { packRows, unpackRows } from './packed-rows.ts';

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
