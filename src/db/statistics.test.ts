/*
 * Tests that the prepared statistics make SQLite use the index on a sale's visit where its own
 * count makes it scan the table, and that they return when the file is opened again.
 */
import { expect, test } from 'vitest';
import { switchDatabase, useTestDatabase } from '#tests/database.ts';
import { nodeDriver } from '#tests/node-driver.ts';
import { keepStatistics } from './statistics.ts';

const db = useTestDatabase();

const ofVisit = async () =>
  (await db.all<{ detail: string }>("EXPLAIN QUERY PLAN SELECT * FROM sales WHERE visit_id = 'v1'")).map(
    ({ detail }) => detail,
  );

test('a shop without Sales Reps finds the sales of a visit by their index, also once SQLite has counted', async () => {
  const file = nodeDriver();
  await switchDatabase(file);
  const one = "INSERT INTO sales (id, store_id, placed_at) VALUES (?, 's1', '2026-01-01T00:00:00.000Z')";
  await db.runMany(
    one,
    Array.from({ length: 200 }, (_, n) => [`sale-${n}`]),
  );
  // None of the 200 sales has a visit_id, so by SQLite's count one value covers the whole index
  // and a scan looks cheaper.
  await db.exec('PRAGMA optimize = 0x10002');
  expect(await ofVisit()).toEqual(['SCAN sales']);

  await keepStatistics(db);
  expect(await ofVisit()).toEqual([expect.stringMatching('idx_sales_visit')]);
  // Overwrites the prepared figures with counted ones, which opening the file must then replace.
  await db.exec('ANALYZE');
  await switchDatabase(file);
  expect(await ofVisit()).toEqual([expect.stringMatching('idx_sales_visit')]);
});
