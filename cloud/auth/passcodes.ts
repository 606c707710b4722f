import { randomHex } from '#lib/ids.ts';
import { MINUTE_MS } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict, invalid, type Refusal, tooSoon } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { digest, sameSecret } from '../core/signing.ts';

const MAX_WRONG_TRIES = 10;
const TRY_WINDOW_MS = 15 * MINUTE_MS;

export function requirePasscode(body: JsonRecord, field: string): string {
  const passcode = body[field];
  if (typeof passcode !== 'string' || !/^\d{6}$/.test(passcode)) throw invalid(field, 'A passcode has six digits.');
  return passcode;
}

/** The hash has the form that devices check offline. */
export function setPasscode(
  cloud: Cloud,
  userId: string,
  passcode: string,
  byUserId: string,
  mustRotate = false,
): void {
  const salt = randomHex(16);
  save(cloud, 'user_passcodes', {
    user_id: userId,
    passcode_hash: digest(`${salt}:${passcode}`),
    passcode_salt: salt,
    requires_rotation: mustRotate,
    last_rotated_at: cloud.nowIso(),
    updated_by: byUserId,
  });
}

export function isPasscode(cloud: Cloud, userId: string | undefined, passcode: unknown): boolean {
  const stored = cloud.db.get('user_passcodes', userId);
  return !!stored && sameSecret(stored.passcode_hash, digest(`${stored.passcode_salt}:${passcode}`));
}

export function passcodeStatus(cloud: Cloud, userId: string) {
  const stored = cloud.db.get('user_passcodes', userId);
  return {
    requires_rotation: stored?.requires_rotation === 1,
    version: stored?.version ?? 0,
    last_rotated_at: stored?.last_rotated_at ?? null,
  };
}

/** Throws `wrong` for a wrong try, and after too many of them turns away the right one too. */
export function judgeTry(cloud: Cloud, who: string, isRight: boolean, wrong: Refusal): void {
  const since = cloud.now() - TRY_WINDOW_MS;
  const tries = (cloud.memory.wrongTries.get(who) ?? []).filter((at) => at > since);
  if (!isRight && tries.length < MAX_WRONG_TRIES) tries.push(cloud.now());
  cloud.memory.wrongTries.set(who, tries);
  if (tries.length >= MAX_WRONG_TRIES) {
    throw tooSoon('Too many wrong tries. Wait a few minutes and try again.', Math.min(...tries) - since);
  }
  if (!isRight) throw wrong;
  cloud.memory.wrongTries.delete(who);
}

export function checkCurrentPasscode(cloud: Cloud, userId: string, body: JsonRecord, field: string): void {
  judgeTry(cloud, userId, isPasscode(cloud, userId, body[field]), invalid(field, 'That passcode is not right.'));
}

/** For calls that may set an account's first passcode. Replacing one takes the old one, or whoever finds a till open could take the account. */
export function settleFirstPasscode(cloud: Cloud, userId: string, body: JsonRecord): void {
  if (!cloud.db.get('user_passcodes', userId)) {
    setPasscode(cloud, userId, requirePasscode(body, 'passcode'), userId);
    return;
  }
  const taken = conflict('This account has a passcode already. Enter that one to go on.');
  judgeTry(cloud, userId, isPasscode(cloud, userId, body.passcode), taken);
}
