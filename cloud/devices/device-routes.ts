/*
 * Answers the calls about an outlet's devices, from listing and approving them to handing a lost
 * one's place to another. A wrapper around each handler (`atOutlet`, `atDoor` or `withAccount`)
 * settles who may come in, and the handler then works on rows that share the device's id:
 * `store_devices` for the device itself, `device_details` for codes, proof and allowed outlets.
 * `generate-code` must come before `reclaim`, which looks for the signature that the former saved.
 * A blocked device keeps its record throughout, because the block lives in it.
 */
import { randomHex } from '#lib/ids.ts';
import { DAY_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import { asRecord, firstText, isRecord } from '#lib/values.ts';
import { judgeTry } from '../auth/guesses.ts';
import { moveSession } from '../auth/sessions.ts';
import { type Call, described, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requireOneOf, requireText, textList } from '../core/input.ts';
import { conflict, found, invalid, Refusal } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import { signature } from '../core/signing.ts';
import { type Actor, activeActor, actorAt, actorOf, actorsInBusiness, can } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, entry, type WorkCall } from '../members/entries.ts';
import { ANY_RIGHT } from '../members/rights.ts';
import { deviceProofOf, forgetSignIns, isProven, noteProof } from '../members/sign-ins.ts';
import {
  blocksOf,
  businessIdOf,
  type Device,
  denialOf,
  deviceKeyOf,
  devicesOf,
  findDevice,
  isExempt,
  isSameDevice,
  MANAGE_DEVICES,
  policyOf,
  seeDevice,
} from './admission.ts';
import { deviceCalls } from './calls.ts';
import { deviceRecord, devicesFor, lastSeenAt } from './devices.ts';
import { givenBack } from './till-backups.ts';

/**
 * The contract in calls.ts tells callers "after 15 minutes", so the two change together.
 */
const RECLAIM_CODE_LIFE_MS = 15 * MINUTE_MS;
/**
 * Counted from when a device was last seen, not from when it was registered. The contract names
 * the 30 days too.
 */
const FORGOTTEN_AFTER_MS = 30 * DAY_MS;
/**
 * Takes the whole label: "WEB-1A2F" and "WEB1A2F" match, "FRONT1" and "WEB-1a2f" do not.
 */
const AUTOMATIC_LABEL = /^WEB-?[0-9A-F]{4}$/;

/**
 * Looks at the caller's outlet alone, and refuses if the device is not found there. The path may
 * leave out the label: `A1_WEB` finds the device listed as `A1_WEB_FRONT`.
 */
const deviceOf = (call: WorkCall): Device =>
  found(findDevice(call.cloud, call.actor.store.id, requireText(call.params, 'deviceId')), 'Device');

/**
 * Counts by the row's own status, so devices that are pending or blocked are left out.
 */
const activeCount = (cloud: Cloud, storeId: string): number =>
  devicesOf(cloud, storeId).filter(({ status }) => status === 'active').length;

/** One that waits to be approved may ask how it stands. */
function applicantOf(call: Call): Actor {
  const { cloud, caller, params } = call;
  const actor = activeActor(cloud, requireText(params, 'storeId'), caller.userId);
  // Only "device_pending" is let past. With another denial, or none, `actorOf` decides as it does
  // elsewhere.
  return denialOf(cloud, actor, caller.deviceId) === 'device_pending' ? actor : actorOf(call);
}

/**
 * For `register` and `reclaim`. A device that waits for approval has to reach both, to give its
 * label or to take over a place that exists already.
 */
const atDoor = entry(applicantOf);

/**
 * Compares the path with the device of the session, and returns the id as the path spells it.
 */
function requireOwnDevice({ params, caller }: Call, sentence: string): string {
  const deviceId = requireText(params, 'deviceId');
  if (!isSameDevice(deviceId, caller.deviceId)) throw new Refusal(403, sentence);
  return deviceId;
}

/**
 * It holds a till's unsent sales, so it is given to that till and taken from it, and nobody else. A phone that only bears the
 * till's id has one of its own.
 */
function backupKeyOf(call: WorkCall) {
  const { cloud, actor } = call;
  const deviceId = requireOwnDevice(call, 'A backup belongs to its own device.');
  const device_proof = deviceProofOf(call);
  const device = findDevice(cloud, actor.store.id, deviceId);
  // A device without a record counts as the till, since there is no proof to compare with.
  // `reclaim` writes the new device's proof into the record, which is how that device passes here
  // afterwards.
  const isTill = !device || isProven(noteProof(cloud, device, device_proof), device_proof);
  const device_key = deviceKeyOf(deviceId);
  // The proof in the key gives the phone a row of its own: it neither reads the till's backup nor
  // overwrites it.
  return { store_id: actor.store.id, device_key: isTill ? device_key : `${device_key} ${device_proof}` };
}

/** Also where another outlet has blocked it, if the caller may do so there. */
function unblock(call: Call, { store_id, device_id }: Device): void {
  const { cloud } = call;
  // Asks for the right at the device's own outlet first; the blocks of other outlets are judged
  // one by one below.
  const { store } = actorAt(call, store_id, MANAGE_DEVICES);
  const managed = actorsInBusiness(call, store.merchant_id).filter((actor) => can(actor, MANAGE_DEVICES));
  for (const block of blocksOf(cloud, businessIdOf(store))) {
    if (!isSameDevice(block.device_id, device_id)) continue;
    // Blocked at Adum and at Tafo, a device is freed by somebody who manages devices at both.
    // Whoever manages them at Adum alone is refused, because the block at Tafo would still hold.
    if (!managed.some((actor) => actor.store.id === block.store_id))
      throw new Refusal(403, 'Another outlet has blocked this device. Ask the owner.', { permission: MANAGE_DEVICES });
    save(cloud, 'store_devices', { id: block.id, status: 'active' });
  }
}

function removeDevice(cloud: Cloud, device: Device): void {
  // Without its record it would be let in again.
  if (device.status === 'blocked') throw conflict('Unblock this device before you remove it.');
  remove(cloud, 'store_devices', { id: device.id });
  // The row is gone by now, so the event is addressed from the `device` that was passed in.
  cloud.announce({ audience: device.store_id, deviceKey: deviceKeyOf(device.device_id), event: 'device:removed' });
}

/**
 * `described` joins each handler to its shape by the key. Where the contract has no reply
 * (removal, leaving a backup, the push token) the handler returns nothing.
 */
export const deviceRoutes = described(deviceCalls, {
  'GET /stores/:storeId/devices': atOutlet(ANY_MEMBER, (call) => {
    // Open to every member because `devicesFor` does the narrowing: without the right to manage
    // devices, one's own is all that is left of the list.
    const devices = devicesFor(call.cloud, call.actor, call.caller.deviceId);
    return { devices: devices.map((device) => deviceRecord(call.cloud, device)) };
  }),

  'GET /stores/:storeId/devices/policy': atOutlet(ANY_MEMBER, (call) => policyOf(call.cloud, call.actor.store.id)),

  'PATCH /stores/:storeId/devices/policy': atOutlet(MANAGE_DEVICES, (call) => {
    const { cloud, body } = call;
    const { id } = call.actor.store;
    const mode = body.mode ? requireOneOf(body, 'mode', ['open', 'strict']) : undefined;
    // An empty list counts as given and so can clear the jobs; null or a missing field becomes
    // undefined, like `mode` above.
    const unrestricted_role_keys = body.unrestricted_role_keys ? textList(body.unrestricted_role_keys) : undefined;
    save(cloud, 'device_policies', { id, mode, unrestricted_role_keys });
    // Read again after saving, so that the reply has both fields even if the body had one.
    return policyOf(cloud, id);
  }),

  'GET /stores/:storeId/devices/:deviceId/status': withAccount((call) => {
    // Under `withAccount` and not `atOutlet`, which would refuse a blocked device before it could
    // learn that it is blocked.
    const { cloud, caller, params } = call;
    const actor = activeActor(cloud, requireText(params, 'storeId'), caller.userId);
    // The session's device goes before the path, so nobody learns another device's status by
    // naming it. The path counts only for a session that has no device.
    const denial = denialOf(cloud, actor, caller.deviceId ?? requireText(params, 'deviceId'));
    const isBlocked = denial === 'device_blocked';
    return {
      status: isBlocked ? 'blocked' : denial === 'device_pending' ? 'pending' : 'active',
      reason: isBlocked ? denial : null,
      isExempt: isExempt(cloud, actor),
      policyActive: policyOf(cloud, actor.store.id).mode === 'strict',
    };
  }),

  'POST /stores/:storeId/devices/register': atDoor(ANY_MEMBER, (call) => {
    const { cloud, body, actor, caller } = call;
    const named = requireText(body, 'deviceId');
    // A session is registered where it began, or anybody could rename a colleague's device.
    const deviceId = caller.deviceId && !isSameDevice(named, caller.deviceId) ? caller.deviceId : named;
    // A session that began without a device is tied to the one it names now, and later calls are
    // judged by that.
    if (!caller.deviceId) moveSession(cloud, caller.sessionId, { device_id: deviceId });
    // Has to be counted before `seeDevice`, which may add the record. A first active device gives
    // 0 here and 1 below, hence true; registering it again gives 1 and 1, hence false; one left
    // pending at an empty outlet gives 0 and 0.
    const activeBefore = activeCount(cloud, actor.store.id);
    const seen = seeDevice(cloud, actor, deviceId, body);
    if (!seen) return { device: null, firstTrustedActivation: false, activeTrustedCount: 0 };
    // Takes named fields only, so a body cannot set its own status. `device_id` is written again
    // because the label within it may have changed, as from `O1_WEB_OFFICE` to `O1_WEB_HOME`.
    const device = save(cloud, 'store_devices', {
      ...pick(body, ['fingerprint', 'label', 'metadata']),
      id: seen.id,
      device_id: deviceId,
      platform_id: body.platformId,
      platform: asRecord(body.metadata).platform,
    });
    const activeTrustedCount = activeCount(cloud, actor.store.id);
    const firstTrustedActivation = activeBefore === 0 && activeTrustedCount === 1;
    return { device: deviceRecord(cloud, device), firstTrustedActivation, activeTrustedCount };
  }),

  'POST /stores/:storeId/devices/reclaim': atDoor(ANY_MEMBER, (call) => {
    const { cloud, body, caller } = call;
    const { store, userId } = call.actor;
    // Only the signature is stored, so the typed code is signed the same way and compared.
    // Capitals come first, as in `generate-code`, or a code typed in small letters would never
    // match.
    const hash = signature(cloud, 'reclaim', requireText(body, 'code').toUpperCase());
    const place = devicesOf(cloud, store.id).find(({ id }) => {
      const details = cloud.db.get('device_details', id);
      return details?.reclaim_code_hash === hash && (details.reclaim_expires_at ?? '') > cloud.nowIso();
    });
    // Gets the outcome under the user's id whether the code was right or not. A wrong code ends
    // here with 400, so `found` below has a device to return.
    judgeTry(call, `reclaim:${userId}`, !!place, invalid('code', 'That code is not right, or it was used already.'));
    const { id, device_id, fingerprint, label } = found(place, 'Device');
    const device_proof = deviceProofOf(call);
    const spent = { reclaim_code_hash: null, reclaim_expires_at: null };
    // Clearing the hash is what makes the code work once. The same save stores the new device's
    // proof, without which `backupKeyOf` would not take it for the till.
    save(cloud, 'device_details', { id, ...spent, last_used_by: userId, device_proof });
    save(cloud, 'store_devices', { id, status: 'active', last_seen_at: cloud.nowIso() });
    const interim = findDevice(cloud, store.id, requireText(body, 'deviceId'));
    // The record that the new device had under its own id is now superfluous, unless it is the
    // very place reclaimed. A blocked one stays. `removeDevice` is not used, as it would announce
    // `device:removed` to the device that is just moving.
    if (interim && interim.id !== id && interim.status !== 'blocked')
      remove(cloud, 'store_devices', { id: interim.id });
    forgetSignIns(cloud, device_id);
    // From here on the session counts as the lost device, so `requireOwnDevice` lets it fetch that
    // device's backup.
    moveSession(cloud, caller.sessionId, { device_id });
    return { identity: { deviceId: device_id, fingerprint, label } };
  }),

  'POST /stores/:storeId/devices/cleanup-auto': atOutlet(MANAGE_DEVICES, (call) => {
    const { cloud } = call;
    // ISO times sort as text, so `<` is enough below. A device that was never seen counts as an
    // empty string, which comes before every cutoff, and is removed too.
    const cutoff = toIso(cloud.now() - FORGOTTEN_AFTER_MS);
    // A blocked device stays: without its record it would be let in again.
    const forgotten = devicesOf(cloud, call.actor.store.id)
      .filter(
        ({ label, device_name, status }) => AUTOMATIC_LABEL.test(label ?? '') && !device_name && status !== 'blocked',
      )
      .filter((device) => (lastSeenAt(cloud, device) ?? '') < cutoff);
    // Through `removeDevice`, so that each is told. That function throws on a blocked device,
    // which would break off the loop if the filter let one through.
    for (const device of forgotten) removeDevice(cloud, device);
    return { deleted: forgotten.length };
  }),

  'PUT /stores/:storeId/devices/:deviceId': atOutlet(MANAGE_DEVICES, (call) => {
    // A name also spares the device from `cleanup-auto`, which passes over those that have one.
    const patch = { id: deviceOf(call).id, device_name: requireText(call.body, 'deviceName', 1, 100) };
    return deviceRecord(call.cloud, save(call.cloud, 'store_devices', patch));
  }),

  'PATCH /stores/:storeId/devices/:deviceId': atOutlet(MANAGE_DEVICES, (call) => {
    const { cloud, body } = call;
    const device = deviceOf(call);
    const { id, store_id, device_id, status: before } = device;
    // The status may be missing only when the outlets are given; it then stays as it was.
    const status =
      body.allowed_store_ids && !body.status ? before : requireOneOf(body, 'status', ['active', 'blocked']);
    // Either one is enough to refuse: the id that the caller states, or the one its session is
    // tied to.
    const own = [firstText(body.currentDeviceId), call.caller.deviceId];
    if (body.status === 'blocked' && own.some((id) => isSameDevice(id, device_id))) {
      throw new Refusal(403, 'You cannot block the device you are using.', { reason: 'cannot_block_current_device' });
    }
    // After the check above, so that a refused block leaves the list alone. An empty list is saved
    // as well and means all outlets.
    if (body.allowed_store_ids)
      save(cloud, 'device_details', { id, allowed_store_ids: textList(body.allowed_store_ids) });
    // Counted before anything is activated, or the device would count itself. A pending device
    // approved where none is active gives true; one that is active already gives at least 1, hence
    // false.
    const firstTrustedActivation = status === 'active' && activeCount(cloud, store_id) === 0;
    // Looks at `body.status`, not `status`: changing the outlets of an active device must not lift
    // blocks set elsewhere. It runs before `deviceRecord`, which would otherwise still report the
    // block.
    if (body.status === 'active') unblock(call, device);
    return { device: deviceRecord(cloud, save(cloud, 'store_devices', { id, status })), firstTrustedActivation };
  }),

  'DELETE /stores/:storeId/devices/:deviceId': atOutlet(MANAGE_DEVICES, (call) =>
    removeDevice(call.cloud, deviceOf(call)),
  ),

  'POST /stores/:storeId/devices/:deviceId/generate-code': atOutlet(MANAGE_DEVICES, (call) => {
    const { cloud } = call;
    const { id } = deviceOf(call);
    const code = randomHex(3).toUpperCase();
    const expires_at = toIso(cloud.now() + RECLAIM_CODE_LIFE_MS);
    // One code per device: a new one overwrites the signature and the expiry of the one before.
    save(cloud, 'device_details', {
      id,
      reclaim_code_hash: signature(cloud, 'reclaim', code),
      reclaim_expires_at: expires_at,
    });
    // The code itself leaves only in this reply; what is stored cannot be shown to anybody again.
    return { code, expires_at };
  }),

  'PUT /stores/:storeId/devices/:deviceId/pending-upload-backup': atOutlet(ANY_RIGHT, (call) => {
    // Worked out first, so another device hears 403 before its pack is looked at.
    const key = backupKeyOf(call);
    if (!isRecord(call.body.pack)) throw invalid('pack', 'The backup is missing.');
    // `left_by` is the member who is signed in, whatever the body says.
    const left = { ...pick(call.body, ['pack', 'checksum', 'app_version']), left_by: call.actor.userId };
    save(call.cloud, 'device_backups', { ...left, ...key });
  }),

  'GET /stores/:storeId/devices/:deviceId/pending-upload-backup': atOutlet(ANY_RIGHT, (call) => {
    const backup = found(call.cloud.db.find('device_backups', backupKeyOf(call)), 'Backup');
    // The pack does not go back as it was left: `givenBack` holds it against what the outlet has
    // by now.
    return { pack: givenBack(call.cloud, call.actor.store, backup) };
  }),

  'PUT /stores/:storeId/devices/:deviceId/push-token': atOutlet(ANY_MEMBER, (call) => {
    // Comes before the lookup: another device hears 403, and 404 is kept for a device of one's own
    // that is not registered yet.
    requireOwnDevice(call, 'Notifications are switched on by the device that gets them.');
    save(call.cloud, 'device_details', { id: deviceOf(call).id, push_token: firstText(call.body.push_token) });
  }),
});
