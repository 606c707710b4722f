// The duty day goes by the outlet's calendar, never by the device's.
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/business-dates.ts';
import { MINUTE_MS, parseTimeMs, toIso } from '#lib/time.ts';
import { FieldError } from '../field-error.ts';
import { DUTY_DAY_COPY } from './duty-copy.ts';

export const UNDO_WINDOW_MS = 5 * MINUTE_MS;

export type Instant = Date | number | string;

type Zone = string | null | undefined;

/**
 * Brings the three forms of an instant to milliseconds. An invalid Date and an endless number
 * become null, so that callers have one case to check.
 */
function instantMs(instant: Instant | null | undefined): number | null {
  const ms = instant instanceof Date || typeof instant === 'number' ? Number(instant) : parseTimeMs(instant);
  return Number.isFinite(ms) ? ms : null;
}

/** YYYY-MM-DD. */
export function storeLocalCalendarDate(instant: Instant | null | undefined, timezone: Zone): string | null {
  const ms = instantMs(instant);
  return ms === null ? null : businessDateInTimezone(ms, timezone);
}

export function nextStoreLocalMidnightIso(instant: Instant | null | undefined, timezone: Zone): string | null {
  const date = storeLocalCalendarDate(instant, timezone);
  // The day's exclusive end is the next midnight at the store. Taking it from the calendar, and
  // not by adding 24 hours, also suits days on which the clocks change.
  return date && storeLocalDayBounds(date, timezone).endExclusiveIso;
}

/** Whether a day or a visit has been left open past midnight. */
export function shouldInferForgottenCheckout(open: { checkinAt: Instant; now: Instant; timezone: Zone }): boolean {
  const [began, today] = [open.checkinAt, open.now].map((instant) => storeLocalCalendarDate(instant, open.timezone));
  // Dates written as YYYY-MM-DD sort as text. A start at 23:50 is already forgotten at 00:10,
  // after 20 minutes, while one at 00:10 is not at 23:50. An unreadable time gives false, so
  // nothing is closed on a guess.
  return Boolean(began && today && today > began);
}

interface Checkout {
  status: string;
  checkoutKind: string | null;
  checkoutAt: Instant | null;
  undoUsed: boolean;
  now: Instant;
  undoWindowMs?: number;
}

/**
 * Only a rep's own checkout can be undone, and only once.
 */
export function canUndoSelfCheckout({ status, checkoutKind, undoUsed, ...times }: Checkout): boolean {
  const [at, now] = [instantMs(times.checkoutAt), instantMs(times.now)];
  if (status !== 'checked_out' || checkoutKind !== 'self' || undoUsed || at === null || now === null) return false;
  // Both ends count: exactly 5 minutes after the checkout still passes. A clock that reads earlier
  // than the checkout does not.
  return now >= at && now - at <= (times.undoWindowMs ?? UNDO_WINDOW_MS);
}

/** The rep gives up their undo. */
export function confirmSelfCheckout(checkout: Checkout): { status: 'checked_out'; undoUsed: true } {
  // Confirming needs the same open window as undoing, so a day that is already final throws here.
  // The result is only returned, and storing it is left to the caller.
  if (!canUndoSelfCheckout(checkout)) throw new FieldError('UNDO_EXPIRED', DUTY_DAY_COPY.endDayUndoExpired);
  return { status: 'checked_out', undoUsed: true };
}

/**
 * A checkout at 17:00:00 gives 17:05:00, the last moment that the standard window accepts.
 */
export function undoDeadlineIso(checkoutAt: Instant | null | undefined): string | null {
  const at = instantMs(checkoutAt);
  return at === null ? null : toIso(at + UNDO_WINDOW_MS);
}
