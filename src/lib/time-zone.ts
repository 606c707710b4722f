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

/** What the clocks of a zone show at an instant: YYYY-MM-DD and HH:MM:SS. Without a zone, those of the open outlet. */
export function wallClock(instant: Date | number, timeZone: string | null = openOutletTimezone) {
  const parts = formatterFor(resolveStoreTimezone(timeZone))?.formatToParts(instant) ?? [];
  const { year = '', month, day, hour, minute, second } = Object.fromEntries(parts.map((p) => [p.type, p.value]));
  return { date: `${year.padStart(4, '0')}-${month}-${day}`, time: `${hour}:${minute}:${second}` };
}
