// Who has signed in on which device. Only those devices get a colleague's passcode record.

import type { Cloud } from '../core/cloud.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { isSameDevice } from '../devices/admission.ts';

type Place = Pick<Row<'sessions'>, 'user_id' | 'store_id' | 'device_id'>;

export function noteSignIn(cloud: Cloud, { user_id, store_id, device_id }: Place): void {
  if (store_id && device_id) save(cloud, 'sign_ins', { user_id, store_id, device_id });
}

/** For when another device takes over its id: nobody has entered a passcode on that one yet. */
export function forgetSignIns(cloud: Cloud, deviceId: string): void {
  for (const place of cloud.db.where('sign_ins', {}))
    if (isSameDevice(place.device_id, deviceId)) remove(cloud, 'sign_ins', place);
}

export const hasSignedInAt = (
  cloud: Cloud,
  { user_id, store_id }: Row<'store_members'>,
  deviceId: string | null,
): boolean =>
  cloud.db.where('sign_ins', { user_id, store_id }).some(({ device_id }) => isSameDevice(device_id, deviceId));
