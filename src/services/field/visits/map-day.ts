// The outlet's visits of a period, as the map of the Sales Reps shows them.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { addCalendarDay, businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { mapPoint } from '#lib/trade/field/visit-map.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { listVisits } from './visit-lists.ts';

export const MAP_VISIT_LIMIT = 500;

/** The first and the last day, counted from today. */
const PERIODS = { today: [0, 0], yesterday: [-1, -1], week: [-6, 0] } as const;

export type MapPeriod = keyof typeof PERIODS;

/** The earliest first. `isCut` when there are earlier ones that did not fit. */
export async function loadMapVisits(storeId: string, period: MapPeriod, db?: LocalDb) {
  const [store, timezone] = await Promise.all([getRow('stores', storeId, db), loadStoreTimezone(storeId, db)]);
  const today = businessDateInTimezone(nowMs(), timezone);
  const day = (offset: number) => storeLocalDayBounds(addCalendarDay(today, offset), timezone);
  const [since, until] = [day(PERIODS[period][0]).startIso, day(PERIODS[period][1]).endExclusiveIso];
  const listed = await listVisits({ storeId, currentUserId: '', readAll: true, since, limit: MAP_VISIT_LIMIT }, db);
  const position = mapPoint(store?.latitude, store?.longitude);
  return {
    since,
    hq: store && position && { ...position, name: store.name },
    visits: listed.filter((visit) => visit.status !== 'cancelled' && visit.started_at < until).reverse(),
    isCut: listed.length === MAP_VISIT_LIMIT,
  };
}
