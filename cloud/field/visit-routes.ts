import { clamp, firstNumber, firstText } from '#lib/values.ts';
import { described } from '../core/call.ts';
import { timeHere } from '../core/device-clock.ts';
import { pick, requireText } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { queryWire, wire } from '../core/wire.ts';
import { requireRight } from '../members/access.ts';
import { visitCalls } from './calls.ts';
import { atFieldOutlet, END_FIELDS, FORCE_END_RIGHTS, lackedBy, saveVisit } from './visits.ts';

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
    if (visit.agent_user_id !== actor.userId) requireRight(actor, ...FORCE_END_RIGHTS);
    const end = { ...pick(body, END_FIELDS), status: 'ended', ended_at: timeHere(cloud, body.ended_at) };
    const change = visit.status === 'active' ? end : lackedBy(visit, end);
    saveVisit(cloud, actor.store, visit, { ...change, id });
    return { data: wire(cloud.db, 'agent_visits', { id }) };
  }),
});
