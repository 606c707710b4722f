// What people read in one message, though it comes row by row.
import { toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

export type News = Row<'gathered_news'>;

/** `waitMs`: how long its kind is gathered, from the first of it on. What is told again waits no longer for that. */
export function gather(cloud: Cloud, news: Omit<News, 'id' | 'due_at'>, waitMs: number): void {
  const id = `${news.kind}:${news.record_id}`;
  const due_at = cloud.db.get('gathered_news', id)?.due_at ?? toIso(cloud.now() + waitMs);
  save(cloud, 'gathered_news', { ...news, id, due_at });
}

type Tell = (cloud: Cloud, news: News[]) => void;

/** Call after each upload. Each list is of one kind, by one person at one outlet, and has the same `about`. */
export function tellGathered(cloud: Cloud, tellers: Record<string, Tell>): void {
  const findDue = () =>
    cloud.db.first<News>('SELECT * FROM gathered_news WHERE due_at <= ? ORDER BY due_at LIMIT 1', cloud.nowIso());
  for (let due = findDue(); due; due = findDue()) {
    const { kind, store_id, user_id, about } = due;
    const same = { kind, store_id, user_id, about };
    tellers[kind]?.(cloud, cloud.db.where('gathered_news', same));
    remove(cloud, 'gathered_news', same);
  }
}
