import { withLocalDb } from '#db/connection.ts';
import { DAY_MS, toIso } from '#lib/time.ts';

/**
 * Runs `sql` once for each day between two instants, so that a sale at the till never waits behind a whole month.
 * It binds the outlet, the first time, and the time after the last. With `enough` rows it reads no older day.
 */
export function readByDay<T>(
  sql: string,
  storeId: string,
  fromMs: number,
  untilMs: number,
  enough = Number.POSITIVE_INFINITY,
): Promise<T[]> {
  return withLocalDb(async (db) => {
    let rows: T[] = [];
    for (let until = untilMs; until > fromMs && rows.length < enough; until -= DAY_MS) {
      const day = await db.all<T>(sql, [storeId, toIso(Math.max(fromMs, until - DAY_MS)), toIso(until)]);
      rows = day.concat(rows);
    }
    return rows;
  });
}
