import { whenDatabaseRests } from '../rest.ts';
import { TABLE_NAMES, tableOf } from '../schema/index.ts';
import { createIndexSql } from '../schema/sql.ts';
import type { LocalDb } from '../types.ts';

/** An index over more rows takes a second or so, which a till that is being opened does not have. */
const MOST_ROWS_AT_OPENING = 50_000;

const INDEXES = TABLE_NAMES.flatMap((table) =>
  tableOf(table).indexes.map((index) => ({ ...index, table, sql: createIndexSql(table, index) })),
);

async function findMissing(db: LocalDb): Promise<typeof INDEXES> {
  const found = await db.all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'index'");
  const names = new Set(found.map(({ name }) => name));
  return INDEXES.filter(({ name }) => !names.has(name));
}

// e.g. table = 'sales'
async function isLarge(db: LocalDb, table: string): Promise<boolean> {
  const newest = await db.first<{ id: number | null }>(`SELECT max(rowid) AS id FROM ${table}`);
  return (newest?.id ?? 0) > MOST_ROWS_AT_OPENING;
}

async function create(db: LocalDb, indexes: typeof INDEXES): Promise<void> {
  const plain = indexes.filter(({ unique }) => !unique);
  if (plain.length > 0) await db.exec(plain.map(({ sql }) => sql).join('\n'));
  for (const { name, sql } of indexes.filter(({ unique }) => unique)) {
    // One duplicate among old rows must not keep the till from opening.
    await db.exec(sql).catch((error) => console.warn(`[LocalDbMigration] ${name} is left for the next open`, error));
  }
}

/** All but those that wait for `createLateIndexes`. */
export async function createIndexes(db: LocalDb): Promise<void> {
  const missing = await findMissing(db);
  const large = new Set<string>();
  for (const table of new Set(missing.map(({ table }) => table))) if (await isLarge(db, table)) large.add(table);
  await create(
    db,
    missing.filter(({ table }) => !large.has(table)),
  );
}

/** What an update has brought to large tables: one by one, when the database rests, as a sale would wait. */
export async function createLateIndexes(db: LocalDb): Promise<void> {
  const missing = await findMissing(db);
  for (const index of missing) {
    await new Promise<void>(whenDatabaseRests);
    await create(db, [index]);
  }
  // Has SQLite read what it is told of them.
  if (missing.length > 0) await db.exec('ANALYZE sqlite_schema');
}
