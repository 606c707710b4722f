/*
 * Turns two build settings, given as text, into the idle time before a logout and the switch for
 * the passcode lock on reload.
 */
import { HOUR_MS } from '#lib/time.ts';
import { firstNumber } from '#lib/values.ts';
import { BUILD_SETTINGS } from './deployment.ts';

export const DEFAULT_POS_IDLE_LOGOUT_HOURS = 6;

export function parsePosIdleLogoutHours(raw?: string | null): number {
  // A missing number becomes 0 and so falls to the default of 6 hours. A setting of `0` does the
  // same; it does not turn the logout off.
  const hours = firstNumber(raw) ?? 0;
  return hours > 0 ? hours : DEFAULT_POS_IDLE_LOGOUT_HOURS;
}

/** On unless plainly turned off. */
export const parsePosPwaReloadPasscodeLock = (raw?: string | null): boolean =>
  !['0', 'false', 'no', 'off'].includes(raw?.trim().toLowerCase() ?? '');

export const getPosIdleLogoutHours = (): number => parsePosIdleLogoutHours(BUILD_SETTINGS.idleLogoutHours);

export const getPosIdleLogoutMs = (): number => getPosIdleLogoutHours() * HOUR_MS;

/**
 * Case and outer spaces do not matter: ` Off ` turns it off, while a missing or unknown word
 * leaves it on.
 */
export const isPosPwaReloadPasscodeLockEnabled = (): boolean =>
  parsePosPwaReloadPasscodeLock(BUILD_SETTINGS.reloadPasscodeLock);
