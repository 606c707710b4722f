// What people read in one message, though it comes row by row.
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { othersInCharge } from '../members/members.ts';

export type News = Row<'gathered_news'>;

const NOON_MS = DAY_MS / 2;

/** The next one at the outlet. By then the tills that had no line overnight are back. */
function noonAt(cloud: Cloud, storeId: string): string {
  const timezone = cloud.db.get('stores', storeId)?.timezone;
  const { startIso } = storeLocalDayBounds(businessDateInTimezone(cloud.now() + NOON_MS, timezone), timezone);
  return toIso(Date.parse(startIso) + NOON_MS);
}

/** Nobody reads of what the owner does. */
export const isReadAbout = (cloud: Cloud, { store_id, user_id }: Pick<News, 'store_id' | 'user_id'>): boolean =>
  othersInCharge(cloud, store_id, user_id).length > 0;

/**
 * What happens every day in an honest shop waits until noon: of many messages a day people soon read none. `waitMs` is for
 * what may yet be explained. What is told again waits no longer for that.
 */
export function gather(
  cloud: Cloud,
  news: Omit<News, 'id' | 'due_at' | 'amount' | 'words'> & { amount?: number; words?: string },
  waitMs?: number,
): void {
  const id = `${news.kind}:${news.record_id}`;
  const dueAt = () => (waitMs === undefined ? noonAt(cloud, news.store_id) : toIso(cloud.now() + waitMs));
  const known = cloud.db.get('gathered_news', id);
  // Else somebody's work would be unread as soon as the owner touches it.
  const by = known && isReadAbout(cloud, known) ? pick(known, ['user_id', 'about']) : {};
  save(cloud, 'gathered_news', { amount: null, words: null, ...news, ...by, id, due_at: known?.due_at ?? dueAt() });
}

/**
 * Call when a record goes on under another id, with the kinds of news that are about such records. Devices choose ids, so a
 * sale may have the same one.
 */
export function renameNews(cloud: Cloud, kinds: readonly string[], before: string, after: string): void {
  for (const kind of kinds) {
    const news = cloud.db.get('gathered_news', `${kind}:${before}`);
    if (!news) continue;
    const about = news.about === before ? after : news.about;
    save(cloud, 'gathered_news', { ...news, id: `${kind}:${after}`, record_id: after, about });
    remove(cloud, 'gathered_news', { id: news.id });
  }
}

type Tell = (cloud: Cloud, news: News[]) => void;

/** Call after each upload. Each list is by one person at one outlet, has the same `about`, and goes to one function, maybe of several kinds. */
export function tellGathered(cloud: Cloud, tellers: Record<string, Tell>): void {
  const due = cloud.db.all<News>('SELECT * FROM gathered_news WHERE due_at <= ? ORDER BY at', cloud.nowIso());
  const each = [...new Set(Object.values(tellers))];
  const lists = Map.groupBy(due, ({ kind, store_id, user_id, about }) =>
    [each.indexOf(tellers[kind] as Tell), store_id, user_id, about].join('\n'),
  );
  cloud.each(lists.values(), (news) => {
    // Some of it may have to wait once more.
    for (const { id } of news) remove(cloud, 'gathered_news', { id });
    tellers[news[0]?.kind ?? '']?.(cloud, news);
  });
}
