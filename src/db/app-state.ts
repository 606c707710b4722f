// The device's key-value table. Keys carry their owner's prefix; values are text.
import { withLocalDb } from './connection.ts';
import type { Row } from './schema/index.ts';
import type { LocalDb } from './types.ts';
import { PUT_APP_STATE_SQL } from './version-stamp.ts';

/** What is kept under such a key exists nowhere else, so a repair carries it into the new database. */
export const UNSENT_PREFIX = 'unsent:';

// Not LIKE: an underscore in a prefix would match any letter.
const HAS_PREFIX = 'substr(key, 1, length(?1)) = ?1';

export async function getAppState(key: string, db?: LocalDb): Promise<string | null> {
  const sql = 'SELECT value FROM app_state WHERE key = ?';
  const row = await withLocalDb((db) => db.first<{ value: string }>(sql, [key]), db);
  return row?.value ?? null;
}

export async function setAppState(key: string, value: string, db?: LocalDb): Promise<void> {
  await withLocalDb((db) => db.run(PUT_APP_STATE_SQL, [key, value]), db);
}

export async function deleteAppState(keys: string | readonly string[], db?: LocalDb): Promise<void> {
  const paramSets = [keys].flat().map((key) => [key]);
  await withLocalDb((db) => db.runMany('DELETE FROM app_state WHERE key = ?', paramSets), db);
}

export function listAppState(prefix: string, db?: LocalDb): Promise<Row<'app_state'>[]> {
  const sql = `SELECT key, value FROM app_state WHERE ${HAS_PREFIX} ORDER BY key`;
  return withLocalDb((db) => db.all<Row<'app_state'>>(sql, [prefix]), db);
}
