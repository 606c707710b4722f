import { deleteAppState } from './app-state.ts';
import { withLocalDb } from './connection.ts';
import { listOf, SQL_LIST } from './json-sql.ts';
import { upsertRows } from './rows.ts';
import { withDbTransaction } from './transaction.ts';
import type { LocalDb } from './types.ts';

/** Many `app_state` values in one read; a key that is not set is absent. */
export async function getAppStateValues(
  keys: readonly string[],
  db?: LocalDb,
): Promise<Partial<Record<string, string>>> {
  const sql = `SELECT key, value FROM app_state WHERE key IN ${SQL_LIST}`;
  const rows = await withLocalDb((db) => db.all<{ key: string; value: string }>(sql, [listOf(keys)]), db);
  return Object.fromEntries(rows.map(({ key, value }) => [key, value]));
}

/** Many `app_state` values in one write; null or undefined clears the key. */
export function setAppStateEntries(
  values: Record<string, string | number | null | undefined>,
  db?: LocalDb,
): Promise<void> {
  const cleared = Object.keys(values).filter((key) => values[key] === null || values[key] === undefined);
  const rows = Object.keys(values)
    .filter((key) => !cleared.includes(key))
    .map((key) => ({ key, value: String(values[key]) }));
  return withDbTransaction(
    async (db) => {
      await upsertRows('app_state', rows, db);
      if (cleared.length > 0) await deleteAppState(cleared, db);
    },
    { db, label: 'sync-state' },
  );
}
