import { firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { pick } from '../../core/input.ts';
import { remove, save, survivorId } from '../../core/rows.ts';
import { type EntityHandler, isRemoval, ownRow, requireRightTo, rowIdOf, type Work } from './operation.ts';

/** Whose work it is, once it is clear that the author may write it. */
function ownerOf(work: Work, known: { agent_user_id: string } | undefined, what: string): JsonRecord {
  const { actor, payload } = work;
  const agent_user_id = known?.agent_user_id ?? firstText(payload.agent_user_id) ?? actor.userId;
  if (agent_user_id !== actor.userId) requireRightTo(work, `change other people's ${what}`, 'agents:manage');
  return { agent_user_id, store_id: actor.store.id, merchant_id: actor.store.merchant_id };
}

export const agent_visits: EntityHandler = {
  apply(work) {
    const { cloud, payload } = work;
    const id = rowIdOf(work);
    const known = ownRow(work, 'agent_visits', id);
    const owner = ownerOf(work, known, 'visits');
    if (isRemoval(work) || isFlagOn(payload.deleted)) {
      remove(cloud, 'agent_visits', { id });
      return undefined;
    }
    if (known?.deleted_at) return undefined;
    // An ended visit keeps its end. A second end may only add what the first lacked.
    const hasEnded = known && known.status !== 'active';
    const missing = Object.keys(payload).filter((field) => (known as JsonRecord | undefined)?.[field] === null);
    const customer_id = survivorId(cloud, firstText(payload.customer_id));
    const fields = hasEnded ? pick(payload, missing) : { ...payload, customer_id };
    save(cloud, 'agent_visits', { ...fields, ...owner, id }, { above: firstNumber(payload.version) });
  },
};

export const agent_duty_sessions: EntityHandler = {
  apply(work) {
    const { cloud, payload } = work;
    const id = rowIdOf(work);
    const known = ownRow(work, 'agent_duty_sessions', id);
    const owner = ownerOf(work, known, 'working days');
    // The first end of a day stays, unless the rep takes their own end back, which they may once.
    const isUndo =
      payload.status === 'open' &&
      isFlagOn(payload.undo_used) &&
      !known?.undo_used &&
      known?.checkout_kind !== 'manager_force';
    if (known?.status === 'checked_out' && !isUndo) return undefined;
    const day = { ...payload, ...owner, id, undo_used: known?.undo_used || payload.undo_used };
    save(cloud, 'agent_duty_sessions', day, { above: firstNumber(payload.version) });
  },
};

export const agent_visit_activities: EntityHandler = {
  apply(work) {
    const id = rowIdOf(work);
    const owner = ownerOf(work, ownRow(work, 'agent_visit_activities', id), 'visits');
    save(work.cloud, 'agent_visit_activities', { ...work.payload, ...owner, id });
  },
};
