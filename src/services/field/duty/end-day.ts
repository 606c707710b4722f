// The three ends of a duty day. Each takes the rep's open visit with it, in the same transaction.
import { updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { ENDED_WITH_DAY } from '#lib/trade/field/reasons.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { readActiveVisit } from '#services/customers/active-visit.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';
import { FieldError } from '../field-error.ts';
import { chooseFix, type FixChoice } from '../location/capture.ts';
import { autoEndForgottenVisits, endVisit } from '../visits/end-visit.ts';
import { DUTY_DAY_COPY } from './duty-copy.ts';
import { type Instant, nextStoreLocalMidnightIso, shouldInferForgottenCheckout } from './duty-rules.ts';
import {
  type AgentDutySession,
  findOpenDutySession,
  getDutySession,
  queueSession,
  selectSessions,
} from './duty-sessions.ts';

export interface SessionAction {
  sessionId: string;
  storeId: string;
  /** Who acts. */
  agentUserId: string;
}

interface CheckoutInput extends SessionAction, Omit<FixChoice, 'devGpsRetryCount'> {
  /**
   * The same key picks the note that the rep's open visit gets when it ends with the day.
   */
  kind?: keyof typeof ENDED_WITH_DAY;
  checkoutAt?: string;
  allowManage?: boolean;
  timezone?: string | null;
}

/** `refusal` is what somebody else than the rep is told; without one, anybody may. */
export async function requireSession(action: SessionAction, refusal: string | null, db?: LocalDb) {
  // The lookup is bound to the store, so a deleted day or one of another outlet is reported as not
  // found, not as forbidden.
  const session = await getDutySession(action.storeId, action.sessionId, db);
  if (!session) throw new FieldError('NOT_FOUND', 'Duty session not found');
  if (refusal && session.agent_user_id !== action.agentUserId) throw new FieldError('FORBIDDEN', refusal);
  return session;
}

export async function changeSession(
  session: AgentDutySession,
  changes: Partial<Row<'agent_duty_sessions'>>,
  db: LocalDb,
) {
  // These come before `changes` in the spread, so a caller can replace them, as End day does with
  // `updated_at`. The version goes up by one per change, and `synced: 0` marks the row as not yet
  // sent.
  const stamps = { updated_at: nowIso(), version: session.version + 1, synced: 0 } as const;
  await updateRow('agent_duty_sessions', session.id, { ...stamps, ...changes }, db);
  // Read back after the update, so that the outbox gets the whole row and not just the changed
  // columns. Both steps need the caller's transaction.
  return queueSession('update', (await getDutySession(session.store_id, session.id, db)) as AgentDutySession, db);
}

/** Needs no fix: without one the day ends where it began. */
export async function checkoutDutySession(input: CheckoutInput, db?: LocalDb): Promise<AgentDutySession> {
  const { storeId, agentUserId, kind = 'self', allowManage, coords, captureGps } = input;
  await assertCanMutateOffline(db);
  const refusal = allowManage ? null : DUTY_DAY_COPY.ownEndDayOnly;
  // Asked before any visit is touched, so that a refusal leaves the visits as they were. `repId`
  // is the owner of the day, who is not `agentUserId` when a manager acts.
  const { agent_user_id: repId } = await requireSession(input, refusal, db);
  // Getting a fix may take a while, so it is done before the transaction opens.
  const fix = await chooseFix(storeId, { coords, captureGps });
  await autoEndForgottenVisits(storeId, repId, input.timezone, undefined, db);

  return withDbTransaction(
    async (db) => {
      const session = await requireSession(input, refusal, db);
      // The day may have ended since the first check. It then keeps its first end and is queued as
      // it stands.
      if (session.status !== 'open') return queueSession('update', session, db);

      const visit = await readActiveVisit(storeId, repId, db);
      if (visit) {
        // With `self` the visit's note reads "Ended because the day ended.", with `manager_force`
        // "Force-checked out by store manager."
        const why = { notes: ENDED_WITH_DAY[kind], unproductiveReason: 'other' } as const;
        await endVisit({ ...why, visitId: visit.id, storeId, agentUserId, coords: fix, allowManage }, db);
      }
      const checkoutAt = input.checkoutAt ?? nowIso();
      // `updated_at` follows the checkout, so a day that ended at a past midnight is also stamped
      // with that midnight and not with the moment it was noticed.
      const end = {
        status: 'checked_out',
        checkout_kind: kind,
        checkout_at: checkoutAt,
        checkout_latitude: fix?.latitude ?? session.checkin_latitude,
        checkout_longitude: fix?.longitude ?? session.checkin_longitude,
        updated_at: checkoutAt,
      };
      // Goes before the search for twins: this day is no longer open by then and is not found and
      // changed a second time.
      const ended = await changeSession(session, end, db);
      // A rep who started the day on two phones ends it once. A forgotten day of each date has its own midnight.
      const isOpen = `agent_user_id = ? AND status = 'open'`;
      // Twins get the same end but with their undo used up, so taking End day back reopens one day
      // and not two.
      for (const twin of kind === 'inferred' ? [] : await selectSessions(storeId, isOpen, [repId], db))
        await changeSession(twin, { ...end, undo_used: 1 }, db);
      return ended;
    },
    { db, reason: 'checkoutDutySession' },
  );
}

/** For those who pass `canForceEndVisits`; the cloud checks the same. */
export const forceCheckoutDutySession = (force: { storeId: string; sessionId: string; actorUserId: string }) =>
  checkoutDutySession({
    ...force,
    agentUserId: force.actorUserId,
    kind: 'manager_force',
    allowManage: true,
    coords: null,
  });

interface Inference {
  storeId: string;
  /** The outlet's own when left out. */
  timezone?: string | null;
  now?: Instant;
}

/** Ends a day that was left open, at the midnight that followed its start. */
export async function inferForgottenDuty(input: Inference & { agentUserId: string }, db?: LocalDb) {
  const { storeId, agentUserId, now = nowMs() } = input;
  // Looks at the newest open day and ends at most that one. The result holds the day as it now
  // stands: null if none was open, the open one if it may go on, or the ended one with `inferred`
  // true.
  const open = await findOpenDutySession(storeId, agentUserId, db);
  const timezone = input.timezone ?? (await loadStoreTimezone(storeId, db));
  if (!open || !shouldInferForgottenCheckout({ checkinAt: open.checkin_at, now, timezone })) {
    return { session: open, inferred: false };
  }
  // In a UTC+3 outlet, a check-in at 23:00 UTC on 1 March is 02:00 on 2 March there, so the day
  // ends at 21:00 UTC on 2 March. Without a computable midnight, undefined lets the checkout take
  // the current time.
  const checkoutAt = nextStoreLocalMidnightIso(open.checkin_at, timezone) ?? undefined;
  const end = { kind: 'inferred', checkoutAt, coords: null, timezone } as const;
  return {
    session: await checkoutDutySession({ ...end, sessionId: open.id, storeId, agentUserId }, db),
    inferred: true,
  };
}
