// What a device brings of an earlier day, whose drawer was counted without it.

import { businessDateInTimezone, firstOfMonth, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { formatStoreDate } from '#lib/calendar/store-instants.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { formatCurrency } from '#lib/money.ts';
import { changeText } from '#lib/quantity.ts';
import { DAY_MS, HOUR_MS, parseTimeMs } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { likelyCost } from '../catalog/cheap-packs.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { sentUntilMs } from '../devices/syncs.ts';
import type { Actor } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { type Gathered, gather } from './gathered.ts';
import { tellOf } from './send.ts';

/** A shop that is open past midnight counts its drawer when it closes. */
const COUNTED_AFTER_MS = HOUR_MS;

/** Longer than a phone can keep something to itself, and as far back as the losses of months that were read are compared. */
export const KEPT_BY_DEVICE_MS = 150 * DAY_MS;

export const countedUntilMs = (cloud: Cloud): number => cloud.now() - COUNTED_AFTER_MS;

/** The last one that was asked for: an upload asks with each of its rows. */
let known: { timezone: string | null; fromMs: number; toMs: number } = {
  timezone: '',
  fromMs: Infinity,
  toMs: Infinity,
};

function dayWith(ms: number, timezone: string | null): typeof known {
  if (timezone !== known.timezone || ms < known.fromMs || ms >= known.toMs) {
    const { startIso, endExclusiveIso } = storeLocalDayBounds(businessDateInTimezone(ms, timezone), timezone);
    known = { timezone, fromMs: Date.parse(startIso), toMs: Date.parse(endExclusiveIso) };
  }
  return known;
}

const isOnDayBefore = (untilMs: number, { timezone }: Row<'stores'>, time: string | null): boolean =>
  (parseTimeMs(time) ?? Infinity) < dayWith(untilMs, timezone).fromMs;

/** The drawer of that day may be counted by now. */
export const isOfCountedDay = (cloud: Cloud, store: Row<'stores'>, time: string | null): boolean =>
  isOnDayBefore(countedUntilMs(cloud), store, time);

/**
 * Although the device has been in touch since. A call takes a network, so none has waited for days. What is typed before
 * midnight may be posted after it.
 */
const isOfEarlierDay = (cloud: Cloud, store: Row<'stores'>, time: string | null): boolean =>
  isOfCountedDay(cloud, store, time) &&
  // What had to wait keeps its rights, but the drawer of its day was counted without it all the same.
  (!cloud.isUpload ||
    isOnDayBefore(Math.max(sentUntilMs(cloud, store.id), cloud.now() - KEPT_BY_DEVICE_MS), store, time));

/** The first day of the month that is not yet paid, nor its losses read. */
export const unreadFrom = (cloud: Cloud, { timezone }: Row<'stores'>): string =>
  firstOfMonth(businessDateInTimezone(countedUntilMs(cloud), timezone));

/** When that day began. */
export const monthBegan = (cloud: Cloud, store: Row<'stores'>): string =>
  storeLocalDayBounds(unreadFrom(cloud, store), store.timezone).startIso;

export type Worker = Pick<Actor, 'store' | 'userId'>;

export interface DatedWork {
  /** When it counts. */
  time: string | null;
  /** Null where there is nothing to tell. */
  inWords: () => string | null;
  /** It lowers what a Sales Rep is paid by. */
  takesOff?: boolean;
  /** What the goods had cost that it takes from their place. */
  leftCents?: number;
}

const LOWERED_PAY = 'lowered_pay';
const lowersPay = ({ kind }: Gathered['news'][number]): boolean => kind === LOWERED_PAY;

/** Call with what is done, by a call or an upload. Answers whether anybody had to be told. */
export function tellOfEarlierWork(
  cloud: Cloud,
  { store, userId }: Worker,
  { time, inWords, takesOff = false, leftCents = 0 }: DatedWork,
): boolean {
  const isEarlier =
    isOfEarlierDay(cloud, store, time) || (takesOff && time !== null && time < monthBegan(cloud, store));
  const what = isEarlier && inWords();
  if (!what) return false;
  const kind = takesOff ? LOWERED_PAY : 'earlier_work';
  const news = { kind, record_id: newSyncUuid(), store_id: store.id, user_id: userId };
  // A till whose uploads had failed for weeks brings all of them at once.
  if (cloud.isUpload && time) gather(cloud, { ...news, at: time, words: what, amount: leftCents }, 0);
  else tellOfWork(cloud, { store_id: store.id, by: userId, at: time, line: what });
  return true;
}

function tellOfWork(cloud: Cloud, deed: { store_id: string; by: string; at?: string | null; line: string }): void {
  tellOf(cloud, {
    type: 'earlier_day',
    subject: `Work of an earlier day, sent by ${displayName(cloud, deed.by)}`,
    body: 'This counts on earlier days, but has come only now: the till could not send it for some time, or somebody has entered it late. You may have counted the cash of these days already, or worked out their losses and pay. Please see whether it is right.',
    ...deed,
  });
}

/** The rest of a day is in its reports, but who opens them once people were paid? What takes something off is always named. */
const MOST_OF_A_DAY = 5;

/** A line for each day. */
export function tellOfWorkByDay(cloud: Cloud, { store, by, news }: Gathered): void {
  const store_id = store.id;
  for (const [day, sent] of Map.groupBy(news, ({ at }) => formatStoreDate(at, store.timezone))) {
    const [lowered, others] = [sent.filter(lowersPay), sent.filter((each) => !lowersPay(each))];
    const unsaid = others.slice(MOST_OF_A_DAY);
    const said = [...lowered, ...others.slice(0, MOST_OF_A_DAY)].map(({ words }) => words);
    const cents = Math.round(sumBy(unsaid, ({ amount }) => amount ?? 0));
    const left = cents > 0 ? `, by which goods that had cost ${formatCurrency(cents, store.currency_code)} left` : '';
    const line = said.join('; ') + (unsaid.length > 0 ? `; and ${unsaid.length} more${left}` : '');
    tellOfWork(cloud, { store_id, by, ...(sent.length > 1 ? { line: `${day}: ${line}` } : { at: sent[0]?.at, line }) });
  }
}

/** Torn goods leave the floor and come to isolation: without the place the second would seem to take back the first. */
export function stockText(cloud: Cloud, name: string, change: number, placeId?: string | null): string {
  const place = cloud.db.get('inventory_locations', placeId);
  const where = place && place.location_type !== 'floor' ? ` at ${place.name}` : '';
  return `change of the stock: ${changeText(change)} × ${name}${where}`;
}

/** `difference`: how much more the place holds by it. Most lines of a long count find what was on record. */
export function tellOfEarlierStock(
  cloud: Cloud,
  actor: Actor,
  { product_id, location_id, quantity_change, created_at }: Row<'inventory_adjustments'>,
  difference: number,
): void {
  // Whatever the row of a count says that it changes, the place holds what was counted. What is older than a count changes nothing there.
  const change = difference || quantity_change;
  if (change === 0) return;
  // It may still be to come.
  const product = cloud.db.get('products', product_id);
  tellOfEarlierWork(cloud, actor, {
    time: created_at,
    inWords: () => stockText(cloud, product?.name ?? 'a product that is not here yet', change, location_id),
    leftCents: Math.max(0, -change) * likelyCost(product?.cost_cents, product?.price_cents),
  });
}
