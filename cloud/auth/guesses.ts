// Wrong tries are counted by who makes them, so that nobody can keep others from signing in.

import { MINUTE_MS } from '#lib/time.ts';
import type { OpenCall } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { found, type Refusal, tooSoon } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { deviceIdOf, deviceKeyOf, findDevice, isSameDevice } from '../devices/admission.ts';
import { deviceProofOf, isProven } from '../members/sign-ins.ts';

const MAX_WRONG_TRIES = 10;
const TRY_WINDOW_MS = 15 * MINUTE_MS;

function judge(cloud: Cloud, guess: string, isRight: boolean): void {
  const since = cloud.now() - TRY_WINDOW_MS;
  const tries = (cloud.memory.wrongTries.get(guess) ?? []).filter((at) => at > since);
  if (!isRight && tries.length < MAX_WRONG_TRIES) tries.push(cloud.now());
  cloud.memory.wrongTries.set(guess, tries);
  if (tries.length >= MAX_WRONG_TRIES)
    throw tooSoon('Too many wrong tries. Wait a few minutes and try again.', Math.min(...tries) - since);
}

/** Whether they have ever entered their passcode on this device, at any outlet or none. */
export function hasSignedIn(call: OpenCall, userId: string, deviceId: string): boolean {
  const proof = deviceProofOf(call);
  return call.cloud.db
    .where('sessions', { user_id: userId })
    .some((session) => isSameDevice(session.device_id, deviceId) && isProven(session, proof));
}

/**
 * Throws `wrong` for a wrong try, and after too many of them turns away the right one too. A device that `isKnown` has
 * tries of its own: strangers can't use them up, nor can whoever learns its id and uses it elsewhere.
 */
export function judgeTry(
  call: OpenCall,
  userId: string,
  isRight: boolean,
  wrong: Refusal,
  isKnown = (deviceId: string) => hasSignedIn(call, userId, deviceId),
): void {
  const deviceId = deviceIdOf(call);
  const own = deviceId && isKnown(deviceId) ? ` ${deviceKeyOf(deviceId)}` : '';
  const guess = `${userId} ${call.address}${own}`;
  judge(call.cloud, guess, isRight);
  if (!isRight) throw wrong;
  call.cloud.memory.wrongTries.delete(guess);
}

export function forgiveTries({ memory }: Cloud, userId: string): void {
  for (const guess of memory.wrongTries.keys()) if (guess.startsWith(`${userId} `)) memory.wrongTries.delete(guess);
}

/** The outlet of a typed code. A right one forgives nothing here: whoever knows one code could go on guessing others. */
export function requireGuessedStore(call: OpenCall, store: Row<'stores'> | undefined): Row<'stores'> {
  const deviceId = deviceIdOf(call);
  if (store && deviceId && findDevice(call.cloud, store.id, deviceId)) return store;
  judge(call.cloud, `outlet ${call.address}`, store !== undefined);
  return found(store, 'Store');
}
