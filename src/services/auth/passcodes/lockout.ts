// Every third wrong passcode locks that person's entry on this device, for longer each time.
import { attemptSync } from '#lib/attempt.ts';
import { normalizePhoneDigits } from '#lib/phone.ts';
import { counted } from '#lib/quantity.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, nowMs } from '#lib/time.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';

export const PASSCODE_LOCK_MAX_FAILURES = 3;
/**
 * Indexed by the locks so far: the first lasts 1 minute, then 5, 15 and 60.
 */
export const PASSCODE_LOCK_SCHEDULE_MS = [MINUTE_MS, 5 * MINUTE_MS, 15 * MINUTE_MS, HOUR_MS];
/**
 * How long after the last failure the count and the level are forgotten.
 */
export const PASSCODE_LOCK_DECAY_MS = DAY_MS;

const STORAGE_FAILED = '[passcodeLockout] Storage failed';
/**
 * Also the list that `clearPasscodeLocksFor` goes through, so a new scope is cleared as soon as it
 * is added here.
 */
const SCOPES = ['sign-in', 'approval'] as const;

/** "approval" is a passcode typed to approve somebody else's action at the till. */
export type PasscodeLockScope = (typeof SCOPES)[number];

export interface PasscodeIdentity {
  memberId?: string | null;
  phone?: string | null;
  username?: string | null;
}

export interface PasscodeLockState {
  /** Since the last lock. */
  failedCount: number;
  /** Locks so far. */
  lockLevel: number;
  /**
   * May lie in the past. `lockRemainingMs` decides whether a lock still holds.
   */
  lockedUntil: number | null;
  lastFailureAt: number | null;
}

export const emptyLockState = (): PasscodeLockState => ({
  failedCount: 0,
  lockLevel: 0,
  lockedUntil: null,
  lastFailureAt: null,
});

/**
 * The order matters, as `passcodeLockKey` takes the first key: member, then phone, then username.
 * Phones are cut to their last nine digits, so 0200000001 and 233200000001 share a key. Usernames
 * ignore case.
 */
function lockKeys(scope: PasscodeLockScope, { memberId, phone, username }: PasscodeIdentity): string[] {
  const identities = {
    member: firstText(memberId),
    phone: normalizePhoneDigits(phone).slice(-9),
    username: firstText(username)?.toLowerCase(),
  };
  return Object.entries(identities)
    .filter(([, identity]) => identity)
    .map(([kind, identity]) => `passcode-lockout:v1:${scope}:${kind}:${identity}`);
}

/**
 * Null when the identity is empty. The functions below take that as nothing to lock.
 */
export const passcodeLockKey = (scope: PasscodeLockScope, identity: PasscodeIdentity): string | null =>
  lockKeys(scope, identity)[0] ?? null;

/** A till without power can wake up years back. A lock that would last longer than any was set before that, and is over. */
export function lockRemainingMs(state: PasscodeLockState | null, now = nowMs()): number {
  // Without a lock this is 0. A lock ending in 30 seconds gives 30000, and one ending two hours
  // from now gives 0, being longer than the longest of an hour.
  const remaining = (state?.lockedUntil ?? now) - now;
  return remaining > Math.max(...PASSCODE_LOCK_SCHEDULE_MS) ? 0 : Math.max(0, remaining);
}

/**
 * From an empty state, two failures just count. The third sets the count back to 0, the level to 1
 * and a lock of 1 minute; the sixth locks for 5 minutes. The level stops at 4, past the end of the
 * schedule, where the fallback keeps each lock at an hour.
 */
export function applyLockFailure(state: PasscodeLockState | null, now = nowMs()): PasscodeLockState {
  // A lock that is still running is not forgotten, however old the last failure looks.
  const forgotten = now - (state?.lastFailureAt ?? now) >= PASSCODE_LOCK_DECAY_MS && lockRemainingMs(state, now) === 0;
  const before = state && !forgotten ? state : emptyLockState();
  const failedCount = before.failedCount + 1;
  if (failedCount < PASSCODE_LOCK_MAX_FAILURES) return { ...before, failedCount, lastFailureAt: now };
  return {
    failedCount: 0,
    lockLevel: Math.min(before.lockLevel + 1, PASSCODE_LOCK_SCHEDULE_MS.length),
    lockedUntil: now + (PASSCODE_LOCK_SCHEDULE_MS[before.lockLevel] ?? HOUR_MS),
    lastFailureAt: now,
  };
}

export function formatLockWait(ms: number): string {
  // Rounded up, so nobody is told to come back too early: 61 seconds reads as 2 minutes, and less
  // than a minute as 1.
  const minutes = Math.max(1, Math.ceil(ms / MINUTE_MS));
  return counted(minutes, 'minute');
}

export const passcodeLockMessage = (ms: number): string =>
  `Too many failed attempts. Please try again in ${formatLockWait(ms)}, or use Forgot passcode.`;

/**
 * Each field is read by itself, and one without a usable number falls back to its value in an
 * empty state.
 */
function readLockState(key: string): PasscodeLockState {
  const stored = asRecord(attemptSync(STORAGE_FAILED, () => keyValueStorage.getJson(key)));
  return {
    failedCount: firstNumber(stored.failedCount) ?? 0,
    lockLevel: firstNumber(stored.lockLevel) ?? 0,
    lockedUntil: firstNumber(stored.lockedUntil),
    lastFailureAt: firstNumber(stored.lastFailureAt),
  };
}

export const getPasscodeLockRemainingMs = (key: string | null, now = nowMs()): number =>
  key ? lockRemainingMs(readLockState(key), now) : 0;

/** Returns how long the entry is locked after this failure. */
export function recordPasscodeFailure(key: string | null, now = nowMs()): number {
  if (!key) return 0;
  const state = applyLockFailure(readLockState(key), now);
  attemptSync(STORAGE_FAILED, () => keyValueStorage.setJson(key, state));
  // Worked out from the new state, not read back from storage.
  return lockRemainingMs(state, now);
}

export function clearPasscodeLock(key: string | null): void {
  if (key) attemptSync(STORAGE_FAILED, () => keyValueStorage.removeItem(key));
}

/**
 * Clears up to six keys, two scopes by three kinds of identity, because earlier failures may have
 * been counted under a phone or username before the member was known.
 */
export function clearPasscodeLocksFor(identity: PasscodeIdentity): void {
  SCOPES.flatMap((scope) => lockKeys(scope, identity)).forEach(clearPasscodeLock);
}
