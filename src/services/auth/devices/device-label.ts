import { UserError } from '#lib/user-error.ts';
import { saveDeviceLabel } from '#platform/device-identity.ts';
import { isOnline } from '#platform/network.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { deviceService } from './device-service.ts';

/** The open outlet is told at once. The fingerprint stays, and with it any block. */
export async function labelThisDevice(label: string): Promise<void> {
  const storeId = activeStoreId();
  if (storeId && !(await isOnline())) throw new UserError('Connect to the internet to name this device.');
  await (storeId ? deviceService.registerCurrentDevice(storeId, label) : saveDeviceLabel(label));
}
