import { attempt } from '#lib/attempt.ts';
import { knownCurrency } from '#lib/money.ts';
import { isOnline } from '#platform/network.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { listCachedStores } from '#services/outlets/directory.ts';
import { useAuthStore } from '#state/auth-store.ts';

export interface UserOutlet {
  id: string;
  name: string;
  merchantId: string | null;
  currencyCode: string | null;
  role: string;
}

let lastListed: { userId?: string; outlets: UserOutlet[] } | undefined;

/**
 * The user's outlets in all their businesses: the cloud's list, else its last one, else those saved on the device.
 * The device knows only what it has downloaded: going by that alone, a lost network would take the workspace to
 * another business, or to none, from under a half-filled form. Rejects only when the cloud fails and none is known:
 * that must not pass for a business without outlets.
 */
export async function listUserOutlets(): Promise<UserOutlet[]> {
  const userId = useAuthStore.getState().user?.id;
  const asked = (await isOnline()) ? getUserStores() : null;
  const listed = await attempt('[MerchantShell] Failed to list the outlets', () => asked);
  if (listed) lastListed = { userId, outlets: listed };
  const last = lastListed?.userId === userId && lastListed?.outlets;
  const known = last || (await listCachedStores());
  if (known.length === 0) await asked;
  return known.map(({ id, name, merchantId, currencyCode, role }) => {
    return { id, name, merchantId, currencyCode, role };
  });
}

/** In which a business reckons across its outlets. */
export const currencyOf = (outlets: readonly UserOutlet[], merchantId: string | null): string =>
  knownCurrency(outlets.find((outlet) => outlet.merchantId === merchantId && outlet.currencyCode)?.currencyCode);

export const loadMerchantChromeHints = async () => ({ outletCount: (await listUserOutlets()).length });
