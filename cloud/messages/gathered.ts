// What people read in one message, though it comes row by row.
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { isReadAbout, joinSenders } from '../members/members.ts';

export type News = Row<'gathered_news'>;

const NOON_MS = DAY_MS / 2;

/** Each sale asks for the next one, and calendars are slow. By time zone, with the time from which on it was the next. */
const lastNoons = new Map<string, { sinceMs: number; noonMs: number }>();

/** The next one at the outlet. By then the tills that had no line overnight are back. */
export function noonAt(cloud: Cloud, storeId: string, afterMs = cloud.now()): string {
  const timezone = cloud.db.get('stores', storeId)?.timezone;
  const known = lastNoons.get(timezone ?? '');
  if (known && afterMs >= known.sinceMs && afterMs < known.noonMs) return toIso(known.noonMs);
  const { startIso } = storeLocalDayBounds(businessDateInTimezone(afterMs + NOON_MS, timezone), timezone);
  const noonMs = Date.parse(startIso) + NOON_MS;
  lastNoons.set(timezone ?? '', { sinceMs: afterMs, noonMs });
  return toIso(noonMs);
}

/** What was done now, unless it says when. */
interface Noted
  extends Pick<News, 'kind' | 'record_id' | 'store_id'>,
    Partial<Pick<News, 'at' | 'amount' | 'words' | 'sent_by'>> {
  user_id: string | null;
  about?: string | null;
}

/**
 * What happens every day in an honest shop waits until noon: of many messages a day people soon read none. `waitMs` is for
 * what may yet be explained. The same news noted again keeps its time.
 */
export function gather(cloud: Cloud, news: Noted, waitMs?: number): void {
  cloud.toldOf.add(news.user_id);
  const id = `${news.kind}:${news.record_id}`;
  const dueAt = waitMs === undefined ? noonAt(cloud, news.store_id) : toIso(cloud.now() + waitMs);
  const known = cloud.db.get('gathered_news', id);
  // Nobody reads of what the owner does, so what others have done stays theirs, also once the owner changes it.
  const by = known && isReadAbout(cloud, known.store_id, known.user_id) ? pick(known, ['user_id', 'about']) : {};
  const who = { user_id: news.user_id ?? '', about: news.about ?? '', ...by };
  // What concerns nobody was found by the cloud alone.
  const sent_by = news.user_id
    ? joinSenders(known?.sent_by, news.sent_by === undefined ? cloud.sentBy : news.sent_by)
    : null;
  const said = { at: cloud.nowIso(), amount: null, words: null, ...news, ...who, sent_by };
  save(cloud, 'gathered_news', { ...said, id, due_at: known && known.due_at < dueAt ? known.due_at : dueAt });
}

/** Call when a record goes on under another id, with the kinds of news about such records: others may have the same id. */
export function renameNews(cloud: Cloud, kinds: readonly string[], before: string, after: string): void {
  for (const kind of kinds) {
    const news = cloud.db.get('gathered_news', `${kind}:${before}`);
    if (!news) continue;
    const about = news.about === before ? after : news.about;
    const id = `${kind}:${after}`;
    save(cloud, 'gathered_news', { ...news, id, record_id: id.slice(news.kind.length + 1), about });
    remove(cloud, 'gathered_news', { id: news.id });
  }
}

/** What one person has done at one outlet, with one `about`, as the same people have sent it. */
export interface Gathered extends Pick<News, 'about'> {
  store: Row<'stores'>;
  by: string;
  news: News[];
}

type Tell = (cloud: Cloud, gathered: Gathered) => void;

/** Call after each upload, with the function for each kind of news. One for several kinds gets them together. */
export function tellGathered(cloud: Cloud, tellers: Record<string, Tell>): void {
  const due = cloud.db.all<News>('SELECT * FROM gathered_news WHERE due_at <= ? ORDER BY at', cloud.nowIso());
  const each = [...new Set(Object.values(tellers))];
  const lists = Map.groupBy(due, ({ kind, store_id, user_id, about, sent_by }) =>
    [each.indexOf(tellers[kind] as Tell), store_id, user_id, about, sent_by].join('\n'),
  );
  cloud.each(lists.values(), (news) => {
    // Some of it may have to wait once more.
    for (const { id } of news) remove(cloud, 'gathered_news', { id });
    const [{ kind, store_id, user_id: by, about }] = news as [News];
    const sent_by = joinSenders(...news.map((each) => each.sent_by));
    const store = cloud.db.get('stores', store_id);
    if (store) cloud.asSentBy(sent_by, () => tellers[kind]?.(cloud, { store, by, about, news }));
  });
}
