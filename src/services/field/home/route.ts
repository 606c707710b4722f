// Today's round, and the shops that the rep might go to next.
import { addCalendarDay, businessDateInTimezone, formatDayOfMonth, formatStoreTime } from '#lib/calendar/index.ts';
import { parseTimeMs } from '#lib/time.ts';
import { weekdayName } from '#lib/trade/field/calendar.ts';
import { firstNumber, firstText } from '#lib/values.ts';

/**
 * Shapes route and customer rows for display, without reading anything itself. resolveRouteStops
 * orders the round and settles which stop is current. selectCarouselMembers chooses between the
 * round and the book, and buildCandidatePool turns the chosen rows into shops, using the route
 * entries to tell which are planned for today. The formatting helpers return null when there is
 * nothing to show.
 */
const CANDIDATE_POOL_LIMIT = 24;
const PLACE_HINT_LENGTH = 48;

export interface PlannedStop {
  id: string;
  /** Null when the customer is not on this device. */
  customerId: string | null;
  sequence: number;
  name: string;
  placeHint: string | null;
  plannedTime: string | null;
  visitedToday: boolean;
  /** Handed over or booked there today. Null without a visit. */
  soldCents: number | null;
  collectedCents: number;
}

export interface RouteStop extends Omit<PlannedStop, 'plannedTime' | 'visitedToday'> {
  timeLabel: string | null;
  status: 'done' | 'current' | 'upcoming';
}

export interface CandidateRow {
  customerId: string;
  name: string;
  address: string | null;
  latitude: number | null;
  longitude: number | null;
  avgOrderCents: number | null;
  balanceCents: number | null;
  phone: string | null;
  partyType: string | null;
  lastVisitAt: string | null;
}

/**
 * Keyed by customer id. A shop that is missing here gets a null routeSequence, which marks it as
 * not planned for today.
 */
export type RouteEntries = ReadonlyMap<string, { sequence: number; timeLabel: string | null }>;

export type ShopSource = 'today' | 'book';

/**
 * A pool shop starts with a null distance and badge; rankNextStop fills them in on copies.
 */
export interface NextStopShop extends Omit<CandidateRow, 'address' | 'balanceCents' | 'partyType' | 'lastVisitAt'> {
  placeHint: string | null;
  balanceCents: number;
  contactName: string | null;
  lastVisitLabel: string | null;
  routeSequence: number | null;
  plannedTimeLabel: string | null;
  distanceMeters: number | null;
  badge: 'nearest' | 'owing' | 'today' | null;
}

export function formatPlannedTime(planned: string | null | undefined): string | null {
  const text = planned?.trim() ?? '';
  // Matches plain clock times from the start of the text: "9:05:00" gives "9:05" and is padded to
  // "09:05". A full timestamp begins with its year, does not match, and goes to formatStoreTime.
  const clock = /^\d{1,2}:\d\d/.exec(text);
  if (clock) return clock[0].padStart(5, '0');
  return formatStoreTime(text) || null;
}

export function placeHintFromAddress(address: string | null | undefined): string | null {
  const text = firstText(address);
  // The ellipsis counts towards the 48 characters: an address of 60 keeps its first 47 and the
  // ellipsis.
  return text && text.length > PLACE_HINT_LENGTH ? `${text.slice(0, PLACE_HINT_LENGTH - 1)}…` : text;
}

export function relativeDayLabel(iso: string | null | undefined, nowMs: number): string | null {
  const ms = parseTimeMs(iso);
  if (ms === null) return null;
  // Compares business dates and not hours, so a visit late last evening is already "Yesterday" in
  // the morning.
  const [day, today] = [businessDateInTimezone(ms), businessDateInTimezone(nowMs)];
  // A later date also reads "Today", which covers a time slightly ahead of this clock.
  if (day >= today) return 'Today';
  if (day === addCalendarDay(today, -1)) return 'Yesterday';
  // The weekday name reaches back six days. Seven days ago would bear the same name as today, so
  // from there on the date is shown.
  return day > addCalendarDay(today, -7) ? weekdayName(day) : formatDayOfMonth(day);
}

/** The current stop is where the rep is, or else the first one still to do. */
export function resolveRouteStops(planned: readonly PlannedStop[], activeCustomerId: string | null): RouteStop[] {
  // Sorts a copy, as the planned list is read-only, and takes the two fields that RouteStop lacks
  // out of each stop.
  const stops = planned
    .toSorted((a, b) => a.sequence - b.sequence)
    .map(({ plannedTime, visitedToday, ...stop }): RouteStop => {
      // The null test matters: without it every stop lacking a customer would match when no visit
      // is active.
      const isHere = activeCustomerId !== null && stop.customerId === activeCustomerId;
      // Being there goes before done, so a second visit to a shop already finished today shows as
      // current.
      const status = isHere ? 'current' : visitedToday ? 'done' : 'upcoming';
      return { ...stop, timeLabel: formatPlannedTime(plannedTime), status };
    });
  // The first upcoming stop moves up only if none is current: done, upcoming, upcoming becomes
  // done, current, upcoming. The change is made on an object built just above, not on the
  // caller's. When the rep is at a shop outside the round, the next planned stop still becomes
  // current.
  const next = stops.find(({ status }) => status === 'upcoming');
  if (next && !stops.some(({ status }) => status === 'current')) next.status = 'current';
  return stops;
}

/**
 * The two lists are not mixed: a single member for today keeps the whole book out.
 */
export const selectCarouselMembers = <Shop>(today: Shop[], book: Shop[]): { source: ShopSource; members: Shop[] } =>
  today.length > 0 ? { source: 'today', members: today } : { source: 'book', members: book };

export function buildCandidatePool(
  rows: readonly CandidateRow[],
  entries: RouteEntries,
  nowMs: number,
  limit = CANDIDATE_POOL_LIMIT,
): NextStopShop[] {
  // Drops blank ids and keeps the first row of each customer, which readRound relies on to hold
  // the visited shop in front. This comes before the limit, so repeats take up no places.
  return rows
    .filter(({ customerId }, index) => customerId && rows.findIndex((row) => row.customerId === customerId) === index)
    .slice(0, Math.max(0, limit))
    .map((row) => {
      // An average of null stays null and 0 stays 0; 1249.6 is rounded to 1250.
      const [entry, average] = [entries.get(row.customerId), firstNumber(row.avgOrderCents)];
      return {
        customerId: row.customerId,
        name: row.name,
        placeHint: placeHintFromAddress(row.address),
        latitude: firstNumber(row.latitude),
        longitude: firstNumber(row.longitude),
        avgOrderCents: average && Math.round(average),
        balanceCents: firstNumber(row.balanceCents) ?? 0,
        contactName: row.partyType === 'person' ? row.name : null,
        phone: firstText(row.phone),
        lastVisitLabel: relativeDayLabel(row.lastVisitAt, nowMs),
        routeSequence: entry?.sequence ?? null,
        plannedTimeLabel: entry?.timeLabel ?? null,
        distanceMeters: null,
        badge: null,
      };
    });
}
