import { sleep } from '#lib/async.ts';
import { hasErrorCode } from '#lib/error-codes.ts';
import { nowMs } from '#lib/time.ts';
import { connect } from './connect.ts';
import { recoverWebSqliteConnection } from './connection.ts';
import type { Connection } from './driver/protocol.ts';
import { isWebLockOrVfsError, STORAGE_BLOCKED } from './errors.ts';
import { createHandle, type Send } from './handle.ts';
import { acquireLease, type Lease } from './queue.ts';
import type { LocalDb } from './types.ts';

const CONNECT_ATTEMPTS = 3;
const RECONNECT_WAIT_MS = 500;

let writer: { lease: Lease; since: number } | null = null;

/** For each exclusive section's handle, the way on which it opens its transactions. */
export const exclusiveSends = new WeakMap<LocalDb, Send>();

export const isExclusiveDbAccessActive = (): boolean => writer?.lease.isHeld() ?? false;

export const exclusiveHeldMs = (): number => (writer?.lease.isHeld() ? nowMs() - writer.since : 0);

/** Frees all who wait for a hung writer. What it has not committed is rolled back, and its handle fails from now on. */
export function forceReleaseExclusiveWriter(reason: string): void {
  if (!isExclusiveDbAccessActive()) return;
  console.warn('[DB] Force-clear exclusive access', { reason, heldMs: exclusiveHeldMs() });
  writer?.lease.release();
}

async function connectPatiently(): Promise<Connection> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await connect();
    } catch (error) {
      console.warn(`[DB] Web database access attempt ${attempt}/${CONNECT_ATTEMPTS} failed:`, error);
      if (attempt === CONNECT_ATTEMPTS || hasErrorCode(error, STORAGE_BLOCKED)) throw error;
      if (!isWebLockOrVfsError(error)) continue;
      console.warn('[DB] Web lock/VFS during exclusive access; recovering connection (no wipe)...');
      await recoverWebSqliteConnection();
      await sleep(RECONNECT_WAIT_MS * attempt);
    }
  }
}

/** No other statement of the page runs until `work` ends. It passes its `db` on, also to its transactions. */
export async function withExclusiveDbAccess<T>(work: (db: LocalDb) => Promise<T>): Promise<T> {
  const lease = await acquireLease('exclusive access');
  writer = { lease, since: nowMs() };
  try {
    const send = lease.attach(await connectPatiently());
    const db = createHandle(send);
    exclusiveSends.set(db, send);
    return await work(db);
  } finally {
    lease.release();
  }
}
