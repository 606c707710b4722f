/*
 * Keeps the copies of durable storage as rows of app_state, under prefixed keys, with value and
 * stamp together as JSON. A save writes its copies in one transaction, and the stamps decide there
 * whether a stored row gives way; an equal stamp overwrites. Loading strips the prefix again.
 */
import { asRecord, parseJson } from '#lib/values.ts';
import type { DurableCopies, DurableCopy } from '#platform/durable-storage.ts';
import { listAppState } from './app-state.ts';
import { withDbTransaction } from './transaction.ts';
import type { LocalDb } from './types.ts';

const PREFIX = 'durable:';

// Two tabs may reach the file in another order than they wrote.
const PUT_IF_NEWER = `INSERT INTO app_state (key, value) VALUES (?, ?)
  ON CONFLICT (key) DO UPDATE SET value = excluded.value
  WHERE excluded.value ->> 'stamp' >= app_state.value ->> 'stamp'`;

export async function readDatabaseCopies(db?: LocalDb): Promise<DurableCopy[]> {
  return (await listAppState(PREFIX, db)).map((row) => {
    const { value, stamp } = asRecord(parseJson(row.value));
    // A value that is not a string comes back as null, and a missing stamp as NaN.
    return { key: row.key.slice(PREFIX.length), value: typeof value === 'string' ? value : null, stamp: Number(stamp) };
  });
}

/** Where `durableStorage` keeps its copies. */
export const databaseCopies: DurableCopies = {
  load: () => readDatabaseCopies(),
  async save(copies) {
    const rows = copies.map(({ key, ...copy }) => [PREFIX + key, JSON.stringify(copy)]);
    await withDbTransaction((db) => db.runMany(PUT_IF_NEWER, rows), { label: 'durable-copies' });
  },
};
