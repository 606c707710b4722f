import { useEffect, useState } from 'react';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { isoDateOf } from '#lib/trade/field/calendar.ts';

/** Looked at often rather than timed to midnight, as a sleeping phone holds its timers. */
const LOOK_MS = 10 * SECOND_MS;

const dateAt = (ms: number, timezone?: string) =>
  timezone ? businessDateInTimezone(ms, timezone) : isoDateOf(new Date(ms));

/** The date in a zone, or on the device. Among a query's deps, it moves a screen that was left open on to the new day. */
export function useToday(timezone?: string): string {
  const [today, setToday] = useState(() => dateAt(nowMs(), timezone));
  useEffect(() => {
    const look = () => setToday(dateAt(nowMs(), timezone));
    look();
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, [timezone]);
  return today;
}
