/*
 * Checks that rows survive packing, cloning and reading back, and that a repeated value costs a
 * single byte.
 */
import { expect, test } from 'vitest';
import type { SqlParams } from '../types.ts';
import { type PackedRows, packRows, readPackedRows } from './packed-rows.ts';

function unpack(packed: PackedRows) {
  const rows: unknown[][] = [];
  // Kept from row to row: the reader says nothing of a value equal to the one before, so the old
  // one must still stand here, and `rowEnd` stores a copy.
  const row: unknown[] = [];
  readPackedRows(packed, {
    value(place, value) {
      row[place] = value;
    },
    text(place, from, length) {
      row[place] = new TextDecoder('utf-8', { ignoreBOM: true }).decode(packed.bytes.subarray(from, from + length));
    },
    rowEnd: () => rows.push([...row]),
  });
  return rows;
}

const LONG = 'Ɛkɔm 🍌'.repeat(40_000);

test.each<[string, SqlParams[], SqlParams[]?]>([
  ['none', []],
  ['without values', [[], []]],
  ['one', [['a', null, 1]]],
  [
    'that differ by kind alone',
    [
      [1, null, '', 'same', 0, 'true'],
      ['1', undefined, null, 'same', false, true],
      ['1', 0, '\ufeff', 'same', -0.5, 2 ** 40 + 1],
    ],
    [
      [1, null, '', 'same', 0, 'true'],
      ['1', null, null, 'same', 0, 1],
      ['1', 0, '\ufeff', 'same', -0.5, 2 ** 40 + 1],
    ],
  ],
  [
    'that outgrow their room',
    [[1, LONG, 'é', 2], ...Array.from({ length: 9000 }, (_, n) => [n, 'b', LONG.slice(0, n % 5), n / 3])],
  ],
])('rows come out as they went in: %s', (_, rows, expected = rows) => {
  // Too small for the long rows, so the bytes have to move to larger room; and filled with 3, the
  // mark of a text, so that a byte left unwritten is not taken for `SAME`.
  const room = new ArrayBuffer(100);
  new Uint8Array(room).fill(3);
  expect(unpack(structuredClone(packRows(rows, room)))).toEqual(expected);
});

test('what a row has in common with the last takes a byte', () => {
  const row = ['0f8fad5b-d9cb-469f-a165-70867728950e', null, 1.5, 'cash'];
  const [one, two] = [packRows([row]), packRows([row, [...row]])];
  expect(two.bytes.length - one.bytes.length).toBe(row.length);
});
