/*
 * Tests that side tables can replace the real ones, or vanish after a crash, without a trace in
 * the schema. Both tests compare the schema before and after, because creating side tables drops
 * the indexes of the real ones.
 */
import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/database.ts';
import { column } from '#tests/pulled-rows.ts';
import { recoverWebSqliteConnection, sharedDb } from './connection.ts';
import { insertRow } from './rows.ts';
import { newSideName, sideTables } from './side-tables.ts';
import { withDbTransaction } from './transaction.ts';

useTestDatabase();

/**
 * SQLite's own entries are left out, such as the automatic indexes of primary keys.
 */
const schema = () =>
  column(`SELECT tbl_name || ' ' || name FROM sqlite_master WHERE name NOT GLOB 'sqlite_*' ORDER BY 1`);

async function fill() {
  const tables = sideTables(newSideName(), ['receipts']);
  await withDbTransaction(async (db) => {
    await tables.create(db);
    await db.exec(
      tables.aside(`INSERT INTO receipts (id, store_id, transaction_id, generated_at)
        VALUES ('both', '', 'cloud', ''), ('arrived', '', 'cloud', '')`),
    );
  });
  return tables;
}

test('side tables take the place of the real ones, and what was saved there meanwhile stands', async () => {
  const before = await schema();
  const tables = await fill();
  // `both` now stands in either table with a different transaction_id, which shows whose row wins:
  // the real table's `till` replaces `cloud`.
  for (const id of ['both', 'here'])
    await insertRow('receipts', { id, store_id: 's', transaction_id: 'till', generated_at: '' });
  await withDbTransaction((db) => tables.takePlace(db));
  const rows = await column(`SELECT id || ' ' || transaction_id FROM receipts ORDER BY id`);
  expect([rows, await schema()]).toEqual([['arrived cloud', 'both till', 'here till'], before]);
});

test('those that a killed tab left are gone at the next start, with their room, and the indexes are back', async () => {
  const state = async () => [await schema(), (await column('PRAGMA page_count'))[0]];
  const before = await state();
  const tables = await fill();
  // Some 20 MB make the file grow, so an equal page count afterwards proves that the room was
  // given back.
  await sharedDb.run(tables.aside('UPDATE receipts SET transaction_id = zeroblob(20000000)'));
  await recoverWebSqliteConnection();
  expect(await state()).toEqual(before);
});
