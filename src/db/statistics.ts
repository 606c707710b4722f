import { STATISTICS } from './schema/statistics.ts';
import type { LocalDb } from './types.ts';

async function hasStatistics(db: LocalDb): Promise<boolean> {
  if (!(await db.first("SELECT 1 FROM sqlite_schema WHERE name = 'sqlite_stat1'"))) return false;
  const kept = await db.all<{ idx: string; stat: string }>('SELECT idx, stat FROM sqlite_stat1');
  const stats = new Map(kept.map(({ idx, stat }) => [idx, stat]));
  return STATISTICS.every(({ idx, stat }) => stats.get(idx) === stat);
}

/** Call it when indexes were made or SQLite has counted for itself. */
export async function keepStatistics(db: LocalDb): Promise<void> {
  if (await hasStatistics(db)) return;
  // Makes the table where there is none, and at the end has SQLite read it.
  await db.exec('ANALYZE sqlite_schema');
  await db.runMany(
    'DELETE FROM sqlite_stat1 WHERE idx = ?',
    STATISTICS.map(({ idx }) => [idx]),
  );
  await db.runMany(
    'INSERT INTO sqlite_stat1 (tbl, idx, stat) VALUES (?, ?, ?)',
    STATISTICS.map(({ tbl, idx, stat }) => [tbl, idx, stat]),
  );
  await db.exec('ANALYZE sqlite_schema');
}
