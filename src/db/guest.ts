// The other end of a transaction that a page has lent to this worker.
import { callWorker, packToSend } from './driver/worker-calls.ts';
import type { WorkerCommand } from './driver/worker-messages.ts';
import { sqliteError } from './errors.ts';
import { commitCallbacks, createHandle } from './handle.ts';
import type { LocalDb, SqlParams } from './types.ts';

const senders = new WeakMap<LocalDb, (command: WorkerCommand) => Promise<unknown>>();

/** Whatever is to happen after the commit is up to the page. */
export function joinTransaction(port: MessagePort): LocalDb {
  const { send, sendRequest } = callWorker(port, sqliteError);
  const db = createHandle((statement) => sendRequest({ ...statement, inTransaction: true }));
  commitCallbacks.set(db, []);
  senders.set(db, send);
  return db;
}

export interface LaterWrite {
  /** That it keeps in memory. */
  bytes: number;
  /** In a transaction that this worker has joined. */
  write(db: LocalDb): Promise<unknown>;
}

/** A `runMany` of which the rows are packed now, as they will travel: they take a tenth of the room. */
export function runManyLater(sql: string, paramSets: readonly SqlParams[]): LaterWrite {
  const rows = packToSend(paramSets);
  return {
    bytes: rows.bytes.length,
    write: async (db) => senders.get(db)?.({ op: 'runMany', sql, rows, inTransaction: true }),
  };
}
