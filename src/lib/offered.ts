// Offered to callers to come: a list under its days, counting in weekdays and stages, amounts in pasted texts, and dates
// with hyphens on the device's own clock.
import { compareDateGroupKeys, formatDateGroupLabel, localDateKey } from './calendar/date-groups.ts';
import type { StoreTimestamp } from './calendar/store-instants.ts';
import { type DateInput, MONTHS } from './dates.ts';
import { dollarsToCents } from './money.ts';
import { nowMs, parseTimeMs } from './time.ts';
import { parseStage, stageRank } from './trade/orders/fulfillment-stage.ts';
import { sumBy } from './values.ts';

export type DateGroupEntry<Item> =
  | { type: 'header'; key: string; title: string; count: number; sumCents: number }
  | { type: 'row'; key: string; item: Item };

/** One flat list, a header before each day's rows. Within a day the items keep their order. */
export function groupItemsByDate<Item>(
  items: readonly Item[],
  dateOf: (item: Item) => StoreTimestamp,
  keyOf: (item: Item) => string,
  now: Date | number = nowMs(),
  centsOf?: (item: Item) => number,
  timeZone?: string | null,
): DateGroupEntry<Item>[] {
  const days = Map.groupBy(items, (item) => localDateKey(dateOf(item), timeZone, now));
  return [...days]
    .sort(([a], [b]) => compareDateGroupKeys(a, b))
    .flatMap(([day, rows]): DateGroupEntry<Item>[] => [
      {
        type: 'header',
        key: `header:${day}`,
        title: formatDateGroupLabel(day, now, timeZone),
        count: rows.length,
        sumCents: centsOf ? sumBy(rows, centsOf) : 0,
      },
      ...rows.map((item) => ({ type: 'row' as const, key: keyOf(item), item })),
    ]);
}

export const shiftIsoWeekday = (weekday: number, days: number): number => ((((weekday - 1 + days) % 7) + 7) % 7) + 1;

export const getFulfillmentStageRank = (status: string | null | undefined): number => stageRank(parseStage(status));

/** Major units of a shown or pasted amount; 0 when there is none to read. */
export function parseMoneyToNumber(text: string): number {
  const bare = text.replace(/KSh|TSh|USh|FRw/gi, '').replace(/[₵₦$€£CFA,\s]|R(?=\s*-?\d)/gi, '');
  const major = Number.parseFloat(bare);
  return Number.isFinite(major) ? major : 0;
}

/** Cents of a shown or pasted amount. */
export const parseCurrency = (text: string): number => dollarsToCents(parseMoneyToNumber(text));

const twoDigits = (value: number): string => String(value).padStart(2, '0');

const dayText = (date: Date): string => `${twoDigits(date.getDate())}-${MONTHS[date.getMonth()]}-${date.getFullYear()}`;

const timeText = (date: Date): string =>
  [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':');

function formatOrKeep(value: DateInput, format: (date: Date) => string): string {
  const date = new Date(parseTimeMs(value) ?? value);
  return Number.isNaN(date.getTime()) ? String(value) : format(date);
}

/** 05-Mar-2024, in local time. What is no date comes back as it is. */
export const formatDateOnly = (value: DateInput): string => formatOrKeep(value, dayText);

/** 05-Mar-2024 14:07:09, in local time. What is no date comes back as it is. */
export const formatDisplayDate = (value: DateInput): string =>
  formatOrKeep(value, (date) => `${dayText(date)} ${timeText(date)}`);
