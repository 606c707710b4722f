import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { addCalendarDay, businessDateInTimezone } from '#lib/calendar/index.ts';
import { DAY_MS, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { isoWeekdayOf, weekdayLabel } from '#lib/trade/field/calendar.ts';

export interface DayBucket {
  key: string;
  label: string;
  inbound: number;
  transfers: number;
}

/** From six days ago to today. */
export function lastSevenDays(): DayBucket[] {
  const today = businessDateInTimezone(nowMs());
  return [6, 5, 4, 3, 2, 1, 0].map((ago) => {
    const key = addCalendarDay(today, -ago);
    return { key, label: weekdayLabel(isoWeekdayOf(key)), inbound: 0, transfers: 0 };
  });
}

export function dayKey(time: unknown): string | null {
  const ms = parseTimeMs(time);
  return ms === null ? null : businessDateInTimezone(ms);
}

export function weeklyFlow(inboundTimes: readonly unknown[], transferTimes: readonly unknown[]): DayBucket[] {
  const [inbound, transfers] = [Map.groupBy(inboundTimes, dayKey), Map.groupBy(transferTimes, dayKey)];
  return lastSevenDays().map((day) => ({
    ...day,
    inbound: inbound.get(day.key)?.length ?? 0,
    transfers: transfers.get(day.key)?.length ?? 0,
  }));
}

export interface WarehouseEvent {
  id: string;
  kind: 'consignment' | 'transfer';
  /** As it is written on its paper. */
  reference: string;
  /** The goods left. */
  isOutbound: boolean;
  products: number;
  at: string;
}

const EVENTS_SQL = `
  SELECT reference_id AS id, reference_type AS kind, min(reason) AS reason, total(quantity_change) < 0 AS isOutbound,
    count(DISTINCT product_id) AS products, min(created_at) AS at
  FROM inventory_adjustments
  WHERE location_id = ? AND created_at >= ? AND reference_type IN ('consignment', 'transfer') AND reference_id NOTNULL
  GROUP BY reference_id, reference_type ORDER BY at DESC`;

/**
 * The deliveries and transfers that moved goods at a warehouse in the last month, whichever outlet they were for: each
 * device of the business has its movements. The newest come first.
 */
export async function listWarehouseEvents(warehouseId: string, db?: LocalDb): Promise<WarehouseEvent[]> {
  const since = toIso(nowMs() - 30 * DAY_MS);
  const rows = await withLocalDb(
    (db) => db.all<Omit<WarehouseEvent, 'reference'> & { reason: string | null }>(EVENTS_SQL, [warehouseId, since]),
    db,
  );
  return rows.map(({ reason, ...row }) => ({
    ...row,
    isOutbound: Boolean(row.isOutbound),
    reference: reason?.replace(/^(Consignment|Transfer) /, '') || 'No Ref',
  }));
}
