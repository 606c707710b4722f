// The plan and what was done against it, as the field home and a rep's own report both read them.
import { rowsKeptHere } from '#db/kept-here.ts';
import type { LocalDb } from '#db/types.ts';
import { localDateKeyFromIso } from '#lib/trade/field/calendar.ts';
import { WORK_UNDONE_AT, wasWorkOn } from '#lib/trade/field/dated-money-sql.ts';
import { plannedStopCounts, resolveTargetGoals, type StoredGoals } from '#lib/trade/field/goals.ts';
import { ENDED_BY_SQL, PLANNED_ROUTES_SQL, PRODUCTIVE_VISIT_PRED } from '#lib/trade/field/work-sql.ts';
import { IN_SCOPE } from '../visits/visit-lists.ts';

/**
 * Fetches the month's rows of the whole store, not just the rep's, and leaves the choice between
 * them to resolveTargetGoals. The month key '2026-03' is looked up as '2026-03-01', and substr
 * lets a month_start that also carries a time match.
 */
export async function readTargetGoals(db: LocalDb, storeId: string, repId: string, monthKey: string) {
  const rows = await rowsKeptHere(() =>
    db.all<StoredGoals & { agent_user_id: string | null }>(
      'SELECT * FROM agent_targets WHERE store_id = ? AND deleted_at IS NULL AND substr(month_start, 1, 10) = ?',
      [storeId, `${monthKey}-01`],
    ),
  );
  return resolveTargetGoals(rows, repId);
}

export const readPlannedStopCounts = async (db: LocalDb, storeId: string, repId: string) =>
  plannedStopCounts(await rowsKeptHere(() => db.all(PLANNED_ROUTES_SQL, [storeId, repId])));

/** A null rep is every rep. */
export async function readCheckIns(db: LocalDb, storeId: string, repId: string | null, sinceIso: string) {
  // The numbered parameters let ?2 be used twice: when it is null the rep condition is true for
  // every row. A check-in exactly at sinceIso is included.
  const rows = await rowsKeptHere(() =>
    db.all<{ checkin_at: string }>(
      `SELECT checkin_at FROM agent_duty_sessions
     WHERE store_id = ?1 AND deleted_at IS NULL AND (?2 IS NULL OR agent_user_id = ?2) AND checkin_at >= ?3`,
      [storeId, repId, sinceIso],
    ),
  );
  return rows.map((row) => row.checkin_at);
}

/**
 * The SQL fragments expect the visits table under the alias v, and sinceIso must stay third in the
 * list because the query names it ?3.
 */
export async function readEndedVisits(db: LocalDb, storeId: string, repId: string | null, sinceIso: string) {
  const rows = await db.all<{ endedBy: string; isWork: number; undoneAt: string | null }>(
    `SELECT ${ENDED_BY_SQL} AS endedBy, ${PRODUCTIVE_VISIT_PRED} AS isWork, ${WORK_UNDONE_AT} AS undoneAt FROM agent_visits v
     WHERE ${IN_SCOPE} AND v.status = 'ended' AND v.ended_at >= ?3`,
    [storeId, repId, sinceIso],
  );
  // Returning an empty array drops a visit whose end gives no local date. For the others that date
  // also decides, together with undoneAt, whether the visit still counts as productive.
  return rows.flatMap((row) => {
    const endedDate = localDateKeyFromIso(row.endedBy);
    return endedDate ? { endedDate, productive: wasWorkOn(endedDate, row, localDateKeyFromIso) } : [];
  });
}
