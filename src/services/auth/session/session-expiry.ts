import { singleFlight } from '#lib/async.ts';
import { attemptSync } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { acknowledge } from '#platform/alerts.ts';
import { type Path, router } from '#platform/navigation.ts';
import { SIGN_IN_ROUTE } from '../hooks.ts';
import { ensureActiveServerSession, isServerSessionUsable, isSessionInUse } from './server-session.ts';
import { invalidateSession } from './sign-out.ts';

interface SessionExpiryOptions {
  reason?: string;
  /** For the log. */
  source?: string;
  redirectTo?: Path;
  showAlert?: boolean;
}

/** Says why the user was signed out, where somebody is looking, and then leaves for the sign-in screen. */
export function announceSignOut(notice: { title: string; text: string } | null, route: Path = SIGN_IN_ROUTE): void {
  const leave = () => attemptSync('[SessionExpiry] Failed to navigate after invalidation', () => router.replace(route));
  if (!notice || globalThis.document?.hidden) leave();
  else void acknowledge(notice.title, notice.text).then(leave);
}

/** However many requests fail together, the session ends once and the user is told once. */
export const invalidateSessionAndPrompt = singleFlight(async (options: SessionExpiryOptions = {}) => {
  const { source = 'unknown', redirectTo = SIGN_IN_ROUTE, showAlert: withAlert = true } = options;
  const reason = firstText(options.reason) ?? 'Your session expired. Please sign in again to continue.';
  console.warn('[SessionExpiry] Ending the session', { source, redirectTo, withAlert });
  await invalidateSession(reason);
  announceSignOut(withAlert ? { title: 'Session Expired', text: reason } : null, redirectTo);
});

/** For a 401 to one call. Where sync works in the same session, only a failed sync may end it. */
export async function endRefusedSession(options: SessionExpiryOptions): Promise<void> {
  if (!(await isSessionInUse())) return invalidateSessionAndPrompt(options);
  console.warn('[SessionExpiry] Refused a session that sync has just used', options.source);
}

/** False when there is no usable token. The session ends only when a refresh cannot bring one back later either. */
export async function ensureStoredSessionIsActive(options?: SessionExpiryOptions): Promise<boolean> {
  const state = await ensureActiveServerSession();
  if (state === 'missing') await invalidateSessionAndPrompt(options);
  return isServerSessionUsable(state);
}
