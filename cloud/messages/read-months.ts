// People are paid by the figures of a month that is over. Rows can change those later in more ways than anybody has thought of,
// so the figures are kept as they could be read, and compared each noon on which something has been uploaded.

import {
  addCalendarDay,
  businessDateInTimezone,
  firstOfMonth,
  formatBusinessMonth,
  storeLocalDayBounds,
} from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { DAY_MS, HOUR_MS } from '#lib/time.ts';
import { datedMoneySql, hasStood, inDays } from '#lib/trade/field/dated-money-sql.ts';
import { SOLD_CENTS } from '#lib/trade/field/work-sql.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { tellOfMissingGoals } from '../field/missing-goals.ts';
import { displayName } from '../members/members.ts';
import { FIELD_REPORTS } from '../reports/field-reports.ts';
import { wholeScope } from '../reports/scope.ts';
import { ROWS_COME_WITHIN_MS } from '../sales/awaited-rows.ts';
import { tellLines } from './earlier-figures.ts';
import { monthBegan } from './earlier-work.ts';
import { type Gathered, gather } from './gathered.ts';
import { changedLosses } from './read-losses.ts';

const MONEY = {
  takings_cents: 'in "Van + collected"',
  booked_cents: 'booked',
  sold_cents: 'in sales by cashier',
  delivered_cents: 'in orders delivered',
};

const COUNTS = { visits: 'visit', productive: 'productive visit', days: 'working day', customers: 'new customer' };

type Figure = keyof typeof MONEY | keyof typeof COUNTS;

/** Each person's, over one outlet and a period. What was taken back since was there for whoever has read it before. */
const BY_PERSON: Partial<Record<Figure, string>> = {
  sold_cents: `SELECT s.cashier_id AS person, total(${SOLD_CENTS}) AS figure FROM sales s
    WHERE s.store_id = ?1 AND s.placed_at >= ?2 AND s.placed_at < ?3 AND ${hasStood('?3')} GROUP BY 1`,
  // Goals of products count them by that day. Those of a visit are in its seller's takings.
  delivered_cents: `SELECT s.cashier_id AS person, total(money.cents) AS figure
    FROM (${datedMoneySql({ store: '?1', sale: 's.visit_id IS NULL', entry: 'TRUE', ...inDays('?2', '?3') }, 'van')}) money
    JOIN sales s ON s.id = money.saleId WHERE money.bookedAt IS NOT NULL GROUP BY 1`,
  days: `SELECT agent_user_id AS person, count(DISTINCT date(checkin_at)) AS figure FROM agent_duty_sessions
    WHERE store_id = ? AND checkin_at >= ? AND checkin_at < ? AND deleted_at IS NULL GROUP BY 1`,
  customers: `SELECT created_by AS person, count(*) AS figure FROM customers
    WHERE store_id = ?1 AND created_at >= ?2 AND created_at < ?3 AND coalesce(deleted_at, ?3) >= ?3 GROUP BY 1`,
};

/** Last month's, by figure and person, as its reports say them. */
function readMonth(cloud: Cloud, store: Row<'stores'>, to: string): Map<string, number> {
  const scope = wholeScope(cloud, store, firstOfMonth(to), to);
  const read = new Map<string, number>();
  const add = (figure: Figure, person: unknown, value: unknown) => {
    const key = `${figure} ${person}`;
    read.set(key, (read.get(key) ?? 0) + Number(value));
  };
  for (const row of FIELD_REPORTS.agent_visits(scope).rows) {
    const { agent_id, visit_count, strike_rate, takings_cents, booked_cents }: JsonRecord = row;
    add('visits', agent_id, visit_count);
    add('productive', agent_id, Math.round((Number(visit_count) * Number(strike_rate)) / 100));
    add('takings_cents', agent_id, takings_cents);
    add('booked_cents', agent_id, booked_cents);
  }
  for (const [figure, sql] of Object.entries(BY_PERSON))
    for (const { fromIso, toIso } of scope.outlets)
      for (const row of cloud.db.all<{ person: string | null; figure: number }>(sql, store.id, fromIso, toIso))
        add(figure as Figure, row.person, row.figure);
  return read;
}

const textOf = (figure: Figure, by: number, { currency_code }: Row<'stores'>): string => {
  const more = by > 0 ? 'more' : 'less';
  return figure in COUNTS
    ? `${counted(Math.abs(by), COUNTS[figure as keyof typeof COUNTS])} ${more}`
    : `${formatCurrency(Math.abs(by), currency_code)} ${more} ${MONEY[figure as keyof typeof MONEY]}`;
};

interface Change {
  figure: Figure;
  person: string;
  by: number;
}

/**
 * Less of a figure costs the shop nothing, and a void lowers sales every day. But takings that leave the month count in another
 * one, and would be paid for twice. And what one person has more may have been another's.
 */
const isNews = ({ figure, by }: Change, _: number, all: Change[]): boolean =>
  by > 0 || (by < 0 && (figure === 'takings_cents' || all.some((other) => other.figure === figure && other.by > 0)));

/** Call with each upload: it may bring something for any outlet of the business. */
export function lookAtMonths(cloud: Cloud, { merchant_id }: Row<'stores'>): void {
  for (const { id } of cloud.db.where('stores', { merchant_id }))
    if (!cloud.db.get('gathered_news', `read_months:${id}`))
      gather(cloud, { kind: 'read_months', record_id: id, store_id: id, user_id: null });
}

const dayBefore = (date: string): string => addCalendarDay(firstOfMonth(date), -1);

/** The last days of the last two months: people may be paid late, or look at the month before once more. */
function readMonthEnds(cloud: Cloud, { timezone }: Row<'stores'>): string[] {
  const last = dayBefore(businessDateInTimezone(cloud.now(), timezone));
  return [last, dayBefore(last)];
}

const keptId = ({ id }: Row<'stores'>, monthEnd: string): string => `${id} ${monthEnd}`;

/** Its figures are kept, so whatever comes now is told by their change. */
export function isReadMonth(cloud: Cloud, store: Row<'stores'>, time: string): boolean {
  const month = businessDateInTimezone(Date.parse(time), store.timezone).slice(0, 7);
  const monthEnd = readMonthEnds(cloud, store).find((date) => date.startsWith(month));
  return monthEnd !== undefined && cloud.db.get('read_months', keptId(store, monthEnd)) !== undefined;
}

/** By then it is past noon for some hours, whenever the first upload came. */
const LONGEST_WAIT_MS = 30 * HOUR_MS;

/** A till that had no network is still sending what it sold then. Nobody can put off for long what others are to read. */
function isBeingSent(cloud: Cloud, { store, news }: Gathered): boolean {
  if (news.some(({ at }) => Date.parse(at) + LONGEST_WAIT_MS < cloud.now())) return false;
  cloud.logChanges();
  const began = monthBegan(cloud, store);
  return cloud.changes.some(
    ({ table, row, before }) =>
      table === 'transactions' && !before && row.store_id === store.id && String(row.created_at) < began,
  );
}

export function tellOfReadMonths(cloud: Cloud, gathered: Gathered): void {
  const { store, news } = gathered;
  const monthEnds = readMonthEnds(cloud, store);
  const [last = ''] = monthEnds;
  const isKept = cloud.db.get('read_months', keptId(store, last)) !== undefined;
  if (isKept && isBeingSent(cloud, gathered)) {
    for (const each of news) gather(cloud, each, ROWS_COME_WITHIN_MS);
    return;
  }
  if (!isKept) tellOfMissingGoals(cloud, store, last);
  const lines = monthEnds.flatMap((monthEnd) => changesOf(cloud, store, monthEnd));
  tellLines(cloud, store, null, [...lines, ...changedLosses(cloud, store)]);
}

/**
 * Call before each upload. The first one after the month's first noon may bring some of that month, whose reports were read
 * without it.
 */
export function keepMonths(cloud: Cloud, { merchant_id }: Row<'stores'>): void {
  for (const store of cloud.db.where('stores', { merchant_id })) {
    const [last = ''] = readMonthEnds(cloud, store);
    if (cloud.db.get('read_months', keptId(store, last))) continue;
    const { startIso } = storeLocalDayBounds(addCalendarDay(last, 1), store.timezone);
    const news = cloud.db.get('gathered_news', `read_months:${store.id}`);
    if (!news || news.due_at > cloud.nowIso() || Date.parse(startIso) + DAY_MS / 2 > cloud.now()) continue;
    cloud.asSentBy(null, () => tellOfReadMonths(cloud, { store, by: '', about: '', news: [news] }));
  }
}

function changesOf(cloud: Cloud, store: Row<'stores'>, monthEnd: string): string[] {
  const id = keptId(store, monthEnd);
  const known = cloud.db.get('read_months', id);
  const now = readMonth(cloud, store, monthEnd);
  save(cloud, 'read_months', { id, figures: Object.fromEntries(now) });
  if (!known) return [];
  const before = asRecord(known.figures);
  const changes = [...new Set([...now.keys(), ...Object.keys(before)])].map((key): Change => {
    const [figure, person = ''] = key.split(' ');
    return { figure: figure as Figure, person, by: (now.get(key) ?? 0) - Number(before[key] ?? 0) };
  });
  return [...Map.groupBy(changes.filter(isNews), ({ person }) => person)].map(([person, own]) => {
    const said = own.map(({ figure, by }) => textOf(figure, by, store)).join(', ');
    return `Reports of ${formatBusinessMonth(monthEnd)}, ${displayName(cloud, person)}: ${said}`;
  });
}
