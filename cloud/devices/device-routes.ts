import { randomHex } from '#lib/ids.ts';
import { DAY_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import type { Right } from '#lib/trade/rights.ts';
import { asRecord, firstText, isRecord } from '#lib/values.ts';
import { judgeTry } from '../auth/passcodes.ts';
import type { Call, Routes } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requireOneOf, requireText, textList } from '../core/input.ts';
import { found, invalid, Refusal } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import { signature } from '../core/signing.ts';
import { actorOf } from '../members/access.ts';
import {
  type Device,
  deviceKeyOf,
  deviceRecord,
  devicesOf,
  findDevice,
  isExempt,
  lastSeenAt,
  needsApproval,
  policyOf,
  seeDevice,
} from './devices.ts';

const RECLAIM_CODE_LIFE_MS = 15 * MINUTE_MS;
const FORGOTTEN_AFTER_MS = 30 * DAY_MS;
const AUTOMATIC_LABEL = /^WEB-?[0-9A-F]{4}$/;

const MANAGE = 'devices:manage';

const deviceOf = (call: Call, ...rights: Right[]): Device =>
  found(findDevice(call.cloud, actorOf(call, ...rights).store.id, requireText(call.params, 'deviceId')), 'Device');

const activeCount = (cloud: Cloud, storeId: string): number =>
  devicesOf(cloud, storeId).filter(({ status }) => status === 'active').length;

const backupKeyOf = (call: Call) => ({
  store_id: actorOf(call).store.id,
  device_key: deviceKeyOf(requireText(call.params, 'deviceId')),
});

function removeDevice(cloud: Cloud, device: Device): void {
  remove(cloud, 'store_devices', { id: device.id });
  cloud.announce({ audience: device.store_id, deviceKey: deviceKeyOf(device.device_id), event: 'device:removed' });
}

export const deviceRoutes: Routes = {
  'GET /stores/:storeId/devices': (call) => ({
    devices: devicesOf(call.cloud, actorOf(call).store.id).map((device) => deviceRecord(call.cloud, device)),
  }),

  'GET /stores/:storeId/devices/policy': (call) => policyOf(call.cloud, actorOf(call).store.id),

  'PATCH /stores/:storeId/devices/policy': (call) => {
    const { cloud, body } = call;
    const { id } = actorOf(call, MANAGE).store;
    const mode = body.mode ? requireOneOf(body, 'mode', ['open', 'strict']) : undefined;
    const unrestricted_role_keys = body.unrestricted_role_keys ? textList(body.unrestricted_role_keys) : undefined;
    save(cloud, 'device_policies', { id, mode, unrestricted_role_keys });
    return policyOf(cloud, id);
  },

  'GET /stores/:storeId/devices/:deviceId/status': (call) => {
    const { cloud } = call;
    const actor = actorOf(call);
    const known = findDevice(cloud, actor.store.id, requireText(call.params, 'deviceId'));
    const status = known?.status ?? (needsApproval(cloud, actor) ? 'pending' : 'active');
    return {
      status,
      reason: status === 'blocked' ? 'device_blocked' : null,
      isExempt: isExempt(cloud, actor),
      policyActive: policyOf(cloud, actor.store.id).mode === 'strict',
    };
  },

  'POST /stores/:storeId/devices/register': (call) => {
    const { cloud, body } = call;
    const actor = actorOf(call);
    const deviceId = requireText(body, 'deviceId');
    const activeBefore = activeCount(cloud, actor.store.id);
    const device = save(cloud, 'store_devices', {
      ...pick(body, ['fingerprint', 'label', 'metadata']),
      id: seeDevice(cloud, actor, deviceId, body).id,
      device_id: deviceId,
      platform_id: body.platformId,
      platform: asRecord(body.metadata).platform,
    });
    const activeTrustedCount = activeCount(cloud, actor.store.id);
    const firstTrustedActivation = activeBefore === 0 && activeTrustedCount === 1;
    return { device: deviceRecord(cloud, device), firstTrustedActivation, activeTrustedCount };
  },

  'POST /stores/:storeId/devices/reclaim': (call) => {
    const { cloud, body } = call;
    const { store, userId } = actorOf(call);
    const hash = signature(cloud, 'reclaim', requireText(body, 'code').toUpperCase());
    const place = devicesOf(cloud, store.id).find(({ id }) => {
      const details = cloud.db.get('device_details', id);
      return details?.reclaim_code_hash === hash && (details.reclaim_expires_at ?? '') > cloud.nowIso();
    });
    judgeTry(cloud, `reclaim:${userId}`, !!place, invalid('code', 'That code is not right, or it was used already.'));
    const { id, device_id, fingerprint, label } = found(place, 'Device');
    save(cloud, 'device_details', { id, reclaim_code_hash: null, reclaim_expires_at: null, last_used_by: userId });
    save(cloud, 'store_devices', { id, status: 'active', last_seen_at: cloud.nowIso() });
    const interim = findDevice(cloud, store.id, requireText(body, 'deviceId'));
    if (interim && interim.id !== id && interim.status !== 'blocked')
      remove(cloud, 'store_devices', { id: interim.id });
    return { identity: { deviceId: device_id, fingerprint, label } };
  },

  'POST /stores/:storeId/devices/cleanup-auto': (call) => {
    const { cloud } = call;
    const cutoff = toIso(cloud.now() - FORGOTTEN_AFTER_MS);
    // A blocked device stays: without its record it would be let in again.
    const forgotten = devicesOf(cloud, actorOf(call, MANAGE).store.id)
      .filter(
        ({ label, device_name, status }) => AUTOMATIC_LABEL.test(label ?? '') && !device_name && status !== 'blocked',
      )
      .filter((device) => (lastSeenAt(cloud, device) ?? '') < cutoff);
    for (const device of forgotten) removeDevice(cloud, device);
    return { deleted: forgotten.length };
  },

  'PUT /stores/:storeId/devices/:deviceId': (call) => {
    const patch = { id: deviceOf(call, MANAGE).id, device_name: requireText(call.body, 'deviceName', 1, 100) };
    return deviceRecord(call.cloud, save(call.cloud, 'store_devices', patch));
  },

  'PATCH /stores/:storeId/devices/:deviceId': (call) => {
    const { cloud, body } = call;
    const { id, store_id, device_id, status: before } = deviceOf(call, MANAGE);
    const status =
      body.allowed_store_ids && !body.status ? before : requireOneOf(body, 'status', ['active', 'blocked']);
    const ownId = firstText(body.currentDeviceId, call.header('X-Device-Id'));
    if (body.status === 'blocked' && ownId && deviceKeyOf(ownId) === deviceKeyOf(device_id)) {
      throw new Refusal(403, 'You cannot block the device you are using.', { reason: 'cannot_block_current_device' });
    }
    if (body.allowed_store_ids)
      save(cloud, 'device_details', { id, allowed_store_ids: textList(body.allowed_store_ids) });
    const firstTrustedActivation = status === 'active' && activeCount(cloud, store_id) === 0;
    return { device: deviceRecord(cloud, save(cloud, 'store_devices', { id, status })), firstTrustedActivation };
  },

  'DELETE /stores/:storeId/devices/:deviceId': (call) => removeDevice(call.cloud, deviceOf(call, MANAGE)),

  'POST /stores/:storeId/devices/:deviceId/generate-code': (call) => {
    const { cloud } = call;
    const { id } = deviceOf(call, MANAGE);
    const code = randomHex(3).toUpperCase();
    const expires_at = toIso(cloud.now() + RECLAIM_CODE_LIFE_MS);
    save(cloud, 'device_details', {
      id,
      reclaim_code_hash: signature(cloud, 'reclaim', code),
      reclaim_expires_at: expires_at,
    });
    return { code, expires_at };
  },

  'PUT /stores/:storeId/devices/:deviceId/pending-upload-backup': (call) => {
    const key = backupKeyOf(call);
    if (!isRecord(call.body.pack)) throw invalid('pack', 'The backup is missing.');
    save(call.cloud, 'device_backups', { ...pick(call.body, ['pack', 'checksum', 'app_version']), ...key });
  },

  'GET /stores/:storeId/devices/:deviceId/pending-upload-backup': (call) => ({
    pack: asRecord(found(call.cloud.db.find('device_backups', backupKeyOf(call)), 'Backup').pack),
  }),

  'PUT /stores/:storeId/devices/:deviceId/push-token': (call) => {
    save(call.cloud, 'device_details', { id: deviceOf(call).id, push_token: firstText(call.body.push_token) });
  },
};
