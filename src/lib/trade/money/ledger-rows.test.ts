/*
 * Runs the same ledger rows through the TypeScript predicates and their SQL twins, and expects one
 * answer from both. Each row is bound to a one-row subquery in an in-memory SQLite, so no table is
 * needed. The list is run again for each type that clears later.
 */
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { hasComeIn, hasComeInSql, mayStillClear, mayStillClearSql } from './ledger-rows.ts';
import { CLEARS_LATER } from './payment-methods.ts';

const db = new DatabaseSync(':memory:');

const MADE = { counts: true, open: false };
const OPEN = { counts: false, open: true };

test.each(CLEARS_LATER.words)('%s counts once it has cleared, in code and in SQL', (type) => {
  // Missing, unreadable or null details leave such a payment pending: open, but not counted. A
  // debit counts whatever its status says.
  const rows = [
    [type, '{"status":"cleared"}', MADE],
    [type, '{"status":" Cleared"}', MADE],
    [type, '{"status":"bounced"}', { counts: false, open: false }],
    [type, '{"status":"deposited"}', OPEN],
    [type, '{}', OPEN],
    [type, 'no details', OPEN],
    [type, null, OPEN],
    ['payment', null, MADE],
    ['debit', '{"status":"pending"}', MADE],
  ] as const;
  const select = db.prepare(`SELECT ${hasComeInSql('t')} AS counts, ${mayStillClearSql('t')} AS open
    FROM (SELECT ? AS type, ? AS cheque_details) t`);
  const inCode = rows.map(([type, cheque_details]) => {
    const row = { type, cheque_details };
    return { counts: hasComeIn(row), open: mayStillClear(row) };
  });
  const inSql = rows.map(([type, details]) => {
    const { counts, open } = select.get(type, details) ?? {};
    // SQLite answers a comparison with 1 or 0, never with a boolean.
    return { counts: counts === 1, open: open === 1 };
  });
  const expected = rows.map(([, , standing]) => standing);
  expect({ inCode, inSql }).toEqual({ inCode: expected, inSql: expected });
});
