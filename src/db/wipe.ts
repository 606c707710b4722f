import { isDurableEntry } from '#platform/durable-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { resetLocalSchemaBaselineState } from './baseline.ts';
import { databaseDriver } from './driver/index.ts';
import type { DatabaseDriver } from './driver/protocol.ts';

/** Keys that describe the data go with it. The session, rights, the look of the app and unsent security events stay. */
function belongsToData(key: string): boolean {
  const stays = /^vuno_secure_|theme|quick-fix-refresh|security_audit_queue|effective_permissions/;
  return /^pos:|^sync|cursor|vuno/.test(key) && !stays.test(key) && !isDurableEntry(key);
}

function deleteIndexedDatabase(name: string): Promise<unknown> {
  return new Promise((finished) => {
    Object.assign(indexedDB.deleteDatabase(name), { onsuccess: finished, onerror: finished, onblocked: finished });
  });
}

async function deleteIndexedDatabases(): Promise<void> {
  if (typeof indexedDB === 'undefined') return;
  const databases = await indexedDB.databases();
  await Promise.all(databases.map(({ name }) => name && deleteIndexedDatabase(name)));
}

async function removeDataKeys(): Promise<void> {
  for (const key of keyValueStorage.keys().filter(belongsToData)) keyValueStorage.removeItem(key);
}

type Riddance = keyof Pick<DatabaseDriver, 'deleteFile' | 'setFileAside' | 'replaceFile'>;

/** Rids the device of the closed file and all that describes it. A step that fails does not stop the next. */
export async function wipeStorage(ridOfFile: Riddance = 'deleteFile'): Promise<void> {
  const warn = (message: string) => (error: unknown) => console.warn(message, error);
  console.log('[DB] Clearing local database storage…');
  resetLocalSchemaBaselineState();
  await databaseDriver()[ridOfFile]().catch(warn('[DB] Could not delete the database file:'));
  await deleteIndexedDatabases().catch(warn('[DB] Could not enumerate IndexedDB databases:'));
  await removeDataKeys().catch(warn('[DB] Could not clear stored keys:'));
  console.log('[DB] Local database storage cleared');
}
