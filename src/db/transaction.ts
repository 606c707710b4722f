import { connect } from './connect.ts';
import { type LocalDataSource, localDataEvents } from './events.ts';
import { exclusiveSends } from './exclusive.ts';
import { type Answers, transactAsForeseen } from './foreseen.ts';
import { type Committed, commitCallbacks, transact } from './handle.ts';
import { acquireLease } from './queue.ts';
import type { TableName } from './schema/index.ts';
import type { LocalDb } from './types.ts';

/** Those who listen for them count on their tables, whether or not each was written. */
type FixedEvent =
  | 'allocation-kept-as-credit'
  | 'allocation-paid-state'
  | 'allocation-server-row'
  | 'allocation-server-wins'
  | 'allocation_push_rejected'
  | 'balance-allocation-server-row'
  | 'balance_allocation_push_rejected'
  | 'cheque-status'
  | 'credit-transaction'
  | 'CUSTOMER_MERGED'
  | 'customer-claim'
  | 'drop-customer-removal'
  | 'inventory-adjustment'
  | 'merchant-identity'
  | 'order-cancel'
  | 'outlet-config-tax-saved'
  | 'payment-allocations'
  | 'payment-with-allocations'
  | 'product-deleted'
  | 'record-purchase'
  | 'sale-payment-settled'
  | 'sale-transition'
  | 'use-credit-allocations';

interface TransactionOptions {
  /** The caller's handle. When it is a transaction's, the work joins that transaction. */
  db?: LocalDb;
  /** Takes the tables that were written, and announces them later: for one of many transactions that follow each other. */
  gather?: Set<string>;
  source?: LocalDataSource;
  label?: string;
  /** What `askAhead` has read for it. The work may then run twice, and is saved once. */
  foreseen?: Answers | null;
}

/** What is written is announced by itself. `changed` is for an event with tables of its own beside that. */
type Announcement = { changed?: undefined; reason?: string } | { changed: readonly TableName[]; reason: FixedEvent };

type Work<T> = (db: LocalDb) => Promise<T>;

export const isTransactionHandle = (db: LocalDb | undefined): db is LocalDb => !!db && commitCallbacks.has(db);

/** Calls `callback` once the transaction of `db` has committed, never after a rollback; outside of one, at once. */
export function afterCommit(db: LocalDb | undefined, callback: () => void): void {
  const callbacks = db && commitCallbacks.get(db);
  if (Object.isFrozen(callbacks ?? [])) throw new Error('A handle was used after its transaction had ended');
  if (callbacks) callbacks.push(callback);
  else callback();
}

async function transactInTurn<T>(
  label: string,
  work: Work<T>,
  foreseen: TransactionOptions['foreseen'],
): Promise<Committed<T>> {
  const lease = await acquireLease(label);
  try {
    const send = lease.attach(await connect());
    const committed = foreseen && (await transactAsForeseen(send, label, work, foreseen));
    return committed ?? (await transact(send, label, work));
  } catch (error) {
    console.error(`[DBQueue] Operation failed: ${label}`, error);
    throw error;
  } finally {
    lease.release();
  }
}

/** What is saved is saved: a callback that throws must not make it look failed. */
function notify(callback: () => void): void {
  try {
    callback();
  } catch (error) {
    console.error('[DBQueue] Callback after commit failed:', error);
  }
}

/**
 * All of `work` is saved, or none. Everything inside must be given the `db` that it receives: any other statement
 * waits until the transaction has ended.
 */
export async function withDbTransaction<T>(work: Work<T>, options: TransactionOptions & Announcement = {}): Promise<T> {
  const { db: given, changed, source = 'local-write' } = options;
  const label = options.label ?? options.reason ?? 'anonymous';
  const announcing: Work<T> = (db) => {
    if (changed)
      afterCommit(db, () => localDataEvents.emit({ tables: changed, source, reason: options.reason ?? label }));
    return work(db);
  };
  const exclusiveSend = given && exclusiveSends.get(given);
  if (given && isTransactionHandle(given)) return announcing(given);

  const { result, written, callbacks } = await (exclusiveSend
    ? transact(exclusiveSend, label, announcing)
    : transactInTurn(label, announcing, options.foreseen));
  if (options.gather) for (const table of written) options.gather.add(table);
  else localDataEvents.emit({ tables: written, source, reason: options.reason ?? label, by: given });
  callbacks.forEach(notify);
  return result;
}

/**
 * For writes of one transaction that need no answer of each other's: sent at once, they cost one way to the database
 * and back, and keep their order. All have ended before an error rolls them back.
 */
export async function inOneGo(...writes: Promise<unknown>[]): Promise<void> {
  await Promise.allSettled(writes);
  await Promise.all(writes);
}

/** A part of a transaction that may fail by itself: its writes are undone, the rest stands. One at a time. */
export async function withSavepoint<T>(db: LocalDb | undefined, work: Work<T>): Promise<T> {
  const callbacks = db && commitCallbacks.get(db);
  if (!callbacks) return withDbTransaction(work, { db });

  const callbacksBefore = callbacks.length;
  await db.exec('SAVEPOINT part');
  try {
    const result = await work(db);
    await db.exec('RELEASE part');
    return result;
  } catch (error) {
    await db
      .exec('ROLLBACK TO part; RELEASE part')
      .catch((failure) => console.error('[DBQueue] ROLLBACK failed:', failure));
    callbacks.length = callbacksBefore;
    throw error;
  }
}
