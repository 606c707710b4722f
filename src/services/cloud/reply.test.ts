/*
 * Checks what a reply schema fills in and what it refuses: optional fields get a default, while a
 * malformed amount rejects with an `ApiError`.
 */
import * as v from 'valibot';
import { expect, test } from 'vitest';
import { checked, flag, listOf, numeric, numericOrNull, textOrNull } from './reply.ts';

const Reply = v.looseObject({ cents: numeric, was: numericOrNull, note: textOrNull, on: flag, rows: listOf(numeric) });
const read = (reply: unknown) => checked(Reply, Promise.resolve(reply));

test('what may be missing is filled in, and unknown fields pass', async () => {
  const filled = { cents: 1550, was: null, note: null, on: false, rows: [], added: 1 };
  // The string `'1550'` becomes a number, and the note 7 reads as null because it is no string.
  expect(await read({ cents: '1550', note: 7, added: 1 })).toEqual(filled);
});

test.each([null, [], {}, { cents: '' }, { cents: 'NaN' }, { cents: 1, was: 'free' }, { cents: 1, rows: {} }])(
  'no amount is made up from %j',
  (reply) => expect(read(reply)).rejects.toMatchObject({ name: 'ApiError', reason: 'unexpected_reply' }),
);
