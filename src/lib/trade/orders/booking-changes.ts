// A booking may be changed until somebody starts on it. Its rep's figures of the day on which it was booked stay, so the
// sale keeps by how much its total has changed since, and when.
import { asRecord, asRecords, sumBy } from '../../values.ts';
import { couponByLine, type SoldLine } from '../money/product-prices.ts';
import { knownStage } from './fulfillment-stage.ts';

interface Booking {
  stage: string | null | undefined;
  isCalledOff: boolean;
  /** Somebody has looked for its goods. */
  isPicked: boolean;
  isPaidBack: boolean;
  /** What a change moves goes to the account of its customer. */
  hasAccount: boolean;
}

/** Why a booking is no longer changed, or null. The cloud refuses then, and the till offers no change. */
export function whyNotChanged({ stage, isCalledOff, isPicked, isPaidBack, hasAccount }: Booking) {
  if (isCalledOff || isPicked || knownStage(stage) !== 'placed') return 'started';
  if (isPaidBack) return 'paid_back';
  return hasAccount ? null : 'no_account';
}

/** 7.5 % off 10.50 came to 0.79. Taken for the share, that would take another one off whatever is ordered besides. */
function beforeRounding(offCents: number, listCents: number): number {
  const sums = [100, 1000, 10_000].map((parts) => (Math.round((offCents / listCents) * parts) / parts) * listCents);
  return sums.find((cents) => Math.abs(cents - offCents) < 0.501) ?? offCents;
}

/**
 * What the total has besides its lines, once these are `next`. A coupon takes its share of what is ordered in the end: of an
 * order that is cut from 100 bags to 10, the discount for 100 would leave nothing to pay.
 */
export function besidesLinesCents(totalCents: number, booked: readonly SoldLine[], next: readonly SoldLine[]): number {
  const listCents = sumBy(booked, (line) => line.subtotal_cents);
  const besides = totalCents - listCents;
  if (besides >= 0) return besides;
  return 0 - Math.round(sumBy(next, couponByLine(booked, beforeRounding(0 - besides, listCents))));
}

interface BookingChange {
  at: string;
  /** By so much its total has grown, and of that its discount. */
  cents: number;
  discount_cents: number;
  /** Who has changed it. */
  by: string;
}

/** The sale's `source` after it. */
export const withBookingChange = (source: unknown, change: BookingChange) => ({
  ...asRecord(source),
  bookingChanges: [...asRecords(asRecord(source).bookingChanges), change],
});

/** By how much these changes have cut it, from the sale's `source`. Whoever was paid for it may not have heard of that. */
export const cutSinceCents = (source: unknown): number =>
  sumBy(asRecords(asRecord(source).bookingChanges), ({ cents }) => Math.max(0, 0 - Number(cents)));

/** By how much others than `by` have added to it after this time. */
export function grownSinceCents(source: unknown, since: string, by: string | null): number {
  const unheard = asRecords(asRecord(source).bookingChanges).filter(
    (each) => String(each.at) > since && each.by !== by,
  );
  return Math.max(
    0,
    sumBy(unheard, ({ cents }) => Number(cents)),
  );
}

/** SQL over a row of `sales`. */
export const bookingWasChangedSql = (sale = ''): string => `instr(${sale}source, '"bookingChanges"') > 0`;

/** SQL: a row for each of these changes, as JSON in `value`. */
export const bookingChangesSql = (sale: string): string =>
  `json_each(iif(json_valid(${sale}source), ${sale}source, '{}'), '$.bookingChanges')`;

/** SQL over a row of `sales`: whose change has brought most of its discount, if anybody's. */
export const mostDiscountedBySql = (sale: string): string => `(SELECT value ->> '$.by' FROM ${bookingChangesSql(sale)}
  GROUP BY 1 HAVING total(value ->> '$.discount_cents') > ${sale}discount_cents / 2 LIMIT 1)`;
