import { withLocalDb } from '#db/connection.ts';
import { DAY_MS, toIso } from '#lib/time.ts';

/**
 * Runs `sql` once for each day between two instants, so that a sale at the till never waits behind a whole month.
 * It binds the outlet, the first time, and the time after the last.
 */
export function readByDay<T>(sql: string, storeId: string, fromMs: number, untilMs: number): Promise<T[]> {
  return withLocalDb(async (db) => {
    const days: T[][] = [];
    for (let from = fromMs; from < untilMs; from += DAY_MS) {
      days.push(await db.all<T>(sql, [storeId, toIso(from), toIso(Math.min(from + DAY_MS, untilMs))]));
    }
    return days.flat();
  });
}
