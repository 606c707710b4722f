// What is counted beside the drawer: delivery fees, the cash that each Sales Rep hands in, and the slip of the card terminal.
// And what the days before have come to since they were counted.
import { withLocalDb } from '#db/connection.ts';
import { bookRemainingMoney } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDateInTimezone, businessDaysBounds, formatDayOfMonth } from '#lib/calendar/index.ts';
import { ON_TERMINAL_SLIP } from '#lib/trade/money/movements.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { sumBy } from '#lib/values.ts';
import { readInParts } from '../read-in-parts.ts';
import type { SumLine } from '../sum-lines.ts';
import { type CashDrawer, loadCashDrawer } from './cash-drawer.ts';

interface DayBefore extends Pick<CashDrawer, 'totalCents' | 'withRepsCents'> {
  date: string;
  feeCents: number;
  terminalCents: number;
}

interface WithPerson {
  name: string;
  cents: number;
}

export interface HandIn {
  /** By whoever took them. Below zero, a fee was lowered or dropped after it had come in. */
  fees: readonly WithPerson[];
  reps: readonly WithPerson[];
  /** Orders and debts that were paid on the shop's own card terminal, by whoever has said so. */
  byTerminal: readonly WithPerson[];
  /** The last days before with cash, as they stand by now: on one alone, nobody would see what grew before a Sunday. */
  daysBefore: readonly DayBefore[];
}

export const NO_HAND_IN: HandIn = { fees: [], reps: [], byTerminal: [], daysBefore: [] };

export const handInLines = ({ fees, reps, byTerminal }: HandIn): SumLine[] => [
  ...fees.map(({ name, cents }) => ({ label: `${cents > 0 ? 'Delivery fees' : 'Fees given back'}, ${name}`, cents })),
  ...reps.map(({ name, cents }) => ({ label: `With ${name}`, cents })),
  ...byTerminal.map(({ name, cents }) => ({ label: `Card terminal, ${name}`, cents })),
];

export const DAYS_BEFORE_TITLE = 'Cash of earlier days by now';

export const DAYS_BEFORE_NOTE = 'If a day’s slip said less, the rest came in after its count.';

/** What is rung up or sent after a day was counted is in the drawer of no other day. */
export const daysBeforeLines = ({ daysBefore }: HandIn): SumLine[] =>
  daysBefore.flatMap(({ date, totalCents, feeCents, withRepsCents, terminalCents }) => {
    const beside = { 'delivery fees': feeCents, 'Sales Reps': withRepsCents, 'card terminal': terminalCents };
    const day = formatDayOfMonth(date);
    return [
      { label: day, cents: totalCents },
      ...Object.entries(beside).flatMap(([what, cents]) => (cents === 0 ? [] : [{ label: `${day}, ${what}`, cents }])),
    ];
  });

interface Held {
  place: string;
  personId: string | null;
  name: string | null;
  cents: number;
}

const HELD = `SELECT m.place, person.id AS personId, ${personNameSql('person')} AS name, sum(m.cents) AS cents
  FROM money_movements m LEFT JOIN agent_visits visit ON m.place = 'rep' AND visit.id = m.visit_id
    LEFT JOIN users person ON person.id = COALESCE(visit.agent_user_id, m.made_by)
  WHERE m.store_id = ? AND m.at >= ? AND m.at < ? AND (m.place IN ('rep', 'fees') OR ${ON_TERMINAL_SLIP})
  GROUP BY 1, 2, m.kind = 'fee' AND m.cents < 0`;

async function readHeld(storeId: string, start: string, end: string, timezone: string, db?: LocalDb) {
  const { startIso: from, endExclusiveIso: until } = businessDaysBounds(start, end, timezone);
  const held = await readInParts<Held>(HELD, storeId, Date.parse(from), Date.parse(until), undefined, db);
  return Object.groupBy(held, ({ place }) => place);
}

const sumOf = (held: readonly Held[] = []): number => sumBy(held, ({ cents }) => cents);

const byPerson = (held: readonly Held[], unnamed: string): WithPerson[] =>
  [...Map.groupBy(held, ({ personId }) => personId).values()]
    .map((own) => ({ name: own[0]?.name ?? unnamed, cents: sumOf(own) }))
    .filter(({ cents }) => cents !== 0)
    .sort((a, b) => b.cents - a.cents);

const LAST_BEFORE = `SELECT at FROM money_movements WHERE store_id = ? AND at < ? AND (place IN ('drawer', 'rep', 'fees') OR ${ON_TERMINAL_SLIP})
  ORDER BY at DESC LIMIT 1`;

/** A shop may be closed for four days, as at Easter, and something be rung up on each. */
const DAYS_BEFORE = 5;

async function loadDaysBefore(storeId: string, start: string, timezone: string, db?: LocalDb): Promise<DayBefore[]> {
  const days: DayBefore[] = [];
  for (let next = start; days.length < DAYS_BEFORE; ) {
    const { startIso } = businessDaysBounds(next, next, timezone);
    const [last] = await withLocalDb((db) => db.all<{ at: string }>(LAST_BEFORE, [storeId, startIso]), db);
    if (!last) break;
    next = businessDateInTimezone(Date.parse(last.at), timezone);
    const { fees, provider } = await readHeld(storeId, next, next, timezone, db);
    const drawer = await loadCashDrawer(storeId, next, next, timezone, db);
    days.push({ ...drawer, date: next, feeCents: sumOf(fees), terminalCents: sumOf(provider) });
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
  await bookRemainingMoney(db);
  const { fees = [], rep = [], provider = [] } = await readHeld(storeId, start, end, timezone, db);
  const [givenBack, taken] = [fees.filter(({ cents }) => cents < 0), fees.filter(({ cents }) => cents > 0)];
  return {
    fees: [taken, givenBack].flatMap((some) => byPerson(some, 'unknown')),
    reps: byPerson(rep, 'Sales Reps'),
    byTerminal: byPerson(provider, 'unknown'),
    daysBefore: start === end ? await loadDaysBefore(storeId, start, timezone, db) : [],
  };
}
