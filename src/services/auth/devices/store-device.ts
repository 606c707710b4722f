/*
 * Turns a loosely typed device record into a `StoreDevice`, filling what is missing from the
 * device id or from fixed defaults. The id is split at its underscores, and the pieces stand in
 * for an absent fingerprint, label and platform id. Nothing is stored or sent here.
 */
import { nowIso } from '#lib/time.ts';
import { asRecord, firstText, isRecord, type JsonRecord } from '#lib/values.ts';

export interface StoreDevice {
  /** The id of the record, not of the device. */
  id: string;
  /** A random part, the platform id and the label, joined by underscores. */
  deviceId: string;
  fingerprint: string;
  label: string;
  platformId: string;
  deviceName: string;
  platform: string;
  /** active, pending or blocked. */
  status: string;
  /**
   * The moment of normalizing when the record has none, so two runs over such a record give
   * different times.
   */
  registeredAt: string;
  lastSeenAt: string | null;
  isOnline: boolean;
  deviceType?: string;
  createdAt: string | null;
  updatedAt: string | null;
  allowedStoreIds: string[];
  metadata: JsonRecord | null;
  lastUsedBy: { name: string } | null;
  addedBy: unknown;
  displayName: string | null;
  hardwareLabel: string | null;
}

export const UNKNOWN_DEVICE = 'Unknown Device';

/**
 * With only `deviceId` 'ab12_POS7_Till' given, the fingerprint becomes 'ab12_POS7', the platform
 * id 'POS7' and the label 'Till'. Values in the record win over these pieces.
 */
export function normalizeStoreDevice(given: JsonRecord): StoreDevice {
  const deviceId = firstText(given.deviceId, given.id) ?? 'unknown';
  const parts = deviceId.split('_');
  const fingerprint = firstText(given.fingerprint) ?? parts.slice(0, 2).join('_');
  // A user without a name gives null for `lastUsedBy`, so an object there has a name that is not
  // empty.
  const lastUser = firstText(asRecord(given.lastUsedBy).name);
  // A value that is not an array counts as an empty list, and entries that are not strings are
  // dropped below.
  const allowed: unknown[] = Array.isArray(given.allowedStoreIds) ? given.allowedStoreIds : [];
  return {
    id: firstText(given.id) ?? deviceId,
    deviceId,
    fingerprint,
    label: firstText(given.label, parts.at(-1)) ?? '',
    platformId: firstText(given.platformId, fingerprint.split('_')[1]) ?? 'UNKNOWN',
    deviceName: firstText(given.deviceName) ?? UNKNOWN_DEVICE,
    platform: firstText(given.platform) ?? 'unknown',
    status: firstText(given.status) ?? 'active',
    registeredAt: firstText(given.registeredAt) ?? nowIso(),
    lastSeenAt: firstText(given.lastSeenAt),
    isOnline: Boolean(given.isOnline),
    deviceType: firstText(given.deviceType) ?? undefined,
    createdAt: firstText(given.createdAt),
    updatedAt: firstText(given.updatedAt),
    allowedStoreIds: allowed.filter((id) => typeof id === 'string'),
    metadata: isRecord(given.metadata) ? given.metadata : null,
    lastUsedBy: lastUser ? { name: lastUser } : null,
    addedBy: given.addedBy ?? null,
    displayName: firstText(given.displayName),
    hardwareLabel: firstText(given.hardwareLabel),
  };
}
