import { router } from '#platform/navigation.ts';
import { rememberDeviceBlocked } from '#services/auth/devices/device-authorization.ts';
import { noteDeviceSyncDenial } from '#services/outbox/device-pause.ts';
import { activeStoreId, markDeviceBlocked } from '#state/auth-store.ts';

/** The cloud has refused this device: automatic syncs stop, and a blocked device is sent to its own screen. */
export function handleDeviceSyncDenial(reason: string): void {
  noteDeviceSyncDenial(reason);
  if (reason !== 'device_blocked') return;
  markDeviceBlocked();
  const storeId = activeStoreId();
  if (!storeId) return;
  void rememberDeviceBlocked(storeId);
  router.replace(`/(auth)/device-auth?storeId=${encodeURIComponent(storeId)}`);
}
