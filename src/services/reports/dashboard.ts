// An outlet's sales in a period, for the home and the head of the reports.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import {
  businessDaysBounds,
  formatDayOfMonth,
  storeInstantMillis,
  storeLocalDayBounds,
  type TillBusinessRange,
} from '#lib/calendar/index.ts';
import { toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { type CommercialBook, readBook } from './commercial-book.ts';
import { bucketSalesByHour } from './till/sales-breakdowns.ts';

interface Period {
  storeId: string;
  cashierId?: string | null;
  range: TillBusinessRange;
  timezone: string;
}

export function readOutletBook(
  { storeId, cashierId, range, timezone }: Period,
  options?: { totalsOnly: boolean },
  db?: LocalDb,
) {
  const { startIso, endExclusiveIso } = businessDaysBounds(range.start, range.end, timezone);
  // readBook is given the last millisecond inside the period, not the first one after it: a Lagos
  // day that closes at 23:00:00.000Z ends here at 22:59:59.999Z.
  const endIso = toIso(Date.parse(endExclusiveIso) - 1);
  return withLocalDb((db) => readBook(db, { storeId, cashierId, startIso, endIso }, options), db);
}

const [USUAL_OPENING, USUAL_LAST_HOUR] = [8, 17];

/** One day by its hours, the usual ones and any other with a sale; a longer period by its days. */
export function bucketSalesTrend(
  trend: CommercialBook['trend'],
  { range, timezone }: Pick<Period, 'range' | 'timezone'>,
) {
  if (range.dates.length === 1) {
    const hours = bucketSalesByHour(
      trend.map((sale) => ({ placedAt: sale.created_at, netCents: sale.total_cents })),
      timezone,
    );
    // The slice uses an hour as an index, so hours must run from midnight without gaps. One sale
    // at 6 makes shown [8, 17, 6] and gives the hours 6 to 17; without sales they are 8 to 17.
    const shown = [USUAL_OPENING, USUAL_LAST_HOUR, ...hours.flatMap(({ hour, tickets }) => (tickets > 0 ? hour : []))];
    return hours
      .slice(Math.min(...shown), Math.max(...shown) + 1)
      .map(({ label, netCents }) => ({ label, value: netCents }));
  }
  const closings = range.dates.map((date) => Date.parse(storeLocalDayBounds(date, timezone).endExclusiveIso));
  // A sale belongs to the first day that closes after it, so one made exactly at a closing falls
  // on the next day. This needs range.dates in ascending order and a trend already cut to the
  // period: an earlier sale would land on the first day, and a later one gets -1, which is not
  // read below.
  const byDay = Map.groupBy(trend, (sale) => {
    const at = storeInstantMillis(sale.created_at);
    return closings.findIndex((closing) => at < closing);
  });
  return range.dates.map((date, index) => ({
    label: formatDayOfMonth(date),
    value: sumBy(byDay.get(index) ?? [], (sale) => sale.total_cents),
  }));
}
