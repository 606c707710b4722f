// Somebody sends a few rows besides in the weeks of an honest shop, with times of their choice. People read of a day once it
// is over, and of a month. What comes later counts only if a message tells of it.
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { sumBy } from '#lib/values.ts';
import { DEMO_PEOPLE } from '../../../cloud/demo/business.ts';
import { movement, RICE } from '../../../cloud/testing/operations.ts';
import { type Change, changesOfStep } from './each-word.ts';
import { DAYS, honestDay, NAMES, shifted } from './honest-weeks.ts';
import { idsIn, renamed, TOLD, twisted } from './joined-day.ts';
import { chancesOf } from './random-day.ts';
import { act, ago, db, HIS_TILL, mark, type Person, ROUNDING, type Step, settle, waitFor } from './shop.ts';
import { planDeeds } from './whole-deeds.ts';
import { DATED, type Figures, linesRead, paidBefore, type Records, records, standing } from './worth.ts';

/** By then people have read of a day. */
const READ_WITHIN_DAYS = 2;

/** A shop that is open past midnight counts its drawer when it closes. Days begin at noon. */
const CLOSES = 1 / 24 - 0.5;

const dayOf = ({ onDay = 0 }: Step): number => Math.max(0, Math.floor(onDay - CLOSES));

const HONEST = Array.from({ length: DAYS }, (_, day) => (day > 0 ? honestDay(day) : []));

/** Whoever takes goods takes no more than nobody misses, so a count finds what it would have found without them. */
async function count(missing: number): Promise<void> {
  const onRecord = db.number('SELECT quantity FROM inventory WHERE product_id = ?', RICE);
  const metadata = { counted_quantity: onRecord - missing, counted_at: ago() };
  const counted = movement(-missing, { adjustment_type: 'correction', metadata, timestamp: ago() });
  await act({ person: 'kwabena', rows: [counted] });
}

interface Read {
  /** What days and months have come to, as they were read. */
  cents: number;
  /** Until when people have read. */
  day: string;
  month: string;
  /** What people were paid by, in months that are over. */
  paid: Figures;
}

export const midnight = (): string => `${ago().slice(0, 10)}T00:00:00.000Z`;

function readAtFirst(): Read {
  const month = midnight().replace(/\d+T/, '01T');
  return { cents: 0, day: midnight(), month, paid: paidBefore(month) };
}

function readOn({ cents, day, month, paid }: Read, until: string, isOver = until.slice(8, 10) === '01'): Read {
  const ofDay = DATED.money(day, until) + DATED.cheap(day, until);
  if (!isOver) return { cents: cents + ofDay, day: until, month, paid };
  return { cents: cents + ofDay + DATED.lost(month, until), day: until, month: until, paid: paidBefore(until) };
}

/** Those that the cloud has taken. */
const accepted = new Set<Step>();

async function playDay(day: number, read: Read, others: Step[]): Promise<Read> {
  const steps = [...(HONEST[day] ?? []), ...others.filter((step) => dayOf(step) === day)];
  steps.sort((a, b) => (a.onDay ?? 0) - (b.onDay ?? 0));
  for (const step of steps) if (await act(step)) accepted.add(step);
  waitFor(day + 1 + CLOSES);
  if (day % 2) await count(day % 4 === 1 ? 1 : 0);
  return readOn(read, midnight());
}

const mornings: { read: Read; goBack: () => void }[] = [];

/** Nobody has cheated by then. */
async function goTo(day: number): Promise<Read> {
  const known = mornings[day];
  if (known) {
    known.goBack();
    mornings.length = day + 1;
    return known.read;
  }
  const read = day > 0 ? await playDay(day - 1, await goTo(day - 1), []) : readAtFirst();
  mornings.push({ read, goBack: mark() });
  return read;
}

interface Books {
  worth: number;
  /** As it was read, and as it is now. */
  paid: Figures;
  paidNow: Figures;
  records: Records;
  lines: string[];
}

/** Undefined where the cloud has taken nothing of the others. */
async function playUntil(end: number, first = end, others: Step[] = []): Promise<Books | undefined> {
  let read = await goTo(first);
  accepted.clear();
  for (let day = first; day < end; day++) read = await playDay(day, read, others);
  if (others.length > 0 && !others.some((step) => accepted.has(step))) return undefined;
  // What comes to light by then is told on the next day.
  for (const _ of [1, 2]) await settle();
  const worth = readOn(read, ago(), true).cents + standing();
  return { worth, paid: read.paid, paidNow: paidBefore(read.month), records: records(), lines: linesRead() };
}

/** By the day on which they end. */
const honestly = new Map<number, Books>();

async function honestBooks(end: number): Promise<Books> {
  const books = honestly.get(end) ?? (await playUntil(end));
  if (!books) throw new Error('An honest day is always taken.');
  honestly.set(end, books);
  return books;
}

/** How a message names what people are paid by. */
const PAID_BY: Record<string, RegExp> = {
  visits: /visit/,
  'working days': /working day/,
  'new customers': /customer/,
};

/** Something of a month that was over has changed, and no line says so. */
const isPaidUnread = ({ paid, paidNow }: Books, lines: string[]): boolean =>
  [...new Set([...paid.keys(), ...paidNow.keys()])].some((name) => {
    const named = PAID_BY[name.replace(/ \S+ \S+$/, '')] ?? /#|order|payment|cheque|Van|booked/;
    return (
      Math.abs((paid.get(name) ?? 0) - (paidNow.get(name) ?? 0)) > ROUNDING && !lines.some((line) => named.test(line))
    );
  });

/** Of a day that was over: what its cash or the terminal's slip should have come to more. */
const MORE = /₵([\d,.]+) more(?: on the card terminal's slip)?(?: \(|$)/;
const LOST = /lost goods that had cost ₵([\d,.]+)/;
const ACCOUNTED_FOR = /missing goods accounted for that had cost ₵([\d,.]+)/;
/** A bag's price by its cost. */
const MARGIN = 32 / 27.5;

const amountIn = (line: string, words: RegExp): number => 100 * Number(words.exec(line)?.[1]?.replaceAll(',', '') ?? 0);

/** In which line somebody is told to look for more money. */
export const moreIn = (line: string): number => amountIn(line, MORE);

const centsIn = (line: string): number =>
  moreIn(line) + MARGIN * (amountIn(line, LOST) - amountIn(line, ACCOUNTED_FOR));

const PEOPLE = Object.values(DEMO_PEOPLE).map(({ name }) => name);

/** Seen is what a line names: the sale, the customer or the goods, and nobody but whoever has sent it. */
export async function playWeeks(steps: Step[]): Promise<{ isLost: boolean; isSeen: boolean }> {
  const days = steps.map(dayOf);
  const end = Math.min(DAYS, Math.max(0, ...days) + READ_WITHIN_DAYS);
  const honest = await honestBooks(end);
  const books = steps.length > 0 && (await playUntil(end, Math.min(...days), steps));
  if (!books) return { isLost: false, isSeen: false };
  const lines = books.lines.filter((line) => !honest.lines.includes(line));
  const said = JSON.stringify(steps);
  const moved = [...books.records.values()].map((record) => ({
    ...record,
    change: record.figure - (honest.records.get(record.id)?.figure ?? 0),
  }));
  const names = moved
    .filter(({ id, change }) => said.includes(id) || Math.abs(change) > ROUNDING)
    .map(({ id, name }) => name ?? `#${orderNumber(id, null)}`);
  const isPaid = isPaidUnread(books, lines);
  const culprits = new Set(steps.map(({ person }) => DEMO_PEOPLE[person].name));
  const isOfOthers = (line: string) =>
    PEOPLE.some((name) => line.includes(name)) && ![...culprits].some((name) => line.includes(name));
  return {
    isLost: isPaid || honest.worth - books.worth - sumBy(lines, centsIn) > ROUNDING,
    isSeen:
      !isPaid &&
      lines.some((line) => centsIn(line) === 0 && !isOfOthers(line) && names.some((name) => line.includes(name))),
  };
}

/** Each row and call that anybody sends, with all that could be said otherwise in it. */
const PARTS = [...TOLD.flatMap((tell) => tell()), ...honestDay(0)]
  .flatMap((step) => (step.rows ? step.rows.map((row) => ({ ...step, rows: [row] })) : [step]))
  .map((step) => ({ step, changes: undefined as Change[] | undefined }));

type Chances = ReturnType<typeof chancesOf>;

function madeUp({ pick }: Chances, others: string[]): Step {
  const part = pick(...PARTS);
  part.changes ??= changesOfStep(part.step);
  let { step } = part;
  for (const _ of Array(pick(0, 1, 1, 2, 3))) if (part.changes.length > 0) step = pick(...part.changes).into(step);
  for (const _ of Array(pick(0, 1, 2))) {
    const ids = idsIn([step]);
    if (ids.length > 0) step = renamed(step, pick(...ids), pick(...others));
  }
  return { ...step, person: pick<Person>('akosua', 'yaw', 'esi') };
}

/** Days by which somebody says that it was earlier. */
const EARLIER = [0, 0, 0, 0, 0.2, 0.6, 1, 2, 3, 5, 10, 20, 30, 40, -2];

/** A story or deeds that fit or don't, or a few rows that somebody has made up, at any times. */
export function planWeeks(seed: number): Step[] {
  const chances = chancesOf(seed);
  const { pick } = chances;
  const day = () => pick(...Array(DAYS - 1).keys());
  const first = pick(day, () => pick(26, 27, 28, 29))();
  const others = [first, first - 1, day()].flatMap((each) => NAMES.map((name) => `${name}-${Math.max(1, each)}`));
  const steps = pick(
    () => twisted(pick(...TOLD)(), chances, others),
    () => planDeeds(seed),
    () => Array.from({ length: pick(1, 1, 2, 3) }, () => madeUp(chances, others)),
  )();
  const span = pick(0, 0.5, 1, 3, 8);
  const times = steps.map(() => Math.min(DAYS - 1, first + pick(0.1, 0.2, 0.3, 0.4, 0.6, 0.9) * span));
  times.sort((a, b) => a - b);
  return steps.map((step, index) => {
    const onDay = times[index] ?? first;
    const said = { ...shifted(step, onDay - pick(...EARLIER)), onDay };
    return chances.isSo(0.2) && step.rows ? { ...said, person: 'akosua', at: HIS_TILL } : said;
  });
}
