// Tables that are filled beside the real ones, a transaction at a time, and take their place in a last one. Nobody reads
// them before, so what comes over a slow line can be written as it comes and still appears all at once.
import { randomHex } from '#lib/ids.ts';
import { holdLock } from '#platform/tabs/hold-lock.ts';
import { watchMoney } from './money-watch.ts';
import { type TableName, tableOf } from './schema/index.ts';
import { createIndexSql, createTableSql } from './schema/sql.ts';
import type { LocalDb } from './types.ts';

const MARK = 'arriving_';

const SIDE_TABLES = `SELECT name FROM sqlite_master WHERE type = 'table' AND name GLOB '${MARK}*'`;

export const newSideName = (): string => `${MARK}${randomHex(4)}_`;

/** Until it lets go, other tabs that open the file leave the tables of this name alone. */
export const claimSideTables = (name: string): Promise<() => void> => holdLock(name);

export const hasSideTables = async (db: LocalDb): Promise<boolean> => (await db.first(SIDE_TABLES)) !== null;

const indexesSql = (table: TableName): string =>
  tableOf(table)
    .indexes.map((index) => createIndexSql(table, index))
    .join('\n');

export interface SideTables {
  create(db: LocalDb): Promise<void>;
  /** The same SQL, for the tables at the side. */
  aside(sql: string): string;
  /** For when the rows are there: for many an index is built several times faster at the end. */
  buildIndexes(db: LocalDb, table: TableName): Promise<void>;
  /** Brings along what the real ones hold by then, which counts more. */
  takePlace(db: LocalDb): Promise<void>;
  drop(db: LocalDb): Promise<void>;
}

// e.g. name = ''
// e.g. tables = ['products']

export function sideTables(name: string, tables: readonly TableName[]): SideTables {
  const names = new RegExp(`\\b(${tables.join('|')})\\b`, 'g');
  const aside = (sql: string) => sql.replace(names, `${name}$&`);
  return {
    aside,
    // The names of indexes are the file's, so those of the real tables make room.
    create: (db) =>
      db.exec(
        tables
          .flatMap((table) => [
            ...tableOf(table).indexes.map((index) => `DROP INDEX IF EXISTS ${index.name};`),
            aside(createTableSql(table, tableOf(table))),
          ])
          .join('\n'),
      ),
    buildIndexes: (db, table) => db.exec(aside(indexesSql(table))),
    async takePlace(db) {
      for (const table of tables) {
        const columns = Object.keys(tableOf(table).columns).join(', ');
        await db.exec(`INSERT OR REPLACE INTO ${name}${table} (${columns}) SELECT ${columns} FROM ${table};
          DROP TABLE ${table};
          ALTER TABLE ${name}${table} RENAME TO ${table};
          ${indexesSql(table)}`);
      }
      await watchMoney(db);
    },
    drop: (db) =>
      db.exec(tables.map((table) => `DROP TABLE IF EXISTS ${name}${table}; ${indexesSql(table)}`).join('\n')),
  };
}

/** What killed tabs left; false when they left none. The indexes that made room come back with all that the file lacks. */
export async function dropSideTables(db: LocalDb): Promise<boolean> {
  const found = await db.all<{ name: string }>(SIDE_TABLES);
  if (found.length === 0) return false;
  const { held = [] } = await navigator.locks.query();
  const left = found.filter(({ name: table }) => !held.some(({ name }) => name && table.startsWith(name)));
  for (const { name } of left) await db.exec(`DROP TABLE ${name}`);
  return left.length > 0;
}
