// Which devices an outlet lets in. Every call of a member is judged here, by the device that its session belongs to.

import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { OpenCall } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { textList } from '../core/input.ts';
import { RecordedRefusal } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import type { Actor } from '../members/access.ts';

export type Device = Row<'store_devices'>;

export const MANAGE_DEVICES = 'devices:manage';

const DENIALS = {
  device_blocked: 'This device is blocked. Ask the owner or a manager to unblock it.',
  device_pending: 'This device is waiting for the owner or a manager to approve it.',
  device_required: 'This outlet only works with registered devices.',
  device_allowlist: 'This device is not allowed at this outlet.',
};

type Denial = keyof typeof DENIALS;

/** A device id without its label, which may change. */
export const deviceKeyOf = (deviceId: string): string => deviceId.split('_').slice(0, 2).join('_');

export const isSameDevice = (a: string | null, b: string | null): boolean =>
  a !== null && b !== null && deviceKeyOf(a) === deviceKeyOf(b);

/** The device that a call names. Older tills do so only when they sync. */
export const deviceIdOf = ({ body, query, header }: Pick<OpenCall, 'body' | 'query' | 'header'>): string | null =>
  firstText(asRecord(body.device).id, body.device_id, query.device_id, header('X-Device-Id'));

export const devicesOf = (cloud: Cloud, storeId: string): Device[] =>
  cloud.db.where('store_devices', { store_id: storeId, deleted_at: null });

/** By the device's id or by that of its record. */
export const findDevice = (cloud: Cloud, storeId: string, id: string): Device | undefined =>
  devicesOf(cloud, storeId).find((device) => device.id === id || isSameDevice(device.device_id, id));

export function policyOf(cloud: Cloud, storeId: string) {
  const policy = cloud.db.get('device_policies', storeId);
  return {
    mode: policy?.mode ?? 'open',
    unrestricted_role_keys: textList(policy?.unrestricted_role_keys ?? ['owner']),
  };
}

export const isExempt = (cloud: Cloud, { store, member }: Actor): boolean =>
  policyOf(cloud, store.id).unrestricted_role_keys.includes(member.role);

const needsApproval = (cloud: Cloud, actor: Actor): boolean =>
  policyOf(cloud, actor.store.id).mode === 'strict' && !isExempt(cloud, actor);

const BLOCKED_SQL = `SELECT d.* FROM stores s JOIN store_devices d ON d.store_id = s.id
  WHERE coalesce(s.merchant_id, s.id) = ? AND d.status = 'blocked' AND d.deleted_at IS NULL`;

export const businessIdOf = ({ id, merchant_id }: Row<'stores'>): string => merchant_id ?? id;

/** Of two outlets, by their ids. */
export const isSameBusiness = (cloud: Cloud, storeId: string | null, otherId: string | null): boolean =>
  cloud.db.get('stores', storeId)?.merchant_id === cloud.db.get('stores', otherId)?.merchant_id;

export const blocksOf = (cloud: Cloud, businessId: string): Device[] => cloud.db.all(BLOCKED_SQL, businessId);

/** A device that one outlet has blocked gets nothing of the business: a stolen one would only open the next outlet. */
export function businessDenialOf(cloud: Cloud, businessId: string, deviceId: string | null): Denial | null {
  const blocks = blocksOf(cloud, businessId);
  if (blocks.length === 0) return null;
  // It may be the blocked one that leaves out its name.
  if (!deviceId) return 'device_required';
  return blocks.some(({ device_id }) => isSameDevice(device_id, deviceId)) ? 'device_blocked' : null;
}

export function isBlockedAt(cloud: Cloud, storeId: string | null, deviceId: string | null): boolean {
  const store = cloud.db.get('stores', storeId);
  return !!store && businessDenialOf(cloud, businessIdOf(store), deviceId) === 'device_blocked';
}

export const deviceRefusal = (reason: Denial): RecordedRefusal => new RecordedRefusal(403, DENIALS[reason], { reason });

/** For what an owner may do before there is an outlet. */
export function admitToBusiness(cloud: Cloud, businessId: string, deviceId: string | null): void {
  const denial = businessDenialOf(cloud, businessId, deviceId);
  if (denial) throw deviceRefusal(denial);
}

export function denialOf(cloud: Cloud, actor: Actor, deviceId: string | null): Denial | null {
  const { store } = actor;
  const denial = businessDenialOf(cloud, businessIdOf(store), deviceId);
  if (denial) return denial;
  const device = deviceId ? findDevice(cloud, store.id, deviceId) : undefined;
  if (needsApproval(cloud, actor) && device?.status !== 'active')
    return deviceId ? 'device_pending' : 'device_required';
  const allowed = textList(cloud.db.get('device_details', device?.id)?.allowed_store_ids);
  return allowed.length > 0 && !allowed.includes(store.id) ? 'device_allowlist' : null;
}

/** Records a contact, and the device itself when it is the first. That of a member without a job is not the outlet's. */
export function seeDevice(
  cloud: Cloud,
  actor: Actor,
  deviceId: string | null,
  details: JsonRecord = {},
): Device | null {
  if (!deviceId || actor.rights.length === 0) return null;
  const now = cloud.nowIso();
  const known = findDevice(cloud, actor.store.id, deviceId);
  const label = firstText(details.label, deviceId.split('_')[2]);
  const metadata = asRecord(details.metadata);
  const named = label ? { device_id: deviceId, label } : {};
  // A sign-in tells only its browser, and later contacts each tell the kind in their own way.
  const isNews = !known?.platform && Object.keys(metadata).length > 0;
  const described = isNews ? { metadata, platform: firstText(metadata.platform) } : {};
  const device = known
    ? save(cloud, 'store_devices', { id: known.id, ...named, ...described })
    : create(cloud, 'store_devices', {
        store_id: actor.store.id,
        device_id: deviceId,
        ...named,
        ...described,
        fingerprint: firstText(details.fingerprint),
        platform_id: firstText(details.platformId),
        status: needsApproval(cloud, actor) ? 'pending' : 'active',
        registered_at: now,
        last_seen_at: now,
        registered_by: actor.userId,
      });
  // Kept beside the row, or every contact would be a change that all other tills download.
  save(cloud, 'device_details', { id: device.id, last_seen_at: now, last_used_by: actor.userId });
  return device;
}

export function admitDevice(cloud: Cloud, actor: Actor, deviceId: string | null): void {
  const reason = denialOf(cloud, actor, deviceId);
  if (!reason) return;
  // Listed at its first try, so that somebody can approve it.
  if (reason === 'device_pending') seeDevice(cloud, actor, deviceId);
  throw deviceRefusal(reason);
}
