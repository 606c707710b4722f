import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { Call } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { textList } from '../core/input.ts';
import { RecordedRefusal } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import type { Actor } from '../members/access.ts';
import { displayName } from '../members/members.ts';

export type Device = Row<'store_devices'>;

const DENIALS = {
  device_blocked: 'This device is blocked. Ask the owner or a manager to unblock it.',
  device_pending: 'This device is waiting for the owner or a manager to approve it.',
  device_required: 'This outlet only works with registered devices.',
  device_allowlist: 'This device is not allowed at this outlet.',
};

/** A device id without its label, which may change. */
export const deviceKeyOf = (deviceId: string): string => deviceId.split('_').slice(0, 2).join('_');

export const deviceIdOf = ({ body, query, header }: Pick<Call, 'body' | 'query' | 'header'>): string | null =>
  firstText(asRecord(body.device).id, body.device_id, query.device_id, header('X-Device-Id'));

export const devicesOf = (cloud: Cloud, storeId: string): Device[] =>
  cloud.db.where('store_devices', { store_id: storeId, deleted_at: null });

/** By the device's id or by that of its record. */
export const findDevice = (cloud: Cloud, storeId: string, id: string): Device | undefined =>
  devicesOf(cloud, storeId).find((device) => device.id === id || deviceKeyOf(device.device_id) === deviceKeyOf(id));

export function policyOf(cloud: Cloud, storeId: string) {
  const policy = cloud.db.get('device_policies', storeId);
  return { mode: policy?.mode ?? 'open', unrestricted_role_keys: textList(policy?.unrestricted_role_keys ?? 'owner') };
}

export const isExempt = (cloud: Cloud, { store, member }: Actor): boolean =>
  policyOf(cloud, store.id).unrestricted_role_keys.includes(member.role);

export const needsApproval = (cloud: Cloud, actor: Actor): boolean =>
  policyOf(cloud, actor.store.id).mode === 'strict' && !isExempt(cloud, actor);

/** Records a contact, and the device itself when it is the first. */
export function seeDevice(cloud: Cloud, actor: Actor, deviceId: string, details: JsonRecord = {}): Device {
  const now = cloud.nowIso();
  const metadata = asRecord(details.metadata);
  const device =
    findDevice(cloud, actor.store.id, deviceId) ??
    create(cloud, 'store_devices', {
      store_id: actor.store.id,
      device_id: deviceId,
      label: firstText(details.label, deviceId.split('_')[2]),
      fingerprint: firstText(details.fingerprint),
      platform_id: firstText(details.platformId),
      platform: firstText(metadata.platform),
      metadata,
      status: needsApproval(cloud, actor) ? 'pending' : 'active',
      registered_at: now,
      last_seen_at: now,
      registered_by: actor.userId,
    });
  // Kept beside the row, or every contact would be a change that all other tills download.
  save(cloud, 'device_details', { id: device.id, last_seen_at: now, last_used_by: actor.userId });
  return device;
}

export function denialOf(cloud: Cloud, actor: Actor, device: Device | undefined): keyof typeof DENIALS | null {
  if (device?.status === 'blocked') return 'device_blocked';
  if (needsApproval(cloud, actor) && device?.status !== 'active') return device ? 'device_pending' : 'device_required';
  const allowed = textList(cloud.db.get('device_details', device?.id)?.allowed_store_ids);
  return allowed.length > 0 && !allowed.includes(actor.store.id) ? 'device_allowlist' : null;
}

/** The gate of snapshot, pull and push. */
export function admitDevice(cloud: Cloud, actor: Actor, deviceId: string | null, details?: JsonRecord): void {
  const reason = denialOf(cloud, actor, deviceId ? seeDevice(cloud, actor, deviceId, details) : undefined);
  if (reason) throw new RecordedRefusal(403, DENIALS[reason], { reason });
}

export const lastSeenAt = (cloud: Cloud, device: Device): string | null =>
  cloud.db.get('device_details', device.id)?.last_seen_at ?? device.last_seen_at;

/** A browser reports its whole user agent, by which nobody would know their till. */
function hardwareLabelOf(reported: string | null): string | null {
  if (!reported?.startsWith('Mozilla/')) return reported;
  const system = ['Android', 'iPhone', 'iPad', 'Windows', 'Mac', 'Linux'].find((name) => reported.includes(name));
  return system ? `Browser on ${system}` : 'Browser';
}

export function deviceRecord(cloud: Cloud, device: Device) {
  const details = cloud.db.get('device_details', device.id);
  const metadata = asRecord(device.metadata);
  const hardwareLabel = hardwareLabelOf(firstText(metadata.modelName, metadata.deviceName, metadata.osName));
  return {
    id: device.id,
    deviceId: device.device_id,
    fingerprint: device.fingerprint,
    label: device.label,
    platformId: device.platform_id,
    deviceName: device.device_name,
    displayName: firstText(device.device_name, device.label, hardwareLabel, device.device_id),
    hardwareLabel,
    platform: device.platform,
    deviceType: firstText(metadata.deviceType),
    status: device.status,
    isOnline: [...cloud.online.values()].includes(device.id),
    registeredAt: device.registered_at,
    lastSeenAt: lastSeenAt(cloud, device),
    createdAt: device.created_at,
    updatedAt: device.updated_at,
    allowedStoreIds: textList(details?.allowed_store_ids),
    metadata,
    lastUsedBy: details?.last_used_by
      ? { id: details.last_used_by, name: displayName(cloud, details.last_used_by) }
      : null,
    addedBy: device.registered_by ? displayName(cloud, device.registered_by) : null,
  };
}
