// What is counted beside the drawer: the cash that each Sales Rep hands in, and the slip of the card terminal. And what the
// days before have come to since they were counted.
import { withLocalDb } from '#db/connection.ts';
import { bookRemainingMoney } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDateInTimezone, businessDaysBounds, formatDayOfMonth } from '#lib/calendar/index.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { sumBy } from '#lib/values.ts';
import { readInParts } from '../read-in-parts.ts';
import type { SumLine } from '../sum-lines.ts';
import { type CashDrawer, loadCashDrawer } from './cash-drawer.ts';

interface DayBefore extends Pick<CashDrawer, 'totalCents' | 'withRepsCents'> {
  date: string;
}

export interface HandIn {
  reps: readonly { name: string; cents: number }[];
  /** Orders and debts that were paid on the shop's own card terminal. */
  terminalCents: number;
  /** The last days before with cash, as they stand by now: on one alone, nobody would see what grew before a Sunday. */
  daysBefore: readonly DayBefore[];
}

export const NO_HAND_IN: HandIn = { reps: [], terminalCents: 0, daysBefore: [] };

export const handInLines = ({ reps, terminalCents }: HandIn): SumLine[] => [
  ...reps.map(({ name, cents }) => ({ label: `With ${name}`, cents })),
  ...(terminalCents === 0 ? [] : [{ label: 'Card terminal', cents: terminalCents }]),
];

export const DAYS_BEFORE_TITLE = 'Cash of earlier days by now';

export const DAYS_BEFORE_NOTE = 'If a day’s slip said less, the rest came in after its count.';

/** What is rung up or sent after a day was counted is in the drawer of no other day. */
export const daysBeforeLines = ({ daysBefore }: HandIn): SumLine[] =>
  daysBefore.flatMap(({ date, totalCents, withRepsCents }) => [
    { label: formatDayOfMonth(date), cents: totalCents },
    ...(withRepsCents === 0 ? [] : [{ label: `${formatDayOfMonth(date)}, Sales Reps`, cents: withRepsCents }]),
  ]);

interface Held {
  place: string;
  repId: string | null;
  name: string | null;
  cents: number;
}

const HELD = `SELECT m.place, rep.id AS repId, ${personNameSql('rep')} AS name, sum(m.cents) AS cents
  FROM money_movements m LEFT JOIN agent_visits visit ON m.place = 'rep' AND visit.id = m.visit_id
    LEFT JOIN users rep ON m.place = 'rep' AND rep.id = COALESCE(visit.agent_user_id, m.made_by)
  WHERE m.store_id = ? AND m.at >= ? AND m.at < ?
    AND (m.place = 'rep' OR (m.place = 'provider' AND m.tender = 'card' AND m.kind = 'payment')) GROUP BY 1, 2`;

const LAST_BEFORE = `SELECT at FROM money_movements WHERE store_id = ? AND at < ? AND place IN ('drawer', 'rep')
  ORDER BY at DESC LIMIT 1`;

const DAYS_BEFORE = 3;

async function loadDaysBefore(storeId: string, start: string, timezone: string, db?: LocalDb): Promise<DayBefore[]> {
  const days: DayBefore[] = [];
  for (let next = start; days.length < DAYS_BEFORE; ) {
    const { startIso } = businessDaysBounds(next, next, timezone);
    const [last] = await withLocalDb((db) => db.all<{ at: string }>(LAST_BEFORE, [storeId, startIso]), db);
    if (!last) break;
    next = businessDateInTimezone(Date.parse(last.at), timezone);
    days.push({ ...(await loadCashDrawer(storeId, next, next, timezone, db)), date: next });
  }
  return days;
}

export async function loadHandIn(
  storeId: string,
  start: string,
  end: string,
  timezone: string,
  db?: LocalDb,
): Promise<HandIn> {
  const { startIso: from, endExclusiveIso: until } = businessDaysBounds(start, end, timezone);
  await bookRemainingMoney(db);
  const held = await readInParts<Held>(HELD, storeId, Date.parse(from), Date.parse(until), undefined, db);
  const onRoad = held.filter(({ place }) => place === 'rep');
  const reps = [...Map.groupBy(onRoad, ({ repId }) => repId).values()]
    .map((own) => ({ name: own[0]?.name ?? 'Sales Reps', cents: sumBy(own, ({ cents }) => cents) }))
    .filter(({ cents }) => cents !== 0)
    .sort((a, b) => b.cents - a.cents);
  return {
    reps,
    terminalCents: sumBy(held, ({ place, cents }) => (place === 'rep' ? 0 : cents)),
    daysBefore: start === end ? await loadDaysBefore(storeId, start, timezone, db) : [],
  };
}
