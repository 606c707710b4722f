import { connect, type Opening, opening } from './connect.ts';
import { databaseDriver } from './driver/index.ts';
import type { Inspection, InspectionLimits, Statement } from './driver/protocol.ts';
import { createHandle } from './handle.ts';
import { acquireLease } from './queue.ts';
import { atWork } from './rest.ts';
import type { LocalDb } from './types.ts';

/** The connection keeps the order of what it is sent, so the next in line need not wait for the answer. */
export async function sendInTurn(statement: Statement): Promise<unknown> {
  const lease = await acquireLease('statement');
  try {
    return atWork((await connect()).send(statement));
  } finally {
    lease.release();
  }
}

export const sharedDb = createHandle(sendInTurn);

/** The shared handle. Its statements wait while somebody's transaction is open, and it outlives a recovery. */
export async function getLocalDb(): Promise<LocalDb> {
  await connect();
  return sharedDb;
}

/** Runs `work` with the given handle, else with the shared one. It opens no transaction. */
export async function withLocalDb<T>(work: (db: LocalDb) => T | Promise<T>, db?: LocalDb): Promise<T> {
  return work(db ?? sharedDb);
}

/** Runs a statement that did not come from the program. It can only read, and only within `limits`. */
export const inspectLocalDb = (sql: string, limits: InspectionLimits): Promise<Inspection> =>
  sendInTurn({ op: 'inspect', sql, ...limits }) as Promise<Inspection>;

/** Closes the connection; the next access opens a fresh one. Never deletes data. */
export async function recoverWebSqliteConnection(): Promise<void> {
  console.log('[DB] Recovering SQLite connection (no wipe)...');
  await (await opening()).closeConnection();
}

export async function resetDatabaseConnection(): Promise<void> {
  console.log('[DB] Resetting database connection...');
  await (await opening()).closeConnection();
  await connect();
  console.log('[DB] Database connection reset complete');
}

const closeAndWipe: Opening['closeAndWipe'] = async (ridOfFile) => (await opening()).closeAndWipe(ridOfFile);

/** Deletes all local data. The caller has made sure that the outbox holds nothing unsent. */
export const clearLocalDatabaseStorage = (): Promise<void> => closeAndWipe();

/** For a file that can't be read: the next access opens a new one, and what it holds stays beside it. */
export const setLocalDatabaseAside = (): Promise<void> => closeAndWipe('setFileAside');

/**
 * The next access opens a new file. The one before it comes back by `bringBackLocalDatabase`, or when this page dies,
 * until `confirmNewDatabase` has ended well.
 */
export const replaceLocalDatabase = (): Promise<void> => closeAndWipe('replaceFile');

export const confirmNewDatabase = (): Promise<void> => databaseDriver().confirmReplacement();

export async function bringBackLocalDatabase(): Promise<void> {
  databaseDriver().undoReplacement();
  await reinitializeLocalDbAfterWipe();
}

export async function reinitializeLocalDbAfterWipe(): Promise<void> {
  await (await opening()).openAnew();
}
