// Offered to callers to come: what a phone app says of its updates.
import { getNativePlatform } from '#platform/native.ts';
import { APP_VERSION } from '#platform/version.ts';
import { enabledClient, isUpdatesEnabled } from './over-the-air.ts';

/**
 * Outside a phone app there is no platform object, so the `?? {}` leaves the defaults standing: no
 * emergency launch and a null manifest.
 */
export function getCurrentUpdateInfo() {
  const { isEmergencyLaunch = false, manifest = null } = getNativePlatform()?.overTheAir ?? {};
  return { isAvailable: isUpdatesEnabled(), currentVersion: APP_VERSION, isEmergencyLaunch, manifest };
}

export function getUpdateStatusMessage(): string {
  const client = enabledClient();
  // Also the answer for a client that is there but disabled, since `enabledClient` gives null for
  // both.
  if (!client) return 'Running in development mode';
  return client.isEmergencyLaunch
    ? 'Emergency launch mode - Updates unavailable'
    : `Version ${APP_VERSION} - Up to date`;
}
