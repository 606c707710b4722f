/*
 * Brings loosely typed expiry dates and kinds into one form, labels them and judges how near a
 * date is. Dates pass through normalizeExpiresOn first, so a value that does not begin with
 * YYYY-MM-DD ends as tone "none" or a dash.
 */
import { wordsOf } from '#db/schema/index.ts';
import { calendarYmd, dateFromCalendarYmd, formatBusinessDate } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';

export const EXPIRY_KINDS = wordsOf('products', 'expiry_kind');

export type ExpiryKind = (typeof EXPIRY_KINDS)[number];

export const EXPIRY_KIND_LABELS: Record<ExpiryKind, string> = {
  sell_by: 'Sell by',
  best_before: 'Best before',
  expiry: 'Expiry',
  use_by: 'Use by',
};

export type ExpiryTone = 'none' | 'expired' | 'soon' | 'ok';

export const EXPIRING_WITHIN_DAYS = 30;

const ALIASES = new Map([
  ['sellby', 'sell_by'],
  ['bestbefore', 'best_before'],
  ['expires', 'expiry'],
  ['expiration', 'expiry'],
  ['useby', 'use_by'],
]);

/** The YYYY-MM-DD that the value begins with, or null. */
export const normalizeExpiresOn = (value: unknown): string | null =>
  /^\d{4}-\d\d-\d\d/.exec(String(value ?? '').trim())?.[0] ?? null;

export function normalizeExpiryKind(value: unknown): ExpiryKind | null {
  // "Best-Before" becomes best_before directly, while "sellby" needs the alias table to become
  // sell_by.
  const word = String(value ?? '')
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_');
  return EXPIRY_KINDS.find((kind) => kind === (ALIASES.get(word) ?? word)) ?? null;
}

export function expiryTone(value: unknown, now = new Date(nowMs())): ExpiryTone {
  // The day itself still counts as good, up to its last second in the device's time zone. A null
  // date makes an invalid Date here, caught below.
  const end = new Date(`${normalizeExpiresOn(value)}T23:59:59`);
  if (Number.isNaN(end.getTime())) return 'none';
  if (end < now) return 'expired';
  const horizon = new Date(now);
  // At noon on 1 March the horizon is noon on 31 March: 30 March is "soon", but 31 March, ending
  // after noon, is still "ok".
  horizon.setDate(horizon.getDate() + EXPIRING_WITHIN_DAYS);
  return end <= horizon ? 'soon' : 'ok';
}

/** "05 Mar 2026", or a dash. */
export function formatExpiresOn(value: unknown): string {
  const day = normalizeExpiresOn(value);
  return day ? formatBusinessDate(calendarYmd(dateFromCalendarYmd(day))) : '—';
}

export const formatProductExpiry = (value: unknown, kind?: ExpiryKind | null): string =>
  normalizeExpiresOn(value) ? `${EXPIRY_KIND_LABELS[kind ?? 'expiry']} ${formatExpiresOn(value)}` : '—';
