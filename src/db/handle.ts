import type { Connection, Statement } from './driver/protocol.ts';
import type { LocalDb, RunResult, SqlParams } from './types.ts';

export type Send = Connection['send'];

export function createHandle(send: (statement: Statement) => Promise<unknown>): LocalDb {
  return {
    exec: (sql) => send({ op: 'exec', sql }) as Promise<void>,
    run: (sql, params = []) => send({ op: 'run', sql, params }) as Promise<RunResult>,
    runMany: (sql, rows) => send({ op: 'runMany', sql, rows }) as Promise<RunResult>,
    first: <T>(sql: string, params: SqlParams = []) => send({ op: 'first', sql, params }) as Promise<T | null>,
    all: <T>(sql: string, params: SqlParams = []) => send({ op: 'all', sql, params }) as Promise<T[]>,
  };
}

/** For each transaction's handle, what is to happen once it has committed. */
export const commitCallbacks = new WeakMap<LocalDb, (() => void)[]>();

/** For each open transaction's handle, the way on which it sends. */
const sendsInside = new WeakMap<LocalDb, (statement: Statement) => Promise<unknown>>();

/** Whoever holds the other end of `port` may write into the transaction until `done` settles, with `joinTransaction`. */
export async function lendTransaction(db: LocalDb, port: MessagePort, done: Promise<unknown>): Promise<void> {
  const send = sendsInside.get(db);
  if (!send) throw new Error('Only a transaction can be lent');
  await send({ op: 'lend', port, done });
}

export interface Committed<T> {
  result: T;
  callbacks: (() => void)[];
}

/** The handle of one transaction, which fails once that has ended. */
export function openHandle(label: string, send: (statement: Statement) => Promise<unknown>) {
  let open = true;
  const sendInside = async (statement: Statement) => {
    if (!open) throw new Error(`The handle of "${label}" was used after its transaction had ended`);
    return send(statement);
  };
  const db = createHandle(sendInside);
  sendsInside.set(db, sendInside);
  const callbacks: (() => void)[] = [];
  commitCallbacks.set(db, callbacks);
  const end = () => {
    open = false;
  };
  return { db, callbacks, end };
}

/** One transaction on a connection that the caller has to itself. */
export async function transact<T>(send: Send, label: string, work: (db: LocalDb) => Promise<T>): Promise<Committed<T>> {
  const { db, callbacks, end } = openHandle(label, (statement) => send({ ...statement, inTransaction: true }));

  // The connection keeps the order, so the first statements need not wait for this answer.
  const begun = send({ op: 'begin' });
  begun.catch(() => {});
  try {
    const result = await work(db);
    end();
    await begun;
    await send({ op: 'commit', inTransaction: true });
    return { result, callbacks };
  } catch (error) {
    end();
    await send({ op: 'rollback' }).catch((failure) => console.error('[DBQueue] ROLLBACK failed:', failure));
    // Without it every statement has failed, for no reason of its own.
    await begun;
    throw error;
  } finally {
    Object.freeze(callbacks);
  }
}
