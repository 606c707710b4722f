/*
 * Brings the cloud's field work into the local tables: duty sessions, visits, routes, targets.
 * Visits and routes allow a rep one row at a time, so their writes first end or delete the local
 * row that a new one displaces, then store the batch. The other tables are mirrored without extra
 * steps.
 */
import type { JsonRecord } from '#lib/values.ts';
import { type Applier, keyFrom, mirror } from '../applier.ts';
import { applyMappedRows } from '../mapped-row.ts';
import { readStored, runForEach, textOf } from '../stored-rows.ts';

const repOf = keyFrom('store_id', 'agent_user_id');

const isActive = (visit: JsonRecord) => visit.status === 'active' && !visit.deleted_at;

// A rep is at one visit at a time. One from the cloud ends the visit that stands here, unless that one is unsent.
const visits = mirror('agent_visits', {
  async findHeld(_rows, { db, work }) {
    const unsent = work.idsOf('agent_visits');
    const stored = await readStored(
      db,
      'agent_visits',
      [...unsent],
      ['store_id', 'agent_user_id', 'status', 'deleted_at'],
    );
    const busyReps = new Set([...stored.values()].filter(isActive).map(repOf));
    // A visit that has ended does not compete for the rep, so it comes in even while an unsent one
    // is active.
    return (visit) => unsent.has(textOf(visit.id)) || (isActive(visit) && busyReps.has(repOf(visit)));
  },
  async write(rows, { db, now }) {
    // The displaced visit ends when the new one starts, unless it already has an end time. The id
    // test spares the visit itself when it comes again.
    const sql = `UPDATE agent_visits SET status = 'ended', ended_at = COALESCE(ended_at, ?)
      WHERE store_id = ? AND agent_user_id = ? AND id <> ? AND status = 'active' AND deleted_at IS NULL`;
    await runForEach(db, sql, rows.filter(isActive), ['started_at', 'store_id', 'agent_user_id', 'id']);
    await applyMappedRows(db, 'agent_visits', rows, {}, now);
  },
});

const routes = mirror('agent_routes', {
  async write(rows, { db, now }) {
    // A rep has one route for each weekday in a store, so one with a new id pushes out the old.
    const sql = 'DELETE FROM agent_routes WHERE store_id = ? AND agent_user_id = ? AND weekday = ? AND id <> ?';
    await runForEach(db, sql, rows, ['store_id', 'agent_user_id', 'weekday', 'id']);
    await applyMappedRows(db, 'agent_routes', rows, {}, now);
  },
});

export const FIELD_APPLIERS: Applier[] = [
  mirror('agent_duty_sessions'),
  visits,
  mirror('agent_visit_activities'),
  mirror('agent_targets'),
  routes,
  mirror('agent_route_stops'),
  mirror('outlet_product_sales_targets'),
];
