// One cycle: tidy the outbox, push, pull, and the tasks that follow.
import { shouldDeferBackgroundSync } from '#db/turns.ts';
import { attempt, reportOf } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { isTerminalDeviceSyncDenial } from '#services/auth/devices/device-denial.ts';
import { isTokenRejected, noteSessionInUse } from '#services/auth/session/server-session.ts';
import { ApiError, hasApiStatus, SERVERS_UNAVAILABLE_MESSAGE } from '#services/cloud/api-error.ts';
import { compactDuplicateCustomerUpdates, compactDuplicateOrderUpdates } from '#services/outbox/compaction.ts';
import { devicePausedOutcome, type SyncCycleResult, skippedResult } from '#services/outbox/cycle-result.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { escalateExhaustedPushRows, reclaimServerFaultRows } from '#services/outbox/reclaim.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { reclaimLocalSchemaFaultRows } from '#services/outbox/schema-faults.ts';
import { sweepOrphanedLocalWrites } from '#services/sales/transactions/outbox-sweep.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { causeOf, DOES_NOT_ANSWER } from '../health/trouble.ts';
import { newerPlacesElsewhere } from '../pull/feed-marks.ts';
import { pullDuringCycle } from '../pull/pull.ts';
import { autoResolveRefusedAllocationCreates } from '../push/allocation-refusals.ts';
import { type PushOutcome, pushCycleStatus, pushOutbox } from '../push/push.ts';
import { SESSION_EXPIRED_MESSAGE } from '../push/send.ts';
import { restoreIntoNewDatabase } from '../rescue/restore.ts';
import { reconcileDefaultCustomerRemovalRows } from '../review/customer-removals.ts';
import { computeSyncCadence } from './cadence.ts';
import { runPostCycleTasks } from './post-cycle.ts';
import { checkContract, checkServerSession, noteSessionRejected } from './preflight.ts';

/**
 * The trigger is only copied into the result. userRequested gets a cycle past the deferral in
 * executeSyncCycle and is passed on to the pull and the tasks that follow. The signal goes to push
 * and pull, and is read once more between the two.
 */
export interface CycleRequest {
  trigger: string;
  userRequested: boolean;
  signal: AbortSignal;
}

/**
 * Everything but the status may be left out, because executeSyncCycle spreads an outcome over the
 * result that skippedResult builds.
 */
type Outcome = Partial<SyncCycleResult> & Pick<SyncCycleResult, 'status'>;

export const OFFLINE_MESSAGE = 'Device is offline';

/**
 * Spread last where it is used, so that its message replaces the one the push left behind.
 */
const NEEDS_PASSCODE = { errorMessage: SESSION_EXPIRED_MESSAGE, needsPasscode: true } as const;

const countOpenRows = () => countOutboxRows(SQL_OPEN);

/** Of the open outlet the cloud says so itself. */
async function hearOfOtherOutlets(): Promise<void> {
  const storeId = await secureStorage.getCurrentStoreId();
  // The recovery module is loaded only when there are newer places elsewhere, so other cycles do
  // not pay for it here.
  if (storeId && (await newerPlacesElsewhere(storeId)).length > 0)
    await (await import('../recovery/set-back.ts')).sendAgainOfOtherOutlets(storeId);
}

/**
 * These run one after another, in this order, before the push. A failure is labelled with
 * step.name, so an inline arrow function in this list would be reported without a name.
 */
const HOUSEKEEPING = [
  hearOfOtherOutlets,
  reclaimServerFaultRows,
  reclaimLocalSchemaFaultRows,
  reconcileDefaultCustomerRemovalRows,
  compactDuplicateCustomerUpdates,
  compactDuplicateOrderUpdates,
  autoResolveRefusedAllocationCreates,
];

/**
 * Carried from one cycle to the next in memory, so a restart begins with false.
 */
let moreSalesToSweep = false;

/** A failure in housekeeping must not keep a sale from being sent. */
async function tidyAndPush(signal: AbortSignal): Promise<PushOutcome> {
  const tidy = (step: () => Promise<unknown>) => attempt(`[backgroundSync] ${step.name} failed`, step);
  const { deferred, requeued } = await sweepOrphanedLocalWrites({ force: moreSalesToSweep });
  // The next sweep is forced only if this one left sales behind and also got some through. With 5
  // deferred and 2 requeued it is true; with 5 deferred and none requeued it is false, so sales
  // that cannot move do not force a sweep each time.
  moreSalesToSweep = deferred > 0 && requeued > 0;
  for (const step of HOUSEKEEPING) await tidy(step);
  const push = await pushOutbox({ signal });
  // Comes after the push, so that it judges the rows as this push left them. The outcome is
  // already in hand and survives a failure in this step.
  await tidy(escalateExhaustedPushRows);
  return push;
}

/**
 * Null means that the session gives no reason to stop.
 */
async function reasonOfSession(): Promise<Outcome | null> {
  const session = await checkServerSession();
  if (session === 'unavailable') {
    const fault = { uploads: true, downloads: true, cause: DOES_NOT_ANSWER };
    return { status: 'failed', errorMessage: SERVERS_UNAVAILABLE_MESSAGE, fault };
  }
  if (session === 'missing') {
    const { isAuthenticated, authMode } = useAuthStore.getState();
    // Someone signed in with an authMode such as 'reauth_required' has a session to renew, so the
    // cycle fails and asks for the passcode. A sign-in made offline, or none at all, had no
    // session to lose and is merely skipped.
    return isAuthenticated && authMode !== 'offline'
      ? { status: 'failed', ...NEEDS_PASSCODE }
      : { status: 'skipped', errorMessage: 'Not signed in online' };
  }
  return null;
}

/**
 * The first reason found wins, and null lets the exchange begin. Being offline is looked at first,
 * since the checks after it are about the cloud.
 */
async function reasonNotToRun(storeId: string | null): Promise<Outcome | null> {
  if (!(await isOnline())) return { status: 'skipped', errorMessage: OFFLINE_MESSAGE };
  const reason = await reasonOfSession();
  if (reason) return reason;
  const blocked = await checkContract(storeId);
  if (blocked) return { status: 'skipped', errorMessage: blocked };
  // The cloud may have just refused a session that looked good from here.
  return (await isTokenRejected()) ? reasonOfSession() : null;
}

/**
 * A request that was cut off counts as one more processed row for the status, but not for the
 * failed count. With 3 processed, 2 succeeded, 1 excused and an interruption, the status is worked
 * out from 4 processed while failed is 3 - 2 - 1 = 0.
 */
function pushedOutcome({ processed, succeeded, excused, error, interruptedBy, serverTimestamp }: PushOutcome): Outcome {
  // The skew is the store's figure with its sign turned: 5000 ms ahead gives -5000. Subtracting
  // from 0 keeps a clock that is right at 0 instead of -0.
  return {
    status: pushCycleStatus(succeeded, processed + (interruptedBy ? 1 : 0), excused),
    processed,
    succeeded,
    failed: processed - succeeded - excused,
    errorMessage: interruptedBy ? reportOf(interruptedBy) : error,
    serverTimestamp,
    clockSkewMs: serverTimestamp ? 0 - (useSyncAttentionStore.getState().clockAheadMs ?? 0) : undefined,
  };
}

/** The cloud said no and saved nothing. A 429 is left out: it asks for no further requests. */
function isDefiniteRefusal(error: unknown): boolean {
  // Anything that is no ApiError, or has no status code, becomes 0 and so is no definite refusal.
  // A 422 or a 500 is one; a 503 is not.
  const status = (error instanceof ApiError && error.statusCode) || 0;
  return status === 500 || (status >= 400 && status < 500 && status !== 429);
}

async function exchange({ userRequested, signal }: CycleRequest): Promise<Outcome> {
  // Read before anything is sent, so that a refusal is put down to the session that was in use
  // then, even if another has replaced it by the time the answer arrives.
  const sessionId = await secureStorage.getAuthSessionId();
  const push = await tidyAndPush(signal);
  const pushed = pushedOutcome(push);
  const { interruptedBy } = push;
  // Thrown, not returned, so the tasks that follow a cycle do not run and the caller has to deal
  // with it. A denial during the pull comes back as a value instead and is handled further down.
  if (isTerminalDeviceSyncDenial(interruptedBy)) throw interruptedBy;
  if (hasApiStatus(interruptedBy, 401)) {
    await noteSessionRejected(sessionId);
    return { ...pushed, ...NEEDS_PASSCODE };
  }
  // After a lost answer the cloud's figures may hold changes that still wait here; a pull would count them twice.
  if (interruptedBy && !isDefiniteRefusal(interruptedBy))
    return { ...pushed, fault: { uploads: true, downloads: true, cause: causeOf(interruptedBy) } };
  // What the push achieved is kept, but the status becomes 'partial' whatever it was, and no pull
  // is begun.
  if (signal.aborted) return { ...pushed, status: 'partial', errorMessage: 'Sync ran out of time' };

  const pull = await pullDuringCycle(userRequested, signal);
  const { pullSuccess, pullRan, pullError, pullHasMore, pullCause, terminalDeviceDenial } = pull;
  // A pull that failed because the token was rejected makes the whole cycle 'failed', even if rows
  // went up before it.
  if (!pullSuccess && (await isTokenRejected())) {
    await noteSessionRejected(sessionId);
    return { ...pushed, status: 'failed', ...NEEDS_PASSCODE };
  }
  // The cause of a broken push goes before that of the pull, but each direction is marked by
  // itself: if a 422 cut off the push and the pull then ran without trouble, uploads is true and
  // downloads is false.
  const cause = interruptedBy ? causeOf(interruptedBy) : pullCause;
  const fault = cause ? { uploads: Boolean(interruptedBy), downloads: pullCause !== null, cause } : undefined;
  const outcome = { ...pushed, pullSuccess, pullRan, pullError, pullHasMore, fault };
  if (terminalDeviceDenial) return { ...outcome, ...devicePausedOutcome(terminalDeviceDenial) };
  // A push that was not a success keeps its own status and message; the pull's error must not
  // write over them.
  if ((pullSuccess && !pullError) || pushed.status !== 'success') return outcome;
  // Reached only when the push status is 'success'. With nothing sent and a pull that never ran,
  // the cycle is 'failed'; a single row sent is enough for 'partial'.
  const status = pullRan || pullSuccess || push.succeeded > 0 ? 'partial' : 'failed';
  return { ...outcome, status, errorMessage: `Pull failed: ${pullError ?? 'no answer'}` };
}

export async function executeSyncCycle(request: CycleRequest): Promise<SyncCycleResult> {
  const { trigger, userRequested } = request;
  const cadence = computeSyncCadence();
  // Opening an outlet runs its own syncs, marked as user-requested.
  if (!userRequested && shouldDeferBackgroundSync())
    return skippedResult(trigger, 'An outlet is being opened', { cadence });

  const startedAt = nowMs();
  const storeId = await secureStorage.getCurrentStoreId();
  // Comes before the count, so that whatever it changes in the outbox is already part of
  // queueDepthBefore.
  await restoreIntoNewDatabase();
  const queueDepthBefore = await countOpenRows();
  const outcome = (await reasonNotToRun(storeId)) ?? (await exchange(request));
  // pullSuccess alone is no proof that the cloud answered, so the pull must also have run, unless
  // a row was accepted.
  if (outcome.succeeded || (outcome.pullSuccess && outcome.pullRan)) await noteSessionInUse();
  const result = skippedResult(trigger, undefined, {
    ...outcome,
    didSync: outcome.status === 'success' || outcome.status === 'partial',
    queueDepthBefore,
    queueDepthAfter: await countOpenRows(),
    durationMs: nowMs() - startedAt,
    cadence,
  });
  // Awaited, so a task that hangs holds up the whole cycle. durationMs was taken before and leaves
  // these tasks out.
  await runPostCycleTasks(result, { storeId, userRequested });
  return result;
}
