// The other end of a transaction that a page has lent to this worker.
import { callWorker } from './driver/worker-calls.ts';
import { commitCallbacks, createHandle } from './handle.ts';
import type { LocalDb } from './types.ts';

/** Whatever is to happen after the commit is up to the page. */
export function joinTransaction(port: MessagePort): LocalDb {
  const { sendRequest } = callWorker(port, (report) => new Error(report));
  const db = createHandle((statement) => sendRequest({ ...statement, inTransaction: true }));
  commitCallbacks.set(db, []);
  return db;
}
