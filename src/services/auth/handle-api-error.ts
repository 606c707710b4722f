/*
 * Decides what a failed call leads to: a logout after a last sync, a new sign-in prompt, or a
 * reportable error on screen. The checks run in that order and the first that fits ends the
 * handling. The caller gets nothing back and does not wait, because the reaction runs on its own
 * after `handleApiError` returns.
 */
import { attempt } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { isSalesNotFound } from '#services/cloud/api-failures.ts';
import { showReportableError } from '#state/reportable-error-store.ts';
import { drainSyncThenLogout, isMembershipLossReason, type MembershipLossReason } from './session/membership-loss.ts';
import { isSessionInUse } from './session/server-session.ts';
import { invalidateSessionAndPrompt } from './session/session-expiry.ts';

interface ApiErrorContext {
  /**
   * Replaces the explained text on screen, but has no say in the wording for a lost membership or
   * an expired session.
   */
  message?: string;
  screen?: string;
  action?: string;
  /** The outlet that was asked, when it is not the current one. */
  storeId?: string | null;
}

const REVOKED =
  'Your access to this store has been permanently revoked by the store owner. Uploading any unfinished work, then signing you out.';

/**
 * Typed by reason, so a new `MembershipLossReason` does not compile until it has a text here.
 */
const LOSS_MESSAGES: Record<MembershipLossReason, string> = {
  suspended:
    'Your access to this store has been temporarily suspended by the store owner. Uploading any unfinished work, then signing you out.',
  not_member: 'You are not a member of this store. Uploading any unfinished work if possible, then signing you out.',
  revoked: REVOKED,
  removed: REVOKED,
};

/**
 * The two special cases come before `errorMessage`, which would otherwise supply the wording for
 * them too.
 */
function explain(error: unknown): string {
  if (error instanceof ApiError && error.code === 'SALES_REPS_OUTLET_UNAVAILABLE') {
    return 'Sales Rep does not run on this shop outlet. Switch to your trade store, or ask the store admin.';
  }
  if (isSalesNotFound(error)) {
    return 'These orders are not on the server yet. Assign on this device first, or wait for sync to finish if they should already be uploaded.';
  }
  return errorMessage(error, 'An unexpected error occurred');
}

/** Handles a screen's failed call: ends a lost membership or an expired session, and shows anything else. */
export function handleApiError(error: unknown, context: string | ApiErrorContext = {}): void {
  const { message, screen, action, storeId }: ApiErrorContext =
    typeof context === 'string' ? { message: context } : context;
  // Null for anything but an `ApiError`. Both session checks below then fail, and the error is
  // simply shown.
  const refusal = error instanceof ApiError ? error : null;
  if (!refusal) console.error('Non-API error:', error);

  void attempt('[handleApiError] Failed to react', async () => {
    const reason = refusal?.reason;
    // Must stay ahead of the 401 check: a refusal that carries both a loss reason and a 401 would
    // otherwise be handled as an expired session, without the sync.
    if (isMembershipLossReason(reason)) return drainSyncThenLogout({ reason, message: LOSS_MESSAGES[reason], storeId });
    // The server's session state is asked only for a 401. If the session is in use, the 401 is
    // shown like any other error.
    if (refusal?.statusCode === 401 && !(await isSessionInUse())) {
      const reason = refusal.message || 'Your session expired. Please sign in again.';
      return invalidateSessionAndPrompt({ reason, source: 'handle-api-error' });
    }
    return showReportableError({ message: message || explain(error), error, screen, action });
  });
}
