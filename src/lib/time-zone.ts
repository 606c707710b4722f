import { firstText } from './values.ts';

export const DEFAULT_STORE_TIMEZONE = 'Africa/Accra';

/** The outlet's zone, or Accra's when it has none that this device knows. */
export function resolveStoreTimezone(stored: unknown): string {
  const timeZone = firstText(stored) ?? DEFAULT_STORE_TIMEZONE;
  try {
    new Intl.DateTimeFormat('en', { timeZone });
    return timeZone;
  } catch {
    return DEFAULT_STORE_TIMEZONE;
  }
}
