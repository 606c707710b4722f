// The day on which an order goes out: as it is proposed, as somebody chooses it, and as it is kept.
import * as v from 'valibot';
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { HOUR_MS, nowMs, parseTimeMs, toIso } from '#lib/time.ts';

interface Promised {
  expectedDeliveryAt: string | null;
}

/** The last day that was promised, but not one that is over. */
export const proposedDay = (orders: readonly Promised[], timeZone: string): string =>
  businessDateInTimezone(
    Math.max(nowMs(), ...orders.map((order) => parseTimeMs(order.expectedDeliveryAt) ?? 0)),
    timeZone,
  );

export const deliveryDaySchema = (today: string) =>
  v.pipe(
    v.string(),
    v.check((day) => day >= today, 'Choose today or a later day'),
  );

/** Noon at the outlet, so that it reads as the same day in any nearby time zone. */
export const deliveryTimeOn = (day: string, timeZone: string): string =>
  toIso(Date.parse(storeLocalDayBounds(day, timeZone).startIso) + 12 * HOUR_MS);
