// What an outlet's list tells of its devices.

import { asRecord, dotted, firstText } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { textList } from '../core/input.ts';
import { type Actor, can } from '../members/access.ts';
import { displayName } from '../members/members.ts';
import { type Device, devicesOf, isBlockedAt, isSameDevice, MANAGE_DEVICES } from './admission.ts';

export const lastSeenAt = (cloud: Cloud, device: Device): string | null =>
  cloud.db.get('device_details', device.id)?.last_seen_at ?? device.last_seen_at;

/** Those whose ids this member may learn: all for whoever manages them, else the one that asks. */
export const devicesFor = (cloud: Cloud, actor: Actor, ownId: string | null): Device[] =>
  devicesOf(cloud, actor.store.id).filter(
    ({ device_id }) => can(actor, MANAGE_DEVICES) || isSameDevice(device_id, ownId),
  );

/** Each also names those that follow it. */
const BROWSERS = {
  Electron: 'Desktop program',
  Edg: 'Edge',
  OPR: 'Opera',
  Firefox: 'Firefox',
  CriOS: 'Chrome',
  Chrome: 'Chrome',
  Safari: 'Safari',
};

/** A browser reports its whole user agent, by which nobody would know their till. */
function systemOf({ metadata }: Device): string | null {
  const { modelName, deviceName, osName } = asRecord(metadata);
  const reported = firstText(modelName, deviceName, osName);
  if (!reported?.startsWith('Mozilla/')) return reported;
  const [, browser = 'Browser'] = Object.entries(BROWSERS).find(([word]) => reported.includes(word)) ?? [];
  const system = ['Android', 'iPhone', 'iPad', 'Windows', 'Mac', 'Linux'].find((name) => reported.includes(name));
  return system ? `${browser} on ${system}` : browser;
}

/** What people know it by: its name, then its system. */
export const deviceText = (device: Device): string | null =>
  dotted(firstText(device.device_name, device.label), systemOf(device)) || null;

export function deviceRecord(cloud: Cloud, device: Device) {
  const details = cloud.db.get('device_details', device.id);
  const metadata = asRecord(device.metadata);
  return {
    id: device.id,
    deviceId: device.device_id,
    fingerprint: device.fingerprint,
    label: device.label,
    platformId: device.platform_id,
    deviceName: device.device_name,
    displayName: firstText(device.device_name, device.label, systemOf(device), device.device_id),
    hardwareLabel: deviceText(device),
    platform: device.platform,
    deviceType: firstText(metadata.deviceType),
    status: isBlockedAt(cloud, device.store_id, device.device_id) ? 'blocked' : device.status,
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
