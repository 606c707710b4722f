import { withLocalDb } from '#db/connection.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { clamp } from '#lib/values.ts';

/** So long a sale at the till may wait behind a report. */
const HOLD_MS = 40;

/**
 * Reads one part of the period between two instants after the other, the newest first, so that a sale at the till never
 * waits behind a whole month. Parts grow from a day to what this device reads quickly. With `enough` rows it reads no
 * older ones.
 */
export async function inParts<T>(
  fromMs: number,
  untilMs: number,
  read: (sinceMs: number, untilMs: number) => Promise<T[]>,
  enough = Number.POSITIVE_INFINITY,
): Promise<T[]> {
  const parts: T[][] = [];
  let count = 0;
  let span = DAY_MS;
  for (let until = untilMs; until > fromMs && count < enough; ) {
    const since = Math.max(fromMs, until - span);
    const asked = performance.now();
    const rows = await read(since, until);
    span = Math.max(DAY_MS, span * clamp(HOLD_MS / (performance.now() - asked), 0, 2));
    parts.unshift(rows);
    count += rows.length;
    until = since;
  }
  return parts.flat();
}

/** `sql` binds the outlet, the first time, the time after the last, and then `values`. */
export function readInParts<T>(
  sql: string,
  storeId: string,
  fromMs: number,
  untilMs: number,
  { enough = Number.POSITIVE_INFINITY, values = [] }: { enough?: number; values?: SqlParams } = {},
  db?: LocalDb,
): Promise<T[]> {
  return withLocalDb(
    (db) =>
      inParts(
        fromMs,
        untilMs,
        (since, until) => db.all<T>(sql, [storeId, toIso(since), toIso(until), ...values]),
        enough,
      ),
    db,
  );
}
