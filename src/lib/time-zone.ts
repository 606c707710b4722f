import { DAY_MS } from './time.ts';
import { firstText } from './values.ts';

export const DEFAULT_STORE_TIMEZONE = 'Africa/Accra';

// Making a formatter costs far more than using one, and a report asks once a row.
const formatters = new Map<string, Intl.DateTimeFormat | null>();

function formatterFor(timeZone: string): Intl.DateTimeFormat | null {
  if (!formatters.has(timeZone)) {
    try {
      const [year, rest] = ['numeric', '2-digit'] as const;
      const fields = { year, month: rest, day: rest, hour: rest, minute: rest, second: rest };
      // Not `hour12: false`, which writes midnight as hour 24.
      formatters.set(timeZone, new Intl.DateTimeFormat('en-US', { ...fields, timeZone, hourCycle: 'h23' }));
    } catch {
      formatters.set(timeZone, null);
    }
  }
  return formatters.get(timeZone) ?? null;
}

/** The outlet's zone, or Accra's when it has none that this device knows. */
export function resolveStoreTimezone(stored: unknown): string {
  const timeZone = firstText(stored);
  return timeZone && formatterFor(timeZone) ? timeZone : DEFAULT_STORE_TIMEZONE;
}

/** How this device would write a date, for support. */
export const deviceDateSettings = () => new Intl.DateTimeFormat().resolvedOptions();

let openOutletTimezone = DEFAULT_STORE_TIMEZONE;

export function setOpenOutletTimezone(stored: unknown): void {
  openOutletTimezone = resolveStoreTimezone(stored);
}

function readClock(instant: Date | number, zone: string) {
  const parts = formatterFor(zone)?.formatToParts(instant) ?? [];
  const { year = '', month, day, hour, minute, second } = Object.fromEntries(parts.map((p) => [p.type, p.value]));
  return { date: `${year.padStart(4, '0')}-${month}-${day}`, time: `${hour}:${minute}:${second}` };
}

const YEAR_2200_MS = Date.UTC(2200);

/** By zone and day of UTC, how far the clocks are ahead; null for a day on which they change. */
const offsets = new Map<string, number | null>();

function offsetAt(ms: number, zone: string): number | null {
  const day = Math.floor(ms / DAY_MS);
  const key = `${zone} ${day}`;
  const known = offsets.get(key);
  if (known !== undefined) return known;
  const [atStart, atEnd] = [day * DAY_MS, (day + 1) * DAY_MS].map((edge) => {
    const { date, time } = readClock(edge, zone);
    return Date.parse(`${date}T${time}Z`) - edge;
  });
  const offset = atStart !== undefined && atStart === atEnd ? atStart : null;
  offsets.set(key, offset);
  return offset;
}

/** What the clocks of a zone show at an instant: YYYY-MM-DD and HH:MM:SS. Without a zone, those of the open outlet. */
export function wallClock(instant: Date | number, timeZone: string | null = openOutletTimezone) {
  const zone = resolveStoreTimezone(timeZone);
  const ms = Number(instant);
  // A report asks for thousands of instants, and adding is many times faster than formatting.
  const offset = ms > 0 && ms < YEAR_2200_MS ? offsetAt(ms, zone) : null;
  if (offset === null) return readClock(instant, zone);
  const shown = new Date(ms + offset).toISOString();
  return { date: shown.slice(0, 10), time: shown.slice(11, 19) };
}

/** How far the clocks of a zone are ahead of UTC at an instant. NaN where there is none. */
export function clockAheadMs(ms: number, timeZone: string): number {
  if (Number.isNaN(ms)) return ms;
  const { date, time } = wallClock(ms, timeZone);
  return Date.parse(`${date}T${time}Z`) - Math.floor(ms / 1000) * 1000;
}
