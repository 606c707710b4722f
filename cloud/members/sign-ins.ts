// Who has signed in on which device. Only those devices get a colleague's passcode record.

import { parseTimeMs } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import type { Caller, OpenCall } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Filter } from '../core/database.ts';
import { remove, save } from '../core/rows.ts';
import { digest } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { deviceKeyOf, isSameBusiness, isSameDevice } from '../devices/admission.ts';

export type Place = Pick<Row<'sessions'>, 'user_id' | 'store_id' | 'device_id' | 'device_proof'>;

/** A till shows its id to whoever works on it. What it sends with a sign-in beside the id stays in its storage. */
export function deviceProofOf(call: OpenCall & { caller?: Caller }): string | null {
  if (call.caller) return call.cloud.db.get('sessions', call.caller.sessionId)?.device_proof ?? null;
  const secret = firstText(call.body.device_secret);
  return secret && digest(secret);
}

/** What a till of an earlier version has noted stands without a proof. */
export const isProven = (noted: { device_proof: string | null }, proof: string | null): boolean =>
  noted.device_proof === null || noted.device_proof === proof;

/** The first secret that is heard of a device is its own, until a code hands its place to another. */
export function noteProof(
  cloud: Cloud,
  { id }: Row<'store_devices'>,
  device_proof: string | null,
): Row<'device_details'> {
  const details = save(cloud, 'device_details', { id });
  return details.device_proof || !device_proof ? details : save(cloud, 'device_details', { id, device_proof });
}

export function noteSignIn(cloud: Cloud, { user_id, store_id, device_id, device_proof }: Place): void {
  if (!store_id || !device_id) return;
  const known = signInOn(cloud, deviceKeyOf(device_id), user_id, store_id);
  const since = known ? known.since : cloud.nowIso();
  // Under an earlier label.
  forgetSignIns(cloud, device_id, { user_id, store_id });
  save(cloud, 'sign_ins', { user_id, store_id, device_id, device_proof, since });
}

/** For when another device takes over its id: nobody has entered a passcode on that one yet. */
export function forgetSignIns(cloud: Cloud, deviceId: string, of: Filter<'sign_ins'> = {}): void {
  for (const place of cloud.db.where('sign_ins', of))
    if (isSameDevice(place.device_id, deviceId)) remove(cloud, 'sign_ins', place);
}

const signInOn = (cloud: Cloud, deviceKey: string | null, user_id: string, store_id: string) =>
  cloud.db.where('sign_ins', { user_id, store_id }).find(({ device_id }) => deviceKeyOf(device_id) === deviceKey);

/** At any outlet of the same business. Anybody can add somebody to one of their own, and say that they were there. */
export const signInsNear = (cloud: Cloud, user_id: string, storeId: string): Row<'sign_ins'>[] =>
  cloud.db.where('sign_ins', { user_id }).filter(({ store_id }) => isSameBusiness(cloud, store_id, storeId));

const signInsOn = (cloud: Cloud, deviceKey: string | null, user_id: string, storeId: string) =>
  signInsNear(cloud, user_id, storeId).filter(({ device_id }) => deviceKeyOf(device_id) === deviceKey);

/** Whether they have ever entered their passcode on this device. That opens all their outlets there. */
export const hasSignedInOn = (...place: Parameters<typeof signInsOn>): boolean => signInsOn(...place).length > 0;

/** For whichever outlet: what others have left there can be read all the same. */
export const hasUsed = ({ db }: Cloud, deviceKey: string | null, user_id: string): boolean =>
  db.where('sign_ins', { user_id }).some(({ device_id }) => deviceKeyOf(device_id) === deviceKey);

/**
 * Since when somebody can have worked on it: the first time takes a network. 0 where the time of that was not kept. Who goes
 * from outlet to outlet has signed in at one of them.
 */
export function signedInSinceMs(...[cloud, deviceKey, user_id, storeId]: Parameters<typeof signInsOn>): number {
  const here = signInOn(cloud, deviceKey, user_id, storeId);
  const noted = here ? [here] : signInsOn(cloud, deviceKey, user_id, storeId);
  return noted.length > 0 ? Math.min(...noted.map(({ since }) => parseTimeMs(since) ?? 0)) : cloud.now();
}

/** Whether this member has entered their passcode on the device that calls. */
export function hasSignedInHere(
  call: OpenCall & { caller: Caller },
  { user_id, store_id }: Row<'store_members'>,
): boolean {
  const proof = deviceProofOf(call);
  return call.cloud.db
    .where('sign_ins', { user_id, store_id })
    .some((place) => isSameDevice(place.device_id, call.caller.deviceId) && isProven(place, proof));
}
