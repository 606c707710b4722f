/*
 * Recognises from an error or a status that the server has turned this device away, so that
 * callers need not know where the reason sits.
 */
import { asRecord, firstText, isRecord } from '#lib/values.ts';
import type { DeviceAuthStatus } from '#state/auth-store.ts';

export const BLOCKED_DEVICE_MESSAGE = 'This phone was blocked. Ask the owner.';

/** Why the server will not sync with this device ("device_blocked", "device_pending", …); null for any other error. */
export function deviceDenialReason(error: unknown): string | null {
  if (!isRecord(error) || error.statusCode !== 403) return null;
  // The error's own reason goes before the payload's. "cannot_block_current_device" lacks the
  // prefix and so gives null.
  const reason = firstText(error.reason, asRecord(error.payload).reason);
  return reason?.startsWith('device_') ? reason : null;
}

export const isDeviceBlocked = (error: unknown): boolean => deviceDenialReason(error) === 'device_blocked';

export const isTerminalDeviceSyncDenial = (error: unknown): boolean => deviceDenialReason(error) !== null;

/**
 * Either field alone is enough; a null or undefined device is not blocked.
 */
export const deviceAuthRequiresWall = (
  device: Pick<DeviceAuthStatus, 'reason' | 'status'> | null | undefined,
): boolean => device?.reason === 'device_blocked' || device?.status === 'blocked';
