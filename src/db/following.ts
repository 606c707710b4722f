// How a page knows what it must follow: it reads with a handle that notes the tables.
import { sendInTurn } from './connection.ts';
import { createHandle } from './handle.ts';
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
