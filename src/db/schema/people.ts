import { flag, index, integer, json, key, NOW, oneOf, table, text, time, versioned } from './declare.ts';

/**
 * A person known on this device. Written by sign-in, profile changes, the staff service and downloads. Not in the
 * outbox; sent down.
 */
export const users = table({
  id: key,
  username: text.orNull,
  email: text.orNull,
  phone: text.orNull, // bare digits or E.164, by writer: never compare as text
  role: text.orNull, // of the account; the job at an outlet stands in `store_members`
  first_name: text.orNull,
  last_name: text.orNull,
  country_code: text.orNull,
  account_kind: oneOf('personal', 'business').orNull,
  must_complete_profile: flag.default(0),
  is_active: flag.default(1), // 0 = deleted in the cloud
  ...versioned,
});

/**
 * The salted hash against which a user's passcode is checked offline, one per user. Written after an online
 * sign-in and by the staff service. Not in the outbox; sent down only inside the members of a snapshot and of staff
 * answers.
 */
export const user_passcodes = table({
  user_id: key,
  passcode_hash: text, // lower-case hex SHA-256 of `salt + ":" + passcode`
  passcode_salt: text,
  algorithm: text.default('sha256'),
  version: integer.default(1),
  requires_rotation: flag.default(0), // a new passcode must be chosen
  last_rotated_at: time.orNull,
  updated_at: time.default(NOW),
  updated_by: text.orNull, // user id
});

/**
 * A user's membership of an outlet. Written by sign-in, the staff service and downloads. Not in the outbox; sent
 * down.
 */
export const store_members = table({
  id: key, // `member-<store_id>-<user_id>` where the device makes one itself
  store_id: text,
  user_id: text,
  // owner, merchant_admin, admin, manager, cashier, storekeeper, agent, team_member; any other text gives no rights
  role: text,
  status: oneOf('active', 'suspended', 'revoked').default('active'),
  is_active: flag.default(1), // stays 1 while suspended, so test `status` too
  permissions: json.orNull.default('{}'),
  invited_by: text.orNull, // user id
  invited_at: time.orNull,
  accepted_at: time.orNull,
  suspended_at: time.orNull,
  suspended_by: text.orNull, // user id
  suspension_reason: text.orNull,
  revoked_at: time.orNull,
  revoked_by: text.orNull, // user id
  role_version: integer.orNull, // only from the answer to a change of job
  role_updated_at: time.orNull, // likewise
  ...versioned,
}).with(index('idx_store_members_store_user', 'store_id, user_id'), index('idx_store_members_user', 'user_id'));

/**
 * A device registered at an outlet: the local copy of the outlet's device list, replaced as a whole by each list
 * and download. Not in the outbox; sent down.
 */
export const store_devices = table({
  id: key, // of the record, not of the device
  store_id: text,
  device_id: text, // match by its first two parts; the label may change
  fingerprint: text.orNull,
  label: text.orNull,
  platform_id: text.orNull,
  device_name: text.orNull,
  platform: text.orNull,
  status: oneOf('active', 'pending', 'blocked').default('pending'),
  registered_at: time.orNull,
  last_seen_at: time.orNull,
  registered_by: text.orNull, // user id
  metadata: json.orNull,
  version: integer.default(1),
  created_at: time.orNull.default(NOW),
  updated_at: time.orNull.default(NOW),
  deleted_at: time.orNull,
}).with(index('idx_store_devices_store_device', 'store_id, device_id'));
