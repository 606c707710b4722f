// Each place in the feed has a random mark. A cloud that was set back to a backup has other entries there, or has not
// come as far: sent back to it, the mark shows that. Some older ones are kept, to find out how far back it was set.
import { deleteAppState, getAppState, listAppState, setAppState, UNSENT_PREFIX } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { HOUR_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { SENT_KEPT_FOR_MS } from '#lib/trade/sent-again.ts';
import { asRecord, asRecords, firstText, type JsonRecord, parseJson } from '#lib/values.ts';
import { compareOplogCursors, isOplogCursorString } from './oplog-cursor.ts';

export interface FeedMark {
  cursor: string;
  mark: string;
  /** By the cloud's clock. What it had saved by then stands before this place. */
  at: string;
}

const APART_MS = 12 * HOUR_MS;

/** Carried into the next database: the cloud may have been set back before that downloads the outlet. */
const PREFIX = `${UNSENT_PREFIX}feed_marks:`;

const keyOf = (storeId: string) => PREFIX + storeId;

/** Whether the cloud says that it has never written what this device has read. */
export const saysItWasSetBack = (answer: JsonRecord): boolean => answer.code === 'CURSOR_UNKNOWN';

const readMarks = (value: string | null) => asRecords(parseJson(value ?? '')) as unknown as FeedMark[];

/** Oldest first. */
export const readFeedMarks = async (storeId: string, db?: LocalDb): Promise<FeedMark[]> =>
  readMarks(await getAppState(keyOf(storeId), db));

/** The newest place of each other outlet that was open here after this one: what was sent from there, this one's can't vouch for. */
export async function newerPlacesElsewhere(storeId: string): Promise<{ storeId: string; place: FeedMark }[]> {
  const places = (await listAppState(PREFIX)).flatMap(({ key, value }) => {
    const place = readMarks(value).at(-1);
    return place ? [{ storeId: key.slice(PREFIX.length), place }] : [];
  });
  const heardMs = parseTimeMs(places.find((each) => each.storeId === storeId)?.place.at) ?? -Infinity;
  return places.filter((each) => each.storeId !== storeId && Date.parse(each.place.at) > heardMs);
}

export const forgetFeedMarks = (storeId: string, db?: LocalDb): Promise<void> => deleteAppState(keyOf(storeId), db);

/** `at` is a time of the cloud by which it had saved no more than stands before that place. Some clouds send no marks. */
export async function keepFeedMark(storeId: string, place: unknown, at: unknown, db?: LocalDb): Promise<void> {
  const [{ cursor, mark }, time] = [asRecord(place), firstText(at)];
  const marks = await readFeedMarks(storeId, db);
  const [before, last] = marks.slice(-2);
  const isNew = isOplogCursorString(cursor) && compareOplogCursors(cursor, last?.cursor) > 0;
  if (!isNew || !firstText(mark) || parseTimeMs(time) === null) return;
  if (before && last && Date.parse(last.at) - Date.parse(before.at) < APART_MS) marks.pop();
  const kept = marks.filter((each) => nowMs() - Date.parse(each.at) < SENT_KEPT_FOR_MS);
  await setAppState(keyOf(storeId), JSON.stringify([...kept, { cursor, mark, at: time }]), db);
}

/** As the cloud is told of it. */
export async function newestFeedPlace(storeId: string | null): Promise<Omit<FeedMark, 'at'> | undefined> {
  const last = storeId ? (await readFeedMarks(storeId)).at(-1) : undefined;
  return last && { cursor: last.cursor, mark: last.mark };
}
