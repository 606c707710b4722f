/*
 * Connects the API client to the session, and the session to sync. wireApiToSession can be used
 * alone; wireAuth calls it, adds the hooks whose modules are loaded on demand, and starts the
 * clock and session watchers last, when those hooks are hung.
 */
import { platformHooks } from '#platform/hooks.ts';
import { getOdStaffToken } from '#services/auth/console-session.ts';
import { authHooks } from '#services/auth/hooks.ts';
import { noticeForbidden } from '#services/auth/permissions/refusals.ts';
import { renewRejectedToken } from '#services/auth/session/server-session.ts';
import { endRefusedSession } from '#services/auth/session/session-expiry.ts';
import { watchSession } from '#services/auth/session/watch-session.ts';
import { scrubPinFromBrowserLocation } from '#services/auth/sign-in/pending-store-login.ts';
import { watchClock } from '#services/cloud/clock.ts';
import { apiHooks } from '#services/cloud/hooks.ts';

/** What the API client needs of the session. Tests of a signed-in device wire this alone. */
export function wireApiToSession(): void {
  platformHooks.hang({ getOdStaffToken });
  apiHooks.hang({
    refreshSession: renewRejectedToken,
    invalidateSessionAndPrompt: endRefusedSession,
    forbidden: noticeForbidden,
  });
}

export function wireAuth(): void {
  scrubPinFromBrowserLocation();
  wireApiToSession();
  // Adds to the registry that wireApiToSession has just filled. The name is a new one, so the
  // three session hooks stay as they are.
  apiHooks.hang({
    runLoginConnectivityProbes: async () =>
      (await import('#services/auth/sign-in/connectivity-probes.ts')).runLoginConnectivityProbes(),
  });
  authHooks.hang({
    converge: async (...args) => (await import('#services/sync/download/convergence.ts')).converge(...args),
  });
  watchClock();
  watchSession();
}
