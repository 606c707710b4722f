// Onto the day: by starting it, or by taking End day back.
import { insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { FieldError } from '../field-error.ts';
import { chooseFix, type FixChoice, requireBeginCoords } from '../location/capture.ts';
import { DUTY_DAY_COPY } from './duty-copy.ts';
import { confirmSelfCheckout, type Instant } from './duty-rules.ts';
import { type AgentDutySession, canUndoDuty, checkoutOf, findOpenDutySession, queueSession } from './duty-sessions.ts';
import { changeSession, inferForgottenDuty, requireSession, type SessionAction } from './end-day.ts';

interface StartDayInput extends FixChoice {
  storeId: string;
  agentUserId: string;
  merchantId?: string | null;
  /** The outlet's own when left out. */
  timezone?: string | null;
  /**
   * Defaults to the current time. When given, it is also the moment by which an older open day is
   * judged forgotten.
   */
  checkinAt?: string;
}

type UndoInput = SessionAction & { now?: Instant };

/**
 * Shared by a new day and a reopened one, so that an open day has no leftovers of an end in either
 * case.
 */
const NO_CHECKOUT = { checkout_at: null, checkout_latitude: null, checkout_longitude: null, checkout_kind: null };

/**
 * Carries the open day along, so that whoever catches the error can go on with that day without
 * another query.
 */
class OpenDutyError extends FieldError {
  readonly session: AgentDutySession;

  constructor(session: AgentDutySession) {
    super('OPEN_DUTY_EXISTS', 'You already have an open duty session.');
    this.session = session;
  }
}

export const isOpenDutyConflict = (error: unknown): error is OpenDutyError => error instanceof OpenDutyError;

async function assertOffDuty(storeId: string, agentUserId: string, db?: LocalDb): Promise<void> {
  const open = await findOpenDutySession(storeId, agentUserId, db);
  if (open) throw new OpenDutyError(open);
}

/**
 * `work` has to use the `db` that it is handed; a query on another connection would not be part of
 * the transaction.
 */
const writeDay = <T>(reason: string, work: (db: LocalDb) => Promise<T>): Promise<T> =>
  withDbTransaction(work, { reason });

export async function startDutySession(input: StartDayInput): Promise<AgentDutySession> {
  const { storeId, agentUserId, timezone, checkinAt } = input;
  await assertCanMutateOffline();
  // Has to come before the check below. Otherwise a day left open since yesterday would block
  // today's start.
  await inferForgottenDuty({ storeId, agentUserId, timezone, now: checkinAt });
  await assertOffDuty(storeId, agentUserId);
  // Start day insists on a place, unlike End day. The fix is awaited outside the transaction.
  const fix = requireBeginCoords(await chooseFix(storeId, input), DUTY_DAY_COPY.gpsRequiredStartDay);

  return writeDay('startDutySession', async (db) => {
    // Asked again: a second tap may have started the day during the wait for a fix.
    await assertOffDuty(storeId, agentUserId, db);
    const day = {
      ...NO_CHECKOUT,
      id: newOutletId(storeId),
      store_id: storeId,
      merchant_id: input.merchantId || null,
      agent_user_id: agentUserId,
      status: 'open',
      checkin_at: checkinAt ?? nowIso(),
      checkin_latitude: fix.latitude,
      checkin_longitude: fix.longitude,
      version: 1,
    };
    // Both stamps equal the check-in, also when `checkinAt` was given. `undo_used` is not written
    // here; the queued session states it as false.
    await insertRow('agent_duty_sessions', { ...day, created_at: day.checkin_at, updated_at: day.checkin_at }, db);
    return queueSession('create', { ...day, undo_used: false, agent_name: null }, db);
  });
}

/** Once, within five minutes. A visit that ended with the day stays ended. */
export async function undoDutyCheckout(input: UndoInput): Promise<AgentDutySession> {
  await assertCanMutateOffline();
  return writeDay('undoDutyCheckout', async (db) => {
    const session = await requireSession(input, DUTY_DAY_COPY.ownUndoEndDayOnly, db);
    // Comes after the check on the owner and before the one on an open day. An older day whose
    // undo is still good is therefore refused with OPEN_DUTY_EXISTS when a newer day is running.
    if (!canUndoDuty(session, input.now)) throw new FieldError('UNDO_EXPIRED', DUTY_DAY_COPY.endDayUndoExpired);
    await assertOffDuty(input.storeId, input.agentUserId, db);
    // The undo counts as used from the moment the day is open again, so the next End day is final.
    // The version goes from 1 at the start to 2 at End day, 3 at the undo and 4 at the second End
    // day.
    return changeSession(session, { ...NO_CHECKOUT, status: 'open', undo_used: 1 }, db);
  });
}

/** The rep gives up the undo. */
export async function confirmDutyCheckout(input: UndoInput): Promise<AgentDutySession> {
  await assertCanMutateOffline();
  return writeDay('confirmDutyCheckout', async (db) => {
    const session = await requireSession(input, DUTY_DAY_COPY.ownEndDayNowOnly, db);
    // Its result is not used: it can stop the write only by throwing.
    confirmSelfCheckout(checkoutOf(session, input.now ?? nowMs()));
    // The day stays checked out with its times and place. With `undo_used` set, the End day can no
    // longer be taken back.
    return changeSession(session, { undo_used: 1 }, db);
  });
}
