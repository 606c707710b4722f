import { nowIso } from '#lib/time.ts';
import { CURRENT_LOCAL_SCHEMA_VERSION } from './schema/shape.ts';
import type { LocalDb } from './types.ts';

const VERSION_KEY = 'schema:version';
const VERIFIED_AT_KEY = 'schema:verified_at';

export const PUT_APP_STATE_SQL = 'INSERT OR REPLACE INTO app_state (key, value) VALUES (?, ?)';

/** `ok` is false when the stamp can't be read; `version` is null for a file that was never stamped. */
export async function getStoredLocalSchemaVersion(db: LocalDb): Promise<{ ok: boolean; version: string | null }> {
  try {
    const row = await db.first<{ value: string }>('SELECT value FROM app_state WHERE key = ?', [VERSION_KEY]);
    return { ok: true, version: row?.value ?? null };
  } catch (error) {
    return { ok: String(error).includes('no such table'), version: null };
  }
}

/** Only when it differs: on a full disk this one write would keep the till from opening. */
export async function stampLocalSchemaVersion(db: LocalDb): Promise<void> {
  if ((await getStoredLocalSchemaVersion(db)).version === CURRENT_LOCAL_SCHEMA_VERSION) return;
  await db.runMany(PUT_APP_STATE_SQL, [
    [VERSION_KEY, CURRENT_LOCAL_SCHEMA_VERSION],
    [VERIFIED_AT_KEY, nowIso()],
  ]);
}
