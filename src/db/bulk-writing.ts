// How SQLite keeps the file while a whole outlet is written into it.
import { attempt } from '#lib/attempt.ts';
import { withLocalDb } from './connection.ts';
import { cacheSizeSql } from './driver/cache-size.ts';

let running: PromiseWithResolvers<void> | null = null;

/** Until then the log is gone, and no room can be kept in it. */
export const bulkWritingEnds = async (): Promise<void> => running?.promise;

const set = (sql: string) => attempt('[DB] Setting not changed', () => withLocalDb((db) => db.exec(sql)));

/**
 * The cache is small from now until the file is next opened: it never gives back what it took, and when the work ends,
 * the browser has yet to collect its garbage. And new rows go straight into the file, with a journal only of what they
 * replace: the write-ahead log would write every one of them twice.
 */
export async function beginBulkWriting(): Promise<void> {
  running ??= Promise.withResolvers();
  await set(cacheSizeSql('small'));
  await set('PRAGMA journal_mode = TRUNCATE');
}

/** The log opens with the next read, before which the database worker could not ask how long it is. */
export async function endBulkWriting(): Promise<void> {
  await set('PRAGMA journal_mode = WAL; SELECT 1 FROM sqlite_master LIMIT 1');
  running?.resolve();
  running = null;
}

export async function withBulkWriting<T>(work: () => Promise<T>): Promise<T> {
  await beginBulkWriting();
  return work().finally(endBulkWriting);
}
