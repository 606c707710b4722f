import { deleteRow, updateRow } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import { afterCommit, withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { ENDED_WITH_DAY, STALE_VISIT_POLICY_NOTE } from '#lib/trade/field/reasons.ts';
import { isOnline } from '#platform/network.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { readActiveVisit } from '#services/customers/active-visit.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { editRow, enqueue } from '#services/outbox/enqueue.ts';
import { cancelPending } from '#services/outbox/marks.ts';
import { wasNeverSent } from '#services/outbox/queries.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { type Instant, nextStoreLocalMidnightIso, shouldInferForgottenCheckout } from '../duty/duty-rules.ts';
import { findForcedEndOfDay } from '../duty/duty-sessions.ts';
import { FieldError } from '../field-error.ts';
import { chooseFix, type FixChoice } from '../location/capture.ts';
import type { UnproductiveReason } from './productivity.ts';
import { type AgentVisit, assertCanEndVisit, FORCE_END_VISIT_NOTE, toAgentVisit, type VisitRow } from './visit.ts';
import { visitHasWork } from './visit-lists.ts';

interface VisitAction {
  visitId: string;
  storeId: string;
  /** Who acts: a manager, when it is somebody else's visit. */
  agentUserId: string;
}

export interface EndVisitInput extends VisitAction, Omit<FixChoice, 'devGpsRetryCount'> {
  notes?: string | null;
  unproductiveReason?: UnproductiveReason | null;
  allowManage?: boolean;
}

const VISIT_SQL = `
  SELECT v.*, c.name AS customer_name FROM agent_visits v LEFT JOIN customers c ON c.id = v.customer_id
  WHERE v.id = ? AND v.store_id = ? AND v.deleted_at IS NULL`;

export async function requireVisit(storeId: string, visitId: string, db: LocalDb): Promise<AgentVisit> {
  const row = await db.first<VisitRow>(VISIT_SQL, [visitId, storeId]);
  if (!row) throw new FieldError('NOT_FOUND', 'Visit not found');
  return toAgentVisit(row);
}

async function saveEnd(visit: AgentVisit, end: Partial<AgentVisit>, db: LocalDb): Promise<AgentVisit> {
  const changes = { ...end, status: 'ended', version: visit.version + 1, updated_at: nowIso() };
  await updateRow('agent_visits', visit.id, { ...changes, synced: 0 }, db);
  return { ...visit, ...changes };
}

/** The callers apply the offline policy: a leftover visit is ended on a read-only device too. */
async function queueVisitUpdate(visit: AgentVisit, db: LocalDb): Promise<void> {
  const payload = { ...visit };
  await enqueue(
    { entityType: 'agent_visits', entityId: visit.id, operation: 'update', payload, assertPolicy: false },
    db,
  );
  requestSync(db);
}

/** So that a manager sees the end at once. Nobody waits for it: the outbox carries the same end. */
async function postVisitEndToServer(visit: AgentVisit): Promise<void> {
  if (!(await isOnline())) return;
  const { store_id, id, ended_at, end_latitude, end_longitude } = visit;
  await attempt('[agent-visits] REST end failed; queue will retry', () =>
    apiClient.post(
      apiPath`/stores/${store_id}/agent-visits/${id}/end`,
      { ended_at, end_latitude, end_longitude, ...enteredRow('agent_visits', visit) },
      undefined,
      { suppressExpectedNotFoundLog: true, suppressPermissionDenied: true },
    ),
  );
}

/** The end does not wait for a position, which indoors takes long or never comes. Without one it is where the visit began. */
async function addEndPosition({ store_id, id }: AgentVisit): Promise<void> {
  const fix = await chooseFix(store_id, {});
  await withDbTransaction(
    async (db) => {
      const visit = await requireVisit(store_id, id, db);
      if (visit.end_latitude !== null) return;
      const position = {
        end_latitude: fix?.latitude ?? visit.start_latitude,
        end_longitude: fix?.longitude ?? visit.start_longitude,
      };
      await queueVisitUpdate(await saveEnd(visit, position, db), db);
    },
    { reason: 'endVisitPosition' },
  );
}

/** Inside a transaction, give `coords`. */
export async function endVisit(input: EndVisitInput, db?: LocalDb): Promise<AgentVisit> {
  const { visitId, storeId, agentUserId, allowManage, coords, captureGps } = input;
  await assertCanMutateOffline(db);
  const locates = coords === undefined && captureGps !== false;
  const fix = locates ? null : await chooseFix(storeId, { coords, captureGps });
  return withDbTransaction(
    async (db) => {
      let visit = await requireVisit(storeId, visitId, db);
      assertCanEndVisit({ visitAgentUserId: visit.agent_user_id, actorUserId: agentUserId, allowManage });
      if (visit.status === 'active') {
        const end = {
          ended_at: nowIso(),
          end_latitude: locates ? null : (fix?.latitude ?? visit.start_latitude),
          end_longitude: locates ? null : (fix?.longitude ?? visit.start_longitude),
          notes: input.notes || (visit.agent_user_id === agentUserId ? visit.notes : FORCE_END_VISIT_NOTE),
          unproductive_reason: input.unproductiveReason ?? visit.unproductive_reason,
        };
        visit = await saveEnd(visit, end, db);
      }
      await queueVisitUpdate(visit, db);
      afterCommit(db, () => void postVisitEndToServer(visit));
      if (locates) afterCommit(db, () => void attempt('[agent-visits] No end position', () => addEndPosition(visit)));
      return visit;
    },
    { db, reason: 'endVisit' },
  );
}

/** What a visit that nobody ended is given, where it has nothing of its own. */
export const leftoverEnd = (visit: AgentVisit, endedAt: string, note = STALE_VISIT_POLICY_NOTE) => ({
  ended_at: visit.ended_at ?? endedAt,
  notes: visit.notes?.trim() ? visit.notes : note,
  unproductive_reason: visit.unproductive_reason ?? 'other',
});

/**
 * Ends a visit that was left open past the outlet's midnight, at that midnight, and one that was open when a manager
 * ended the day. Returns the ids that it ended.
 */
export async function autoEndForgottenVisits(
  storeId: string,
  agentUserId: string,
  zone?: string | null,
  now: Instant = nowMs(),
  db?: LocalDb,
): Promise<string[]> {
  const open = await readActiveVisit(storeId, agentUserId, db);
  if (!open) return [];
  const timezone = zone ?? (await loadStoreTimezone(storeId, db));
  const isForgotten = shouldInferForgottenCheckout({ checkinAt: open.started_at, now, timezone });
  const forcedEnd = isForgotten ? null : await findForcedEndOfDay(storeId, agentUserId, db);
  if (!isForgotten && !forcedEnd) return [];

  return withDbTransaction(
    async (db) => {
      const row = await readActiveVisit(storeId, agentUserId, db);
      if (row?.id !== open.id) return [];
      const visit = toAgentVisit(row);
      const end = {
        // It may have begun before this device heard of the day's end.
        ...(forcedEnd
          ? leftoverEnd(visit, forcedEnd > visit.started_at ? forcedEnd : nowIso(), ENDED_WITH_DAY.manager_force)
          : leftoverEnd(visit, nextStoreLocalMidnightIso(visit.started_at, timezone) ?? nowIso())),
        end_latitude: visit.end_latitude ?? visit.start_latitude,
        end_longitude: visit.end_longitude ?? visit.start_longitude,
      };
      await queueVisitUpdate(await saveEnd(visit, end, db), db);
      return [visit.id];
    },
    { db, reason: 'endForgottenVisit' },
  );
}

/** A begin at the wrong place would otherwise mark the shop there for good. Where it was changed since, it stays. */
async function takeBackPin({ id, customer_id, start_latitude, start_longitude }: AgentVisit, db: LocalDb) {
  const customer = await getCustomerById(customer_id, db);
  if (customer?.latitude !== start_latitude || customer.longitude !== start_longitude) return;
  const setByAnother = await db.first(
    `SELECT 1 FROM agent_visits
     WHERE customer_id = ? AND id <> ? AND start_latitude = ? AND start_longitude = ? AND deleted_at IS NULL`,
    [customer_id, id, start_latitude, start_longitude],
  );
  if (setByAnother) return;
  await editRow('customers', customer, { latitude: null, longitude: null, updated_at: nowIso() }, db);
}

/** Throws a visit away for good. What the screen knew may be stale, so the visit is judged again here. */
export async function discardBlankVisit(
  { visitId, storeId, agentUserId }: VisitAction,
  db?: LocalDb,
): Promise<{ discarded: true }> {
  await assertCanMutateOffline(db);
  await withDbTransaction(
    async (db) => {
      const visit = await requireVisit(storeId, visitId, db);
      assertCanEndVisit({ visitAgentUserId: visit.agent_user_id, actorUserId: agentUserId });
      if (visit.status !== 'active') throw new FieldError('VISIT_NOT_BLANK', 'This visit has already ended.');
      if (await visitHasWork(visitId, db)) {
        throw new FieldError(
          'VISIT_NOT_BLANK',
          'This visit has work on it, so it cannot be discarded. End it instead.',
        );
      }

      await takeBackPin(visit, db);
      const isUnknownToCloud = await wasNeverSent('agent_visits', visitId, db);
      await cancelPending('agent_visits', visitId, db);
      await deleteRow('agent_visits', visitId, db);
      if (isUnknownToCloud) return;
      const payload = { id: visitId, store_id: storeId, deleted: true, customer_id: visit.customer_id };
      await enqueue({ entityType: 'agent_visits', entityId: visitId, operation: 'delete', payload }, db);
      requestSync(db);
    },
    { db, reason: 'discardBlankVisit' },
  );
  return { discarded: true };
}

export interface LeaveVisitInput extends VisitAction {
  /** Why nothing was sold there. Without one, a visit without work was begun by mistake, and is discarded. */
  reason?: UnproductiveReason | null;
}

/** On the way to the next shop. */
export async function leaveVisit({ reason, ...visit }: LeaveVisitInput, db?: LocalDb): Promise<void> {
  await withDbTransaction(
    async (db) => {
      if (!reason && !(await visitHasWork(visit.visitId, db))) {
        await discardBlankVisit(visit, db);
        return;
      }
      const why = { notes: 'Ended to start another visit.', unproductiveReason: reason ?? 'other' } as const;
      await endVisit({ ...visit, ...why, coords: null }, db);
    },
    { db, reason: 'leaveVisit' },
  );
}
