// Walks a rep through whatever is missing before a field action: the day, then the visit.
import { attempt } from '#lib/attempt.ts';
import { errorMessage, firstText } from '#lib/values.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { runFieldActionGate, type VisitIntent } from '#services/field/action-gate.ts';
import { type AgentVisit, beginVisit, getActiveVisit, isGpsRequired } from '#services/field/agent-visit-service.ts';
import { DUTY_DAY_COPY as DAY } from '#services/field/duty/duty-copy.ts';
import {
  findOpenDutySession,
  inferForgottenDuty,
  isOpenDutyConflict,
  startDutySession,
} from '#services/field/duty-session-service.ts';
import { type FieldHubAction, fieldActionBeginHref } from '#services/field/field-links.ts';
import { carryVisit } from '#services/field/visits/cart-visit.ts';
import { getLocalAgentBagLocationId } from '#services/inventory/van-stock.ts';
import { loadWorkspaceJobRole } from '#services/navigation/workspace-mode.ts';
import { shouldRequireNamedFieldCustomer } from '#services/till/checkout/field-sell-gate.ts';
import { isFieldWorkspace } from '#state/workspace-mode-store.ts';
import { currentFieldActor, type FieldActor } from './field-actor.ts';

/**
 * A title and a message, kept as a fixed pair so that it can be spread into both `confirm` and
 * `showInfo`.
 */
export const GPS_REQUIRED_COPY = [
  'GPS required',
  'Turn on location and try again. A GPS fix is required to begin a visit.',
] as const;

export const showBeginFailure = (error: unknown): void =>
  showInfo('Begin visit failed', errorMessage(error, 'Could not begin visit'));

interface EnsureOptions {
  action?: FieldHubAction | null;
  customerId?: string | null;
  customerName?: string | null;
  /**
   * Left out, it means that a visit must be open. The flow that begins a visit itself passes
   * 'will_begin'.
   */
  visitIntent?: VisitIntent;
}

/** Asks for a position until there is one. A day that is open already counts; any failure is thrown, once it is told. */
export async function startDayWithRetry(actor: FieldActor): Promise<void> {
  // The count goes along with each try: 0 the first time, 1 after the first Retry. The loop has no
  // limit of its own; it ends on success, on a refusal or on another error.
  for (let devGpsRetryCount = 0; ; devGpsRetryCount += 1) {
    try {
      await startDutySession({ ...actor, captureGps: true, devGpsRetryCount });
      return;
    } catch (error) {
      if (isOpenDutyConflict(error)) return;
      if (!isGpsRequired(error)) showInfo(DAY.startDayFailed, errorMessage(error, DAY.couldNotStartDay));
      else if (await confirm(DAY.startDay, DAY.gpsRequiredStartDay, { confirmText: 'Retry' })) continue;
      // Reached by a failure already shown, or by a rep who declined to retry for a position. The
      // second has had no notice here; ensureFieldActionReady gives it when it catches the error.
      throw error;
    }
  }
}

/**
 * Without a customer it opens the list to pick one and returns normally although no visit has
 * begun, so its return alone is no proof of a visit.
 */
async function beginWith(actor: FieldActor, options: EnsureOptions): Promise<void> {
  const customerId = firstText(options.customerId);
  if (!customerId) return router.push(fieldActionBeginHref({ action: options.action }));
  try {
    const visit = await beginVisit({ ...actor, customerId, captureGps: true });
    // Runs only once the visit exists, and ties it to the rep's bag on this device. If this step
    // fails, the failure is told as a failed begin though the visit is already there.
    await carryVisit(visit, await getLocalAgentBagLocationId(actor.storeId, actor.agentUserId), options.customerName);
  } catch (error) {
    // A missing position is left to ensureFieldActionReady, which tells of it; telling it here as
    // well would show two notices. Other errors are told here and only logged there.
    if (!isGpsRequired(error)) showBeginFailure(error);
    throw error;
  }
}

/** True when the action may run now. Whoever is no Sales Rep passes straight through. */
export async function ensureFieldActionReady(options: EnsureOptions = {}): Promise<boolean> {
  const actor = currentFieldActor();
  if (!actor) return false;
  const { storeId, agentUserId: userId } = actor;
  try {
    const memberRole = await loadWorkspaceJobRole({ storeId, userId });
    // The gate decides what is missing and in which order to ask; the callbacks supply the state,
    // the questions and the work. A declined question and a failed step both end as false for the
    // caller.
    const outcome = await runFieldActionGate({
      applies: shouldRequireNamedFieldCustomer({ isFieldWorkspace: isFieldWorkspace(), memberRole }),
      visitIntent: options.visitIntent ?? 'require_existing',
      async loadState() {
        // Yesterday's day, left open, is not today's. A read-only device cannot close it.
        await attempt('[FieldActionGate] forgotten day not closed', () => inferForgottenDuty(actor));
        // Read after the forgotten day has been dealt with, not alongside it; otherwise a day
        // about to be closed could still count as open.
        const [day, visit] = await Promise.all([findOpenDutySession(storeId, userId), getActiveVisit(storeId, userId)]);
        return { hasOpenDuty: day !== null, hasActiveVisit: visit !== null };
      },
      promptStartDay: () => confirm(DAY.startDayFirst, DAY.startDayFirstBody, { confirmText: DAY.startDay }),
      promptBeginVisit: () =>
        confirm('Begin visit first', 'Begin a visit before this action.', { confirmText: 'Begin visit' }),
      startDay: () => startDayWithRetry(actor),
      beginVisit: () => beginWith(actor, options),
    });
    return outcome === 'ready';
  } catch (error) {
    // Both startDay and beginVisit throw this error on without a notice of their own, so this is
    // the one place where the rep is told.
    if (isGpsRequired(error)) showInfo(...GPS_REQUIRED_COPY);
    else console.warn('[FieldActionGate] failed', error);
    return false;
  }
}

/** The visit that an action at this shop is stamped with: a new one, if `shown` has ended meanwhile. Null: do nothing. */
export async function visitForAction(shown: AgentVisit, action: FieldHubAction): Promise<AgentVisit | null> {
  const { customer_id: customerId, customer_name: customerName } = shown;
  if (!(await ensureFieldActionReady({ action, customerId, customerName }))) return null;
  // Read again because the gate may just have begun a visit, so `shown` can be out of date.
  const open = await getActiveVisit(shown.store_id, shown.agent_user_id);
  // Compares the customer, not the visit id: a new visit at the same shop will do, while an open
  // visit at another shop gives null, so the action is not stamped on the wrong customer.
  return open?.customer_id === customerId ? open : null;
}
