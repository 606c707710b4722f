/*
 * Signs the user out once the time since their last meaningful activity reaches the configured
 * limit. The due check is a plain comparison; the enforcing step runs it only for somebody signed
 * in, then ends the session and announces why.
 */
import { singleFlight } from '#lib/async.ts';
import { counted } from '#lib/quantity.ts';
import { nowMs } from '#lib/time.ts';
import { getPosIdleLogoutHours, getPosIdleLogoutMs } from '#platform/session-settings.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { getLastMeaningfulActivityMs } from './activity.ts';
import { announceSignOut } from './session-expiry.ts';
import { forceLogout } from './sign-out.ts';

export const isIdleLogoutDue = (now: number, lastActivityMs: number | null): boolean =>
  lastActivityMs !== null && Number.isFinite(lastActivityMs) && now - lastActivityMs >= getPosIdleLogoutMs();

export const checkIdleLogoutDue = (now = nowMs()): boolean => isIdleLogoutDue(now, getLastMeaningfulActivityMs());

export function getIdleLogoutReason(hours = getPosIdleLogoutHours()): string {
  // Whole days read as days: 48 hours gives a count of 2 days, while 36 leaves a remainder and
  // stays 36 hours.
  const span = hours % 24 === 0 ? counted(hours / 24, 'day') : counted(hours, 'hour');
  return `You were signed out after ${span} of inactivity. Sign in again to continue.`;
}

/** True when it signed the user out. */
export const enforceIdleLogoutIfDue = singleFlight(async (now: number = nowMs()): Promise<boolean> => {
  if (!useAuthStore.getState().isAuthenticated || !checkIdleLogoutDue(now)) return false;
  console.warn('[SessionPolicy] Idle logout due — signing out', { idleHours: getPosIdleLogoutHours() });
  const text = getIdleLogoutReason();
  await forceLogout('idle', text);
  // Comes after the sign-out, so a sign-out that throws is neither announced nor reported as true.
  announceSignOut({ title: 'Signed Out', text });
  return true;
});
