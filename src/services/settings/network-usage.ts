// What this device has exchanged with the cloud API, by day and by kind of call.
import { attemptSync } from '#lib/attempt.ts';
import { localDateString } from '#lib/dates.ts';
import { nowMs } from '#lib/time.ts';
import { asRecord, firstNumber } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';

/**
 * Today is one of the 90, so the oldest day kept is 89 days ago.
 */
export const NETWORK_USAGE_RETENTION_DAYS = 90;

const PREFIX = 'network-usage:';

export interface Usage {
  requests: number;
  sent: number;
  received: number;
}

export function dayKeyDaysAgo(days: number): string {
  const date = new Date(nowMs());
  // This steps by calendar days, not by 24 hours, and rolls over months: 15 June less 29 days
  // gives day -14, which is 17 May.
  date.setDate(date.getDate() - days);
  return localDateString(date);
}

export const todayDayKey = (): string => dayKeyDaysAgo(0);

/** A handful of fixed names, so that no id or search text is kept and a day stays small. */
const KINDS: [name: string, paths: RegExp][] = [
  ['Uploading changes', /^\/sync\/push/],
  ['Fetching changes', /^\/sync\/pull/],
  ['Outlet downloads', /\/bootstrap/],
  ['Reports', /\/reports/],
  ['Messages', /^\/messages/],
  ['Sign-in and staff', /^\/auth|\/staff/],
];

/**
 * The first argument may come from storage in any shape, and a figure missing there counts as 0. A
 * new object is returned, so NOTHING can be shared as a starting value.
 */
function add(total: unknown, more: Usage): Usage {
  const sum = (figure: keyof Usage) => (firstNumber(asRecord(total)[figure]) ?? 0) + more[figure];
  return { requests: sum('requests'), sent: sum('sent'), received: sum('received') };
}

const NOTHING: Usage = { requests: 0, sent: 0, received: 0 };

const storedDays = (): string[] =>
  keyValueStorage.keys().flatMap((key) => (key.startsWith(PREFIX) ? key.slice(PREFIX.length) : []));

function dropOldDays(): void {
  const oldest = dayKeyDaysAgo(NETWORK_USAGE_RETENTION_DAYS - 1);
  // Days are compared as text, which relies on localDateString giving keys that sort by date.
  for (const day of storedDays()) if (day < oldest) keyValueStorage.removeItem(PREFIX + day);
}

export function recordHttpExchange({ path, sent, received }: { path: string; sent: number; received: number }): void {
  attemptSync('[NetworkUsage] Could not record', () => {
    const key = PREFIX + todayDayKey();
    const stored = keyValueStorage.getJson(key);
    // Old days are dropped only at the first exchange of a new day, not at every request.
    if (!stored) dropOldDays();
    const day = asRecord(stored);
    // The query is cut off before matching and the first matching kind wins, so the order of KINDS
    // matters. '/customers?q=Adwoa' is tested as '/customers' and lands in Other.
    const kind = KINDS.find(([, paths]) => paths.test(path.split('?')[0] ?? ''))?.[0] ?? 'Other';
    keyValueStorage.setJson(key, { ...day, [kind]: add(day[kind], { requests: 1, sent, received }) });
  });
}

function summarize(entries: [kind: string, usage: unknown][]) {
  const byKind = new Map<string, Usage>();
  // The stored figures go first because only that argument of add accepts unknown data; the second
  // is the running total.
  for (const [kind, usage] of entries) byKind.set(kind, add(usage, byKind.get(kind) ?? NOTHING));
  const kinds = [...byKind]
    .map(([kind, usage]) => ({ kind, ...usage }))
    .sort((a, b) => b.sent + b.received - a.sent - a.received);
  // Since add returns just the three figures, the kind names do not leak into the total.
  return { ...kinds.reduce<Usage>(add, NOTHING), kinds };
}

const DAYS_IN_RANGE: Record<string, number> = { today: 1, '7d': 7, '30d': 30 };

/** The newest day and the largest kind first. Any other range is all that is kept. */
export function readNetworkUsage(range: string) {
  // Both ends are included, so 7d starts 6 days ago. An unlisted range such as 'all' falls back to
  // the full 90 days.
  const [from, to] = [dayKeyDaysAgo((DAYS_IN_RANGE[range] ?? NETWORK_USAGE_RETENTION_DAYS) - 1), todayDayKey()];
  // The upper limit leaves out days stored while the device's clock was ahead.
  const days = storedDays()
    .filter((day) => day >= from && day <= to)
    .sort()
    .reverse()
    .map((day) => ({ day, entries: Object.entries(asRecord(keyValueStorage.getJson(PREFIX + day))) }));
  return {
    from,
    to,
    ...summarize(days.flatMap(({ entries }) => entries)),
    days: days.map(({ day, entries }) => ({ day, ...summarize(entries) })),
  };
}
