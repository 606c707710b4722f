/*
 * Checks that opening a file leaves out a missing index on a large table, and that
 * createLateIndexes adds it later.
 */
import { expect, test } from 'vitest';
import { switchDatabase, useTestDatabase } from '#tests/database.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { createLateIndexes } from './indexes.ts';

const db = useTestDatabase();

const isThere = async (index: string) =>
  (await db.first('SELECT 1 FROM sqlite_schema WHERE name = ?', [index])) !== null;

test('an update opens a large shop first, and gives its sales their new index afterwards', async () => {
  const file = nodeDriver();
  await switchDatabase(file);
  // Size is judged by the highest rowid, so a single row at 250000 passes the limit of 50,000.
  await db.exec(`INSERT INTO transactions (rowid, id, store_id) VALUES (250000, 'newest', 's1');
    DROP INDEX idx_transactions_paid_back; DROP INDEX idx_customers_store_name`);

  // Switching to the same driver makes the next query open the file again.
  await switchDatabase(file);
  expect([await isThere('idx_transactions_paid_back'), await isThere('idx_customers_store_name')]).toEqual([
    false,
    true,
  ]);
  await createLateIndexes(db);
  expect(await isThere('idx_transactions_paid_back')).toBe(true);
});
