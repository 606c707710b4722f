/*
 * Checks which growing tables `wideReadsIn` reports, with statistics written by hand so that
 * SQLite plans as if `sales` held 9000 rows, although it is empty.
 */
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { wideReadsIn } from './wide-reads.ts';

// More than 900 rows, a tenth of 9000, counts as whole: a store alone finds 9000, a visit 9.
test.each([
  ['SELECT * FROM sales WHERE total > 5', ['sales']],
  ['SELECT s.id FROM sales s WHERE s.store_id = ?', ['sales']],
  ['DELETE FROM sales WHERE total = 1', ['sales']],
  ['SELECT * FROM stores JOIN sales s ON s.total = stores.id', ['sales']],
  ['SELECT * FROM sales WHERE visit_id IS NULL AND total = 5', ['sales']],
  ['SELECT * FROM sales WHERE store_id = ? AND placed_at > ?', []],
  ['SELECT * FROM sales WHERE visit_id = ?', []],
  ['SELECT * FROM sales WHERE id = ?', []],
  ['SELECT * FROM sales WHERE rowid BETWEEN ? AND ?', []],
  ['SELECT max(rowid) AS last FROM sales', []],
  ['SELECT * FROM stores', []],
])('%s reads whole: %j', (sql, tables) => {
  const db = new DatabaseSync(':memory:');
  // The first ANALYZE makes `sqlite_stat1`, so that rows can be put in; the second has SQLite load
  // them for its plans.
  db.exec(`CREATE TABLE stores (id TEXT PRIMARY KEY);
    CREATE TABLE sales (id TEXT PRIMARY KEY, store_id, placed_at, total, visit_id);
    CREATE INDEX placed ON sales (store_id, placed_at);
    CREATE INDEX visits ON sales (visit_id);
    ANALYZE sqlite_schema;
    INSERT INTO sqlite_stat1 VALUES ('sales', 'placed', '9000 9000 1'), ('sales', 'visits', '9000 9'), ('sales', 'sqlite_autoindex_sales_1', '9000 1');
    ANALYZE sqlite_schema`);
  expect(wideReadsIn(db)(sql)).toEqual(tables);
});
