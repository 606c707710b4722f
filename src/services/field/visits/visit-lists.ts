/*
 * Reads visits and their figures from the local database: lists, the totals of a day, and what a
 * single visit came to. Lists and totals share IN_SCOPE, where a null rep opens the outlet's
 * visits of all reps, so the viewer's right is settled before the parameters are bound. The
 * figures come from shared SQL fragments, and the rates and minutes are worked out from them
 * afterwards. Nothing is written or cached here.
 */
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { inDays, ofVisits } from '#lib/trade/field/dated-money-sql.ts';
import { takingsSql } from '#lib/trade/field/takings-sql.ts';
import { VISIT_FIGURE_SQL as FIGURE, PRODUCTIVE_VISIT_PRED, VISIT_HAS_WORK_SQL } from '#lib/trade/field/work-sql.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { clamp } from '#lib/values.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { strikeRatePercent, type VisitBreakdown } from './productivity.ts';
import { type AgentVisit, toAgentVisit, type VisitRow } from './visit.ts';

interface Viewer {
  storeId: string;
  currentUserId: string;
  /** The right to see every rep's visits. */
  readAll?: boolean;
}

export interface VisitMetrics {
  visitsToday: number;
  productiveCount: number;
  strikeRate: number;
  /** Van sales and collections, but once what pays a van sale. */
  moneyCents: number;
  bookedCents: number;
  /** Booked and delivered today, so that it is in both. */
  bookedAndDeliveredCents: number;
  /**
   * Null when none of the counted visits has ended.
   */
  avgDurationMinutes: number | null;
  /** Whatever day they began. */
  activeCount: number;
}

/** Over a visit `v`: at the outlet ?1, and of the rep ?2 unless that is null. */
export const IN_SCOPE = 'v.store_id = ?1 AND v.deleted_at IS NULL AND (?2 IS NULL OR v.agent_user_id = ?2)';

/**
 * `where` is pasted into the SQL as it is, so give it fixed text and bind values as parameters
 * from ?3 on. The id settles the order of visits that began at the same moment.
 */
const listSql = (where: string) => `
  SELECT v.*, c.name AS customer_name, ${personNameSql('u')} AS agent_name,
    ${FIGURE.liveSaleCount} AS sale_count, ${FIGURE.liveSaleCents} AS sale_total_cents
  FROM agent_visits v LEFT JOIN customers c ON c.id = v.customer_id LEFT JOIN users u ON u.id = v.agent_user_id
  WHERE ${IN_SCOPE} AND ${where} ORDER BY v.started_at DESC, v.id DESC`;

/** Newest first. */
export async function listVisits(
  filter: Viewer & { agentUserId?: string | null; since?: string | null; limit?: number },
  db?: LocalDb,
): Promise<AgentVisit[]> {
  // Without `readAll` the asked-for rep is ignored and the viewer's own id is used. A missing id
  // becomes '' and not null, because null would show the visits of every rep.
  const rep = filter.readAll ? filter.agentUserId || null : filter.currentUserId || '';
  // An empty `since` sorts before any other text, so it sets no lower bound.
  const params = [filter.storeId, rep, filter.since ?? ''];
  // A limit of 0 becomes 1, 2.7 becomes 2 and 900 becomes 500. MAP_VISIT_LIMIT equals this cap:
  // were it higher, `isCut` could never be true.
  const sql = `${listSql('v.started_at >= ?3')} LIMIT ${clamp(Math.trunc(filter.limit ?? 100), 1, 500)}`;
  const rows = await withLocalDb((db) => db.all<VisitRow>(sql, params), db);
  return rows.map(toAgentVisit);
}

/** Of every rep, with their names. */
export async function listActiveStoreVisits(storeId: string, db?: LocalDb): Promise<AgentVisit[]> {
  // The null in place of a rep is what opens the list to all of them, so the caller must have
  // checked the right to see it.
  const rows = await withLocalDb((db) => db.all<VisitRow>(listSql(`v.status = 'active'`), [storeId, null]), db);
  return rows.map(toAgentVisit);
}

const COUNTED = `${IN_SCOPE} AND v.status <> 'cancelled' AND v.started_at >= ?3`;

const ASKED = ofVisits(IN_SCOPE, inDays('?3'));

/**
 * Both halves are aggregates without grouping, so each gives exactly one row, and so does their
 * join, even on a day without visits. TOTAL then gives 0 where SUM would give null. AVG passes
 * over visits that have no end yet. `activeCount` has its own query without the day, so a visit
 * left open since yesterday is in it.
 */
const METRICS_SQL = `
  SELECT * FROM (
    SELECT COUNT(*) AS visitsToday, TOTAL(${PRODUCTIVE_VISIT_PRED}) AS productiveCount,
      AVG(unixepoch(v.ended_at) - unixepoch(v.started_at)) AS avgSeconds,
      (SELECT COUNT(*) FROM agent_visits v WHERE ${IN_SCOPE} AND v.status = 'active') AS activeCount
    FROM agent_visits v WHERE ${COUNTED}
  ), (
    SELECT TOTAL(cents) FILTER (WHERE kind <> 'booked') AS moneyCents,
      TOTAL(cents) FILTER (WHERE kind = 'booked') AS bookedCents,
      TOTAL(cents) FILTER (WHERE bookedAt >= ?3) AS bookedAndDeliveredCents
    FROM (${takingsSql(ASKED, 'booked')})
  )`;

/** Since the device's midnight. */
export async function getVisitMetrics(
  { storeId, currentUserId, readAll }: Viewer,
  db?: LocalDb,
): Promise<VisitMetrics> {
  type Sums = Omit<VisitMetrics, 'strikeRate' | 'avgDurationMinutes'> & { avgSeconds: number | null };
  // Midnight by the device's clock, not the outlet's time zone: on a device two hours ahead of UTC
  // the day starts at 22:00 UTC of the date before.
  const since = toIso(new Date(nowMs()).setHours(0, 0, 0, 0));
  const params = [storeId, readAll ? null : currentUserId || '', since];
  // The cast holds because the query returns a row in any case. Below, seconds become minutes with
  // one decimal: 754 / 6 rounds to 126, which gives 12.6.
  const { avgSeconds, ...sums } = (await withLocalDb((db) => db.first<Sums>(METRICS_SQL, params), db)) as Sums;
  return {
    ...sums,
    strikeRate: strikeRatePercent(sums.productiveCount, sums.visitsToday),
    avgDurationMinutes: avgSeconds === null ? null : Math.round(avgSeconds / 6) / 10,
  };
}

/**
 * The inner select makes a one-row `v` of just the id, so a row comes back even for a visit that
 * is not on this device. Handed-over bookings count as sales: 3 van sales and 2 handovers give a
 * `saleCount` of 5.
 */
const BREAKDOWN_SQL = `
  SELECT ${FIGURE.vanSaleCents} AS vanSaleCents, ${FIGURE.bookedCents} AS bookedCents,
    ${FIGURE.collectedCents} AS collectedCents, ${FIGURE.fulfilledCount} AS fulfilledCount,
    ${FIGURE.vanSaleCount} + ${FIGURE.fulfilledCount} AS saleCount, ${FIGURE.activityCount} AS activityCount,
    ${FIGURE.chequeCount} AS chequeCount
  FROM (SELECT ? AS id) v`;

export async function getVisitBreakdown(visitId: string, db?: LocalDb): Promise<VisitBreakdown> {
  type Sums = Omit<VisitBreakdown, 'chequeRecorded'> & { chequeCount: number };
  // The count of cheques is taken out here, so that callers get only the yes or no that
  // VisitBreakdown promises.
  const { chequeCount, ...sums } = (await withLocalDb((db) => db.first<Sums>(BREAKDOWN_SQL, [visitId]), db)) as Sums;
  return { ...sums, chequeRecorded: chequeCount > 0 };
}

/** Another phone may hold work of a visit that was begun there, and this one can't know of it. */
export const wasBegunHere = async (visitId: string, db?: LocalDb): Promise<boolean> =>
  (await countOutboxRows(`entity_type = 'agent_visits' AND operation = 'create' AND entity_id = ?`, [visitId], db)) > 0;

/** Whatever it came to: a sale that was given away is work, though the breakdown shows none. */
export const visitHasWork = async (visitId: string, db?: LocalDb): Promise<boolean> =>
  Boolean(await withLocalDb((db) => db.first(VISIT_HAS_WORK_SQL, [visitId]), db));
