// How a page, or whoever keeps an answer, knows what to follow: it reads with a handle that notes the tables.
import { createSignal } from '#lib/signal.ts';
import { sendInTurn } from './connection.ts';
import { type LocalDataEvent, localDataEvents } from './events.ts';
import { createHandle } from './handle.ts';
import type { TableName } from './schema/index.ts';
import type { LocalDb } from './types.ts';

/** There are only some hundred, as values are never written into them. */
const MOST_TEXTS = 1000;

const readBy = new Map<string, Promise<string[]>>();

function tablesReadBy(sql: string): Promise<string[]> {
  const known = readBy.get(sql);
  if (known) return known;
  if (readBy.size === MOST_TEXTS) readBy.clear();
  const asked = sendInTurn({ op: 'reads', sql }) as Promise<string[]>;
  asked.catch(() => readBy.delete(sql));
  readBy.set(sql, asked);
  return asked;
}

const followers = new WeakSet<LocalDb>();

/** Whether somebody wrote while a page was reading. */
export const isFollowing = (db: LocalDb): boolean => followers.has(db);

/** Like the shared handle. `tables` gains those that are read with it. */
export function followingDb(tables: Set<string>): LocalDb {
  const db = createHandle(async (statement) => {
    if (statement.op !== 'first' && statement.op !== 'all') return sendInTurn(statement);
    const [answer, read] = await Promise.all([sendInTurn(statement), tablesReadBy(statement.sql)]);
    for (const table of read) tables.add(table);
    return answer;
  });
  followers.add(db);
  return db;
}

/**
 * For an answer that is kept outside of pages: `changed` tells of each write to a table that `read` has ever read, and
 * names no other. Those that it `leaves` are not followed.
 */
export function createFollower(leaves: readonly TableName[] = []) {
  const followed = new Set<string>();
  /** For each reading under way, what was written meanwhile. */
  const meanwhile = new Set<LocalDataEvent[]>();
  const own = new WeakSet<LocalDb>();
  const changed = createSignal<LocalDataEvent>('[Follower]');
  localDataEvents.subscribe((event) => {
    // A reading that stores something would otherwise have itself repeated forever.
    if (event.by && own.has(event.by)) return;
    for (const events of meanwhile) events.push(event);
    tell(event, followed);
  });
  function tell(event: LocalDataEvent, among: Set<string>): void {
    const tables = event.tables.filter((table) => among.has(table));
    if (tables.length > 0) changed.emit({ ...event, tables });
  }

  async function read<T>(work: (db: LocalDb) => T | Promise<T>): Promise<T> {
    const tables = new Set<string>();
    const events: LocalDataEvent[] = [];
    const db = followingDb(tables);
    own.add(db);
    meanwhile.add(events);
    try {
      return await work(db);
    } finally {
      meanwhile.delete(events);
      const fresh = tables.difference(followed).difference(new Set<string>(leaves));
      for (const table of fresh) followed.add(table);
      // Who began to follow them only now has not heard of these.
      for (const event of events) tell(event, fresh);
    }
  }
  return { read, changed, follows: (table: string) => followed.has(table) };
}
