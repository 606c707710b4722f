/*
 * Packs records, has them cloned as a message between threads would be, and expects equal ones
 * back, shared columns included.
 */
import { expect, test } from 'vitest';
import { packRecords, unpackRecords } from './packed-records.ts';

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
