import type { Connection, Statement } from './driver/protocol.ts';
import { localDataEvents } from './events.ts';
import type { LocalDb, RunResult, SqlParams } from './types.ts';

export type Send = Connection['send'];

export function createHandle(send: (statement: Statement) => Promise<unknown>): LocalDb {
  async function write(statement: Statement): Promise<RunResult> {
    const answer = (await send(statement)) as RunResult & { written?: string[] };
    if (answer?.written)
      localDataEvents.emit({ tables: answer.written, source: 'local-write', reason: 'statement', by: handle });
    return answer;
  }
  const handle: LocalDb = {
    exec: async (sql) => void (await write({ op: 'exec', sql })),
    run: (sql, params = []) => write({ op: 'run', sql, params }),
    runMany: (sql, rows) => write({ op: 'runMany', sql, rows }),
    first: <T>(sql: string, params: SqlParams = []) => send({ op: 'first', sql, params }) as Promise<T | null>,
    all: <T>(sql: string, params: SqlParams = []) => send({ op: 'all', sql, params }) as Promise<T[]>,
  };
  return handle;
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
  /** The tables. */
  written: string[];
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
    const written = (await send({ op: 'commit', inTransaction: true })) as string[];
    return { result, written, callbacks };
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
