// The life of the page's one connection: opened at first use, checked, brought up to date, recovered, closed.
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { codedError } from '#lib/error-codes.ts';
import { msSince, nowMs, SECOND_MS } from '#lib/time.ts';
import { canAutoHealBaselineBreach, evaluateLocalSchemaBaseline, resetLocalSchemaBaselineState } from './baseline.ts';
import { compactDatabase } from './compact.ts';
import { databaseDriver } from './driver/index.ts';
import { CLOSE_CAP_MS, type Connection } from './driver/protocol.ts';
import {
  isOfflineStorageBlockedError,
  isWebLockOrVfsError,
  STORAGE_BLOCKED,
  STORAGE_BLOCKED_MESSAGE,
} from './errors.ts';
import { createHandle, transact } from './handle.ts';
import { dbHooks } from './hooks.ts';
import { applyMigrations } from './repairs/pass.ts';
import { applyInstitutionIdentityRenames } from './repairs/renames.ts';
import { LOCAL_DB_SCHEMA } from './schema/sql.ts';
import { dropSideTables } from './side-tables.ts';
import { wipeStorage } from './wipe.ts';

interface Session {
  opened: Promise<Connection>;
  /** Callers that come soon after it share the failure. */
  failedAt: number | null;
  /** Dropped when the initialisation fails, so that the next access tries again. */
  ready: Promise<Connection> | null;
}

/** A weak line may have lost a part of the library, or another tab have held the file: no till should need a reload. */
const FAILURE_HOLDS_MS = 5 * SECOND_MS;

let session: Session | null = null;
let recoveryTried = false;
/** A new connection starts only after the last one has closed or the wipe has ended. */
let closing: Promise<unknown> = Promise.resolve();

async function mustStartAfresh(connection: Connection): Promise<boolean> {
  try {
    const baseline = await evaluateLocalSchemaBaseline(createHandle(connection.send));
    const canAutoHeal = canAutoHealBaselineBreach(baseline);
    if (baseline.breach) console.warn('[DB] Local schema baseline breach', { ...baseline, canAutoHeal });
    return canAutoHeal;
  } catch (error) {
    console.warn('[DB] Baseline check failed; continuing normal init', error);
    return false;
  }
}

async function openChecked(onLost: () => void): Promise<Connection> {
  await closing;
  const connection = await databaseDriver().open(onLost);
  if (!(await mustStartAfresh(connection))) return connection;
  await connection.close();
  await wipeStorage();
  return databaseDriver().open(onLost);
}

function startSession(): Session {
  const started: Session = {
    ready: null,
    failedAt: null,
    opened: openChecked(() => {
      if (session === started) session = null;
    }),
  };
  started.opened.catch(() => {
    started.failedAt = nowMs();
  });
  return started;
}

const isStaleFailure = ({ failedAt }: Session): boolean => failedAt !== null && msSince(failedAt) >= FAILURE_HOLDS_MS;

async function initialise(current: Session): Promise<Connection> {
  const connection = await current.opened;
  try {
    const { result: hasDropped } = await transact(connection.send, 'initialisation', async (db) => {
      const hasDropped = await dropSideTables(db);
      await applyInstitutionIdentityRenames(db);
      await db.exec(LOCAL_DB_SCHEMA);
      await applyMigrations(db);
      return hasDropped;
    });
    if (hasDropped) await attempt('[DB] The file keeps its size', () => compactDatabase(createHandle(connection.send)));
  } catch (error) {
    current.ready = null;
    console.warn('[DB] Initialization failed; local schema upgrade will retry on next access', error);
    throw error;
  }
  dbHooks
    .runLocalDataIntegrity('startup')
    .catch((error) => console.warn('[DB] Startup local data integrity pass failed (non-fatal)', error));
  return connection;
}

async function recoverAtOpen(cause: unknown): Promise<Connection> {
  console.warn('[DB] Web database lock/VFS error detected, resetting connection (no wipe)...');
  void closeConnection();
  recoveryTried = true;
  const fresh = startSession();
  session = fresh;
  fresh.ready = initialise(fresh);
  try {
    const connection = await fresh.ready;
    console.log('[DB] Database connection recovered after lock/VFS error');
    return connection;
  } catch (error) {
    console.error('[DB] Connection reset failed; leaving local store intact for server-side outlet list', error);
    if (session === fresh) void closeSession();
    throw cause;
  }
}

/** The open and initialised connection. Callers that come together share one opening. */
export async function connect(): Promise<Connection> {
  if (!session || isStaleFailure(session)) session = startSession();
  const current = session;
  current.ready ??= initialise(current);
  try {
    const connection = await current.ready;
    if (session === current) return connection;
  } catch (error) {
    if (isOfflineStorageBlockedError(error))
      throw codedError(STORAGE_BLOCKED, STORAGE_BLOCKED_MESSAGE, { cause: error });
    if (!isWebLockOrVfsError(error)) throw error;
    if (session === current) {
      if (recoveryTried) throw error;
      return recoverAtOpen(error);
    }
  }
  // Somebody replaced the connection meanwhile.
  return connect();
}

/** Begins to open the database. Resolves when all its code has arrived, which leaves a slow line free for the rest. */
export async function databaseArrives(): Promise<void> {
  // Whoever needs the database hears of a failure.
  void connect().catch(() => {});
  await session?.opened;
}

function closeSession(): Promise<unknown> {
  const closed = session?.opened
    .then(
      (connection) => connection.close(),
      () => 'never opened',
    )
    .catch((error) => console.warn('[DB] Error closing database during recover', error));
  session = null;
  if (closed) closing = Promise.all([closing, withTimeoutOr(closed, CLOSE_CAP_MS, null)]);
  return closing;
}

/** Closes within two seconds and deletes nothing. The next access opens afresh. */
export async function closeConnection(): Promise<void> {
  recoveryTried = false;
  await closeSession();
}

/** The wipe. It checks nothing: the caller has made sure that no unsent work is lost. */
export async function closeAndWipe(ridOfFile?: Parameters<typeof wipeStorage>[0]): Promise<void> {
  closing = closeConnection().then(() => wipeStorage(ridOfFile));
  await closing;
}

/** For a file that took another's place. */
export async function openAnew(): Promise<void> {
  await closeConnection();
  resetLocalSchemaBaselineState();
  await connect();
}
