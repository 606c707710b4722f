/*
 * Keeps passcodes as salted hashes and checks typed ones against them. Setting one replaces the
 * user's row and then ends their other sessions. Checking gives a plain yes or no, which callers
 * hand to judgeTry along with the refusal to throw. setPasscode does not look at the form of what
 * it gets, so callers run requirePasscode first.
 */
import { randomHex } from '#lib/ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Call } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { digest, sameSecret } from '../core/signing.ts';
import { endOtherSessions } from './ended-sessions.ts';
import { judgeTry } from './guesses.ts';

export function requirePasscode(body: JsonRecord, field: string): string {
  const passcode = body[field];
  // The type test keeps out numbers, which would lose leading zeros. The text "012345" passes;
  // "12345" and the number 123456 do not.
  if (typeof passcode !== 'string' || !/^\d{6}$/.test(passcode)) throw invalid(field, 'A passcode has six digits.');
  return passcode;
}

/** The hash has the form that devices check offline. Of the user's sessions only the one that sets it goes on. */
export function setPasscode(
  cloud: Cloud,
  userId: string,
  passcode: string,
  by: { userId: string; sessionId: string | null },
  mustRotate = false,
): void {
  // A new salt each time, so setting the same passcode again still gives another hash.
  const salt = randomHex(16);
  save(cloud, 'user_passcodes', {
    user_id: userId,
    passcode_hash: digest(`${salt}:${passcode}`),
    passcode_salt: salt,
    requires_rotation: mustRotate,
    last_rotated_at: cloud.nowIso(),
    updated_by: by.userId,
  });
  endOtherSessions(cloud, userId, by.sessionId);
}

export function isPasscode(cloud: Cloud, userId: string | undefined, passcode: unknown): boolean {
  const stored = cloud.db.get('user_passcodes', userId);
  // Without a stored row the answer is false. The typed value goes into the text as it came, in
  // the same salt:passcode form that setPasscode hashes; the two must change together.
  return !!stored && sameSecret(stored.passcode_hash, digest(`${stored.passcode_salt}:${passcode}`));
}

export function passcodeStatus(cloud: Cloud, userId: string) {
  const stored = cloud.db.get('user_passcodes', userId);
  // A user without a passcode gets version 0, which the reset flow compares like any other
  // version.
  return {
    requires_rotation: stored?.requires_rotation === 1,
    version: stored?.version ?? 0,
    last_rotated_at: stored?.last_rotated_at ?? null,
  };
}

export function checkCurrentPasscode(call: Call, field: string): void {
  const { userId } = call.caller;
  judgeTry(
    call,
    userId,
    isPasscode(call.cloud, userId, call.body[field]),
    invalid(field, 'That passcode is not right.'),
  );
}

/** For calls that may set one's first passcode. Replacing one takes the old one, or whoever finds a till open could take the account. */
export function settleFirstPasscode(call: Call): void {
  const { cloud, caller, body } = call;
  // The absence of a row decides the path. A first call that is sent again finds the row it made,
  // and passes because the passcode matches.
  if (!cloud.db.get('user_passcodes', caller.userId)) {
    setPasscode(cloud, caller.userId, requirePasscode(body, 'passcode'), caller);
    return;
  }
  const taken = conflict('This account has a passcode already. Enter that one to go on.');
  judgeTry(call, caller.userId, isPasscode(cloud, caller.userId, body.passcode), taken);
}
