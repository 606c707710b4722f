/*
 * Writes down, as data, the calls about an outlet's devices: what goes in, what comes back, some
 * of the refusals and remarks on them. The larger shapes are shared between calls, so a change to
 * `device` or `POLICY` shows in several replies at once. The possible statuses are read from the
 * database schema instead of being listed again. device-routes.ts hands `deviceCalls` to
 * `described` together with one handler per key, so the keys on both sides have to stay the same.
 */
import { wordsOf } from '#db/schema/index.ts';
import {
  anything,
  type CallShapes,
  flag,
  integer,
  leftAlone,
  mapOf,
  maybe,
  note,
  oneOf,
  orMore,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';

/**
 * A plain object and not yet a record, because it is used twice: wrapped as `DeviceMetadata`
 * below, and spread flat into the body of `reclaim`.
 */
const META = {
  platform: maybe(text),
  appVersion: maybe(text),
  deviceName: maybe(text),
  modelName: maybe(text),
  osName: maybe(text),
  osVersion: maybe(text),
  brand: maybe(text),
  deviceType: maybe(text),
};

/**
 * The same shape goes in with `register` and comes back inside `Device`, so a change for one
 * direction is a change for both.
 */
export const deviceMetadata = record('DeviceMetadata', note(orMore(META), 'What a device says of itself.'));

/**
 * Mirrors what `deviceRecord` in devices.ts returns, so the two change together. `displayName` is
 * not nullable because its last resort is the device id, while `hardwareLabel` is null for a
 * device with neither a name nor a system. `status` reads "blocked" whenever `isBlockedAt` says
 * so, whatever the row itself holds.
 */
const device = record('Device', {
  id: note(text, 'of the record'),
  deviceId: note(text, 'RANDOM_PLATFORM or RANDOM_PLATFORM_LABEL'),
  fingerprint: orNull(text),
  label: orNull(text),
  platformId: orNull(text),
  deviceName: note(orNull(text), 'given by somebody who manages devices'),
  displayName: text,
  hardwareLabel: note(orNull(text), 'its name, then its system, as "FRONT1 · Chrome on Linux"'),
  platform: orNull(text),
  deviceType: orNull(text),
  status: oneOf(...wordsOf('store_devices', 'status')),
  isOnline: flag,
  registeredAt: orNull(time),
  lastSeenAt: orNull(time),
  createdAt: orNull(time),
  updatedAt: orNull(time),
  allowedStoreIds: note([text], 'none: all outlets'),
  metadata: deviceMetadata,
  lastUsedBy: orNull({ id: text, name: text }),
  addedBy: note(orNull(text), "somebody's name"),
});

/**
 * Apart from the id, since `reclaim` demands `deviceId` but puts these under `leftAlone`: its
 * handler reads the code and the id, nothing else of the body.
 */
const labels = { fingerprint: maybe(text), label: maybe(text), platformId: maybe(text) };
const identity = { deviceId: text, ...labels };

/**
 * Left as a plain object so that the PATCH can borrow `POLICY.mode` and make it optional, while
 * both replies carry the two fields in full.
 */
const POLICY = {
  mode: note(oneOf('open', 'strict'), 'strict: a device that is not known waits until it is approved'),
  unrestricted_role_keys: note([text], 'jobs that no policy holds up'),
};

/**
 * Goes with the 403 of `requireOwnDevice`. A phone that bears a till's id but not its proof does
 * not meet it: it is led to a backup of its own, and reads 404 while there is none.
 */
const NOT_OWN = "Another device's.";

/**
 * `satisfies` checks the entries against `CallShapes` but keeps their own literal keys and types,
 * which a type annotation would widen.
 */
export const deviceCalls = {
  'GET /stores/:storeId/devices': {
    about: 'Without devices:manage only the device that asks.',
    reply: { devices: [device] },
  },
  'GET /stores/:storeId/devices/policy': { reply: POLICY },
  'PATCH /stores/:storeId/devices/policy': {
    body: { mode: maybe(POLICY.mode), unrestricted_role_keys: maybe([text]) },
    reply: POLICY,
  },
  'GET /stores/:storeId/devices/:deviceId/status': {
    about: 'Of the device that asks, be it known or not.',
    reply: {
      status: oneOf(...wordsOf('store_devices', 'status')),
      reason: orNull(oneOf('device_blocked')),
      isExempt: note(flag, "the policy does not hold up the caller's job"),
      policyActive: note(flag, 'the mode is strict'),
    },
  },
  'POST /stores/:storeId/devices/register': {
    about: 'The device that asks, whichever id it names.',
    body: { ...identity, metadata: maybe(deviceMetadata) },
    reply: {
      device: note(orNull(device), 'null for a member without any right'),
      firstTrustedActivation: note(flag, 'it is the first active one of the outlet'),
      activeTrustedCount: integer,
    },
  },
  'POST /stores/:storeId/devices/reclaim': {
    about: 'The device takes the place of another, for which somebody made the code.',
    body: { code: note(text, 'in capitals'), deviceId: text, ...leftAlone({ ...labels, ...META }) },
    reply: { identity: { deviceId: text, fingerprint: orNull(text), label: orNull(text) } },
    refuses: { 400: 'The code is wrong, old or used.' },
  },
  'POST /stores/:storeId/devices/cleanup-auto': {
    about: 'Removes devices with automatic labels that were not seen for 30 days.',
    body: { ...leftAlone({ scope: maybe(oneOf('store')) }) },
    reply: { deleted: integer },
  },
  'PUT /stores/:storeId/devices/:deviceId': {
    body: { deviceName: note(text, 'at most 100 characters') },
    reply: device,
  },
  'PATCH /stores/:storeId/devices/:deviceId': {
    about: 'Sets the status, or the outlets where it may be used.',
    body: {
      status: maybe(oneOf('active', 'blocked')),
      currentDeviceId: note(maybe(text), 'of the device that asks'),
      allowed_store_ids: maybe([text]),
    },
    reply: { device, firstTrustedActivation: flag },
    refuses: {
      403: 'cannot_block_current_device. Or another outlet has blocked it, where the caller may not undo it.',
    },
  },
  'DELETE /stores/:storeId/devices/:deviceId': {
    about: 'The device is told by the event `device:removed`.',
    refuses: { 409: 'It is blocked: without its record it would be let in again.' },
  },
  'POST /stores/:storeId/devices/:deviceId/generate-code': {
    about: 'For `reclaim`.',
    reply: { code: text, expires_at: note(time, 'after 15 minutes') },
  },
  'PUT /stores/:storeId/devices/:deviceId/pending-upload-backup': {
    about: 'Only the newest is kept.',
    body: {
      pack: note(
        mapOf(anything),
        'what the till has not sent yet: its uploads as `queue`, and their records as `related`. An upload for another business comes back as its id alone, and a record only if it is not here, as its uploads tell it',
      ),
      checksum: maybe(text),
      app_version: maybe(text),
    },
    refuses: { 403: NOT_OWN },
  },
  'GET /stores/:storeId/devices/:deviceId/pending-upload-backup': {
    reply: { pack: mapOf(anything) },
    refuses: { 403: NOT_OWN, 404: 'There is none.' },
  },
  'PUT /stores/:storeId/devices/:deviceId/push-token': {
    about: 'Where web pushes to this device go.',
    body: {
      push_token: note(
        maybe(text),
        'the subscription as JSON: {endpoint, expirationTime, keys: {p256dh, auth}}; null ends it',
      ),
    },
    refuses: { 403: NOT_OWN, 404: 'The device is not registered: it does that, and repeats.' },
  },
} satisfies CallShapes;
