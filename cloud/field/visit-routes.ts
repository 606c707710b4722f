import { toIso } from '#lib/time.ts';
import { clamp, firstNumber, firstText } from '#lib/values.ts';
import { described } from '../core/call.ts';
import { isOnWrongDay, timeHere } from '../core/device-clock.ts';
import { pick, requireText } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { queryWire, wire } from '../core/wire.ts';
import { requireRight } from '../members/access.ts';
import type { WorkCall } from '../members/entries.ts';
import { visitCalls } from './calls.ts';
import { atFieldOutlet, END_FIELDS, FORCE_END_RIGHTS, lackedBy, saveVisit } from './visits.ts';

/** By the clock that has dated its beginning, unless that is on a wrong day: else it would end before it began. */
function endOf({ cloud, body, actor }: WorkCall, visitId: string, isOwn: boolean): string {
  const known = cloud.db.get('clock_errors', `agent_visits:${visitId}`);
  const [clockAheadMs, putRightMs] = [known?.ahead_ms ?? 0, known?.put_right_ms ?? 0];
  const endedAt = timeHere(cloud, body.ended_at, isOwn ? clockAheadMs + putRightMs : 0);
  const there = toIso(Date.parse(endedAt) + clockAheadMs);
  return isOnWrongDay({ cloud, actor, clockAheadMs }, there) ? endedAt : there;
}

export const visitRoutes = described(visitCalls, {
  // Everybody's, whoever asks: a device ends the visits that are missing here.
  'GET /stores/:storeId/agent-visits': atFieldOutlet(['visits:read', ...FORCE_END_RIGHTS], (call) => {
    const { store } = call.actor;
    const limit = clamp(Math.trunc(firstNumber(call.query.limit) ?? 200), 1, 500);
    const listed = `store_id = ? AND deleted_at IS NULL AND status = coalesce(?, status)
      ORDER BY started_at DESC LIMIT ${limit}`;
    return { data: queryWire(call.cloud.db, 'agent_visits', listed, store.id, firstText(call.query.status)) };
  }),

  // May overtake the visit's create. It is then not found, and the outbox brings the end.
  'POST /stores/:storeId/agent-visits/:visitId/end': atFieldOutlet(['visits:create', ...FORCE_END_RIGHTS], (call) => {
    const { cloud, body, actor } = call;
    const id = requireText(call.params, 'visitId');
    const visit = found(cloud.db.find('agent_visits', { id, store_id: actor.store.id }), 'Visit');
    const isOwn = visit.agent_user_id === actor.userId;
    if (!isOwn) requireRight(actor, ...FORCE_END_RIGHTS);
    const end = { ...pick(body, END_FIELDS), status: 'ended', ended_at: endOf(call, visit.id, isOwn) };
    const change = visit.status === 'active' ? end : lackedBy(visit, end);
    saveVisit(cloud, actor.store, visit, { ...change, id });
    return { data: wire(cloud.db, 'agent_visits', { id }) };
  }),
});
