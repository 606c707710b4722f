/*
 * Starts a rep's visit to a customer, and on request ends the open one in the same step. Checks
 * that can refuse run first, then the wait for a location fix, and only then a transaction that
 * repeats the duty and open-visit checks before it writes. The visit row, its outbox entry, a
 * customer's first pin and the end of the former visit share that transaction, so they are kept or
 * dropped together.
 */
import { insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { readActiveVisit } from '#services/customers/active-visit.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { editRow, enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { DUTY_DAY_COPY } from '../duty/duty-copy.ts';
import { findOpenDutySession } from '../duty/duty-sessions.ts';
import { inferForgottenDuty } from '../duty/end-day.ts';
import { FieldError, hasFieldCode } from '../field-error.ts';
import { chooseFix, type Fix, type FixChoice, isRough, requireBeginCoords } from '../location/capture.ts';
import { checkinDistanceMeters, customerNeedsGpsSeed } from '../location/geofence.ts';
import { getActiveVisit } from './active-visit.ts';
import { type LeaveVisitInput, leaveVisit } from './end-visit.ts';
import { type AgentVisit, toAgentVisit } from './visit.ts';

export interface BeginVisitInput extends FixChoice {
  storeId: string;
  agentUserId: string;
  customerId: string;
  merchantId?: string | null;
  notes?: string | null;
  /** The outlet's own when left out. */
  timezone?: string | null;
}

/**
 * Carries the visit that stands in the way, so a caller can show it or offer to end it.
 */
class ActiveVisitError extends FieldError {
  readonly visit: AgentVisit;

  constructor(visit: AgentVisit) {
    super('ACTIVE_VISIT_EXISTS', 'You already have an active visit. End it before starting another.');
    this.visit = visit;
  }
}

export const isActiveVisitConflict = (error: unknown): error is ActiveVisitError => error instanceof ActiveVisitError;

export const isNoOpenDuty = (error: unknown): boolean => hasFieldCode(error, 'NO_OPEN_DUTY');

/**
 * Runs twice in a beginning: once without `db` for an early refusal, and once on the transaction's
 * connection, where the answer still holds when the visit is written.
 */
async function assertOnDuty({ storeId, agentUserId }: BeginVisitInput, db?: LocalDb): Promise<void> {
  if (await findOpenDutySession(storeId, agentUserId, db)) return;
  throw new FieldError('NO_OPEN_DUTY', DUTY_DAY_COPY.startDayFirstBody);
}

/** A customer without a pin gets the place of the first visit that knows it well. Returns the customer as they then stand. */
async function seedCustomerGpsOnFirstVisit(customerId: string, fix: Fix, db: LocalDb) {
  const customer = await getCustomerById(customerId, db);
  // The customer comes back unchanged if missing, already pinned, or if the fix is too rough to
  // become a lasting pin.
  if (!customer || !customerNeedsGpsSeed(customer.latitude, customer.longitude) || isRough(fix)) return customer;
  const pin = { latitude: fix.latitude, longitude: fix.longitude, updated_at: nowIso() };
  await editRow('customers', customer, pin, db);
  // The new pin is returned in place of the customer read above, whose coordinates are out of date
  // by now.
  return pin;
}

async function insertVisit(input: BeginVisitInput, fix: Fix, db: LocalDb): Promise<AgentVisit> {
  // Must come before the visit is built: the check-in distance is measured from the pin as it
  // stands after seeding. On a seeding visit the fix is therefore compared with itself. With no
  // pin, the distance function gets undefined coordinates.
  const pin = await seedCustomerGpsOnFirstVisit(input.customerId, fix, db);
  const now = nowIso();
  const visit = {
    id: newOutletId(input.storeId),
    store_id: input.storeId,
    merchant_id: input.merchantId || null,
    agent_user_id: input.agentUserId,
    customer_id: input.customerId,
    status: 'active',
    started_at: now,
    ended_at: null,
    start_latitude: fix.latitude,
    start_longitude: fix.longitude,
    end_latitude: null,
    end_longitude: null,
    notes: input.notes || null,
    unproductive_reason: null,
    checkin_distance_meters: checkinDistanceMeters(fix, pin?.latitude, pin?.longitude),
    version: 1,
    created_at: now,
    updated_at: now,
  };
  await insertRow('agent_visits', visit, db);
  // Queued on the same connection as the insert, so there is no visit on the device that the
  // outbox doesn't know of, nor the reverse.
  await enqueue({ entityType: 'agent_visits', entityId: visit.id, operation: 'create', payload: visit }, db);
  requestSync(db);
  return { ...visit, customer_name: null, agent_name: null };
}

interface Replacing extends BeginVisitInput {
  /** Why nothing was sold at the open visit. */
  leaveReason?: LeaveVisitInput['reason'];
}

async function begin(input: Replacing, { endOpenVisit }: { endOpenVisit: boolean }): Promise<AgentVisit> {
  const { storeId, agentUserId, timezone } = input;
  await assertCanMutateOffline();
  // Comes before the duty check, so that the check sees the day as this call leaves it.
  await inferForgottenDuty({ storeId, agentUserId, timezone });
  await assertOnDuty(input);
  const open = await getActiveVisit(storeId, agentUserId, { timezone });
  // Refused before the fix is sought, so the rep doesn't wait for a location only to be turned
  // away.
  if (open && !endOpenVisit) throw new ActiveVisitError(open);
  // Throws when there are no usable coordinates. As nothing has been written for the new visit and
  // the open one has not been left, that one stays open.
  const fix = requireBeginCoords(await chooseFix(storeId, input));

  return withDbTransaction(
    async (db) => {
      // Asked again: the wait for a fix is long enough for a second tap, or for the day to be ended.
      await assertOnDuty(input, db);
      const standing = await readActiveVisit(storeId, agentUserId, db);
      if (standing) {
        // Only the visit seen before the wait may be ended. If A was open and B stands now, or
        // none was open and B stands now, this throws with B. For `beginVisit`, `open` is null by
        // this point, so any standing visit is a conflict.
        if (standing.id !== open?.id) throw new ActiveVisitError(toAgentVisit(standing));
        // Given the transaction's `db`, so if the insert below fails, the former visit is not left
        // ended.
        await leaveVisit({ visitId: standing.id, storeId, agentUserId, reason: input.leaveReason }, db);
      }
      return insertVisit(input, fix, db);
    },
    { reason: 'beginVisit' },
  );
}

/** Needs an open duty day, no other open visit, and a fix. */
export const beginVisit = (input: BeginVisitInput): Promise<AgentVisit> => begin(input, { endOpenVisit: false });

/** Both or neither: without a fix, the open visit stays open. */
export const endThenBeginVisit = (input: Replacing): Promise<AgentVisit> => begin(input, { endOpenVisit: true });
