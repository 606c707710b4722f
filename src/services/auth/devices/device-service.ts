/*
 * Manages an outlet's devices through the server and updates the local device list after each
 * accepted change. Every request first passes `signedIn`, which demands a token. Most then go
 * through `ifOffered`, which turns a 404 into null; callers take null as the sign to leave the
 * local list untouched. The policy, allowed-outlet, cleanup and reclaim-code calls skip that step,
 * so a 404 reaches their caller as an error.
 */
import { asRecord, asRecords, firstNumber, isRecord, type JsonRecord } from '#lib/values.ts';
import {
  type DeviceIdentity,
  DeviceLabelRequiredError,
  getDeviceIdentity,
  getDeviceMetadata,
  getOrCreateDeviceId,
  saveDeviceLabel,
} from '#platform/device-identity.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { requireToken } from '../session/require-token.ts';
import {
  listCachedDevices,
  removeCachedDevice,
  saveLocalSnapshot,
  updateCachedDeviceName,
  updateCachedDeviceStatus,
} from './device-cache.ts';
import { normalizeStoreDevice, type StoreDevice } from './store-device.ts';

export interface DeviceRegistrationResult {
  identity: DeviceIdentity;
  /**
   * This and the count are undefined when the server has no register endpoint.
   */
  firstTrustedActivation?: boolean;
  activeTrustedCount?: number;
}

interface DevicePolicy {
  mode: string;
  unrestricted_role_keys: string[];
}

const devices = (storeId: string): string => apiPath`/stores/${storeId}/devices`;
const device = (storeId: string, deviceId: string): string => apiPath`/stores/${storeId}/devices/${deviceId}`;

/**
 * The request is passed as a function so that nothing is sent before the token check has
 * succeeded.
 */
async function signedIn<T>(request: () => Promise<T>): Promise<T> {
  await requireToken();
  return request();
}

/** Null when the server has no such endpoint: a cloud without device management still lets the till work. */
async function ifOffered(endpoint: string, request: () => Promise<unknown>): Promise<JsonRecord | null> {
  try {
    const reply = await signedIn(request);
    // A bare array is wrapped as `{ devices }`, so `listDevices` can read both shapes in the same
    // way.
    return Array.isArray(reply) ? { devices: reply } : asRecord(reply);
  } catch (error) {
    // Only a 404 is taken for a missing endpoint. Other errors, such as the refusal of a blocked
    // device, must reach the caller.
    if (!hasApiStatus(error, 404)) throw error;
    console.warn(`[DeviceService] Device ${endpoint} endpoint missing, skipping`);
    return null;
  }
}

/** An outlet's register of devices. The local copy follows once the server has agreed. */
export const deviceService = {
  listCachedDevices,

  async registerCurrentDevice(storeId: string, newLabel?: string): Promise<DeviceRegistrationResult> {
    if (!storeId) throw new Error('Store ID is required to register device.');
    await requireToken();
    // A new label is saved on the device before the server is asked, so it remains even if the
    // registration is then refused.
    const identity = newLabel ? await saveDeviceLabel(newLabel) : await getDeviceIdentity();
    // Without a new label the device may not have an id yet, and then there is nothing to
    // register.
    if (!identity.deviceId) throw new DeviceLabelRequiredError();
    const body = { ...identity, metadata: getDeviceMetadata() };
    const reply = await ifOffered('register', () => apiClient.post(`${devices(storeId)}/register`, body));
    if (!reply) return { identity };
    return {
      identity,
      firstTrustedActivation: Boolean(reply.firstTrustedActivation),
      activeTrustedCount: firstNumber(reply.activeTrustedCount) ?? undefined,
    };
  },

  async listDevices(storeId: string | null | undefined, signal?: AbortSignal): Promise<StoreDevice[]> {
    if (!storeId) return [];
    const reply = await ifOffered('listing', () => apiClient.get(devices(storeId), undefined, { signal }));
    const list = asRecords(reply?.devices).map(normalizeStoreDevice);
    // A null reply skips the snapshot, because saving the empty `list` would wipe the devices
    // cached earlier. An empty list that the server really sent is saved.
    if (reply) await saveLocalSnapshot(storeId, list);
    return list;
  },

  async renameDevice(storeId: string, deviceId: string, deviceName: string): Promise<StoreDevice | null> {
    const reply = await ifOffered('rename', () => apiClient.put(device(storeId, deviceId), { deviceName }));
    // The cache takes the name that was asked for, not the one in the reply.
    if (reply) await updateCachedDeviceName(storeId, deviceId, deviceName);
    return reply && normalizeStoreDevice(reply);
  },

  /** The server refuses to block the device that asks, with the reason "cannot_block_current_device". */
  async updateStatus(storeId: string, deviceId: string, status: string): Promise<{ firstTrustedActivation?: boolean }> {
    // The server needs this id to recognise a device that tries to block itself. If it cannot be
    // read, null is sent and the change still goes ahead.
    const currentDeviceId = await getOrCreateDeviceId().catch(() => null);
    const reply = await ifOffered('status', () =>
      apiClient.patch(device(storeId, deviceId), { status, currentDeviceId }),
    );
    // The empty result tells the caller nothing about a first activation, whereas an accepted
    // change gives a definite true or false.
    if (!reply) return {};
    await updateCachedDeviceStatus(storeId, deviceId, status);
    return { firstTrustedActivation: Boolean(reply.firstTrustedActivation) };
  },

  async updateAllowedStores(storeId: string, deviceId: string, storeIds: string[]): Promise<StoreDevice | null> {
    const reply = asRecord(
      await signedIn(() => apiClient.patch(device(storeId, deviceId), { allowed_store_ids: storeIds })),
    );
    // Null here means that the change was accepted but the reply carried no device.
    return isRecord(reply.device) ? normalizeStoreDevice(reply.device) : null;
  },

  async removeDevice(storeId: string, deviceId: string): Promise<void> {
    const reply = await ifOffered('delete', () => apiClient.delete(device(storeId, deviceId)));
    if (reply) await removeCachedDevice(storeId, deviceId);
  },

  getDevicePolicy: (storeId: string): Promise<DevicePolicy> =>
    signedIn(() => apiClient.get(`${devices(storeId)}/policy`)),

  updateDevicePolicy(
    storeId: string,
    change: { unrestrictedRoleKeys?: string[]; mode?: string },
  ): Promise<DevicePolicy> {
    // An empty mode becomes undefined, so it is not sent as a value. An empty array of role keys
    // is kept, since it is a real choice: no role is unrestricted.
    const body = { unrestricted_role_keys: change.unrestrictedRoleKeys, mode: change.mode || undefined };
    return signedIn(() => apiClient.patch(`${devices(storeId)}/policy`, body));
  },

  /** Returns how many automatically labelled, long unseen devices were removed. */
  async cleanupAutoDevices(storeId: string, scope = 'store'): Promise<number> {
    const reply = await signedIn(() => apiClient.post(`${devices(storeId)}/cleanup-auto`, { scope }));
    // A reply without a count is reported as 0.
    return firstNumber(asRecord(reply).deleted) ?? 0;
  },

  generateReclaimCode: (storeId: string, deviceId: string): Promise<{ code: string; expires_at: string }> =>
    signedIn(() => apiClient.post(`${device(storeId, deviceId)}/generate-code`, {})),
};
