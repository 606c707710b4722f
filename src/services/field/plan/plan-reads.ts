// The plan and what was done against it, as the field home and a rep's own report both read them.
import type { LocalDb, SqlParams } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { PRODUCTIVE_VISIT_PRED } from '../visits/work-sql.ts';
import { localDateKeyFromIso } from './calendar.ts';
import { type PlannedStopCounts, resolveTargetGoals, type StoredGoals } from './goals.ts';

/** For what a screen can do without: a failure is logged and reads as no rows. */
export const optionalRows = async <Row>(db: LocalDb, sql: string, params: SqlParams): Promise<Row[]> =>
  (await attempt('[FieldHome] A read failed:', () => db.all<Row>(sql, params))) ?? [];

export async function readTargetGoals(db: LocalDb, storeId: string, repId: string, monthKey: string) {
  const rows = await optionalRows<StoredGoals & { agent_user_id: string | null }>(
    db,
    'SELECT * FROM agent_targets WHERE store_id = ? AND deleted_at IS NULL AND substr(month_start, 1, 10) = ?',
    [storeId, `${monthKey}-01`],
  );
  return resolveTargetGoals(rows, repId);
}

export async function readPlannedStopCounts(db: LocalDb, storeId: string, repId: string): Promise<PlannedStopCounts> {
  const routes = await optionalRows<{ route_date: string | null; weekday: number | null; stops: number }>(
    db,
    `SELECT r.route_date, r.weekday,
       (SELECT COUNT(*) FROM agent_route_stops WHERE route_id = r.id AND deleted_at IS NULL) AS stops
     FROM agent_routes r WHERE r.store_id = ? AND r.agent_user_id = ? AND r.deleted_at IS NULL
     ORDER BY r.updated_at, r.id`,
    [storeId, repId],
  );
  const counts: PlannedStopCounts = { weekdayStopCounts: {}, dateOverrideStopCounts: {} };
  for (const { route_date, weekday, stops } of routes) {
    if (route_date) counts.dateOverrideStopCounts[route_date.slice(0, 10)] = stops;
    else if (weekday) counts.weekdayStopCounts[weekday] = stops;
  }
  return counts;
}

/** A null rep is every rep. */
export async function readCheckIns(db: LocalDb, storeId: string, repId: string | null, sinceIso: string) {
  const rows = await optionalRows<{ checkin_at: string }>(
    db,
    `SELECT checkin_at FROM agent_duty_sessions
     WHERE store_id = ?1 AND deleted_at IS NULL AND (?2 IS NULL OR agent_user_id = ?2) AND checkin_at >= ?3`,
    [storeId, repId, sinceIso],
  );
  return rows.map((row) => row.checkin_at);
}

export async function readEndedVisits(db: LocalDb, storeId: string, repId: string | null, sinceIso: string) {
  const rows = await db.all<{ ended_at: string; productive: number }>(
    `SELECT v.ended_at, ${PRODUCTIVE_VISIT_PRED} AS productive FROM agent_visits v
     WHERE v.store_id = ?1 AND v.deleted_at IS NULL AND (?2 IS NULL OR v.agent_user_id = ?2)
       AND v.status = 'ended' AND v.ended_at >= ?3`,
    [storeId, repId, sinceIso],
  );
  return rows.flatMap((row) => {
    const endedDate = localDateKeyFromIso(row.ended_at);
    return endedDate ? { endedDate, productive: row.productive === 1 } : [];
  });
}
