import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { listCachedStores } from '#services/outlets/directory.ts';

export interface UserOutlet {
  id: string;
  name: string;
  merchantId: string | null;
}

/** The user's outlets in all their businesses: the cloud's list, else those saved on the device. Never rejects. */
export async function listUserOutlets(): Promise<UserOutlet[]> {
  const listed = (await isOnline()) && (await attempt('[MerchantShell] Failed to list the outlets', getUserStores));
  return (listed || (await listCachedStores())).map(({ id, name, merchantId }) => ({ id, name, merchantId }));
}

export const loadMerchantChromeHints = async () => ({ outletCount: (await listUserOutlets()).length });
