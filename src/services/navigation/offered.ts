// Offered to callers to come: the outlet and the job that a user works in.
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { secureStorage } from '#platform/secure-storage.ts';

type Text = string | null | undefined;

export const TILL_ROLES: readonly string[] = ['cashier', 'storekeeper'];

export const isTillRole = (role: Text): boolean => TILL_ROLES.includes(role ?? '');

export const groupStoresByMerchant = <Store extends { merchantId?: Text }>(stores: readonly Store[]) =>
  Map.groupBy(stores, (store) => store.merchantId || null);

export const resolveWorkspaceJobRole = (memberRole: Text, membershipRole: Text): string | null =>
  firstText(memberRole?.trim(), membershipRole?.trim());

const FAILED = '[ActiveOutlet] Lookup failed';

/** The outlet to name in the chrome, also where the open one is not at hand. */
export async function resolveActiveOutletDisplay(
  store?: { id?: string | null; name?: string | null } | null,
): Promise<{ id: string | null; name: string }> {
  const id = store?.id || (await attempt(FAILED, () => secureStorage.getCurrentStoreId()));
  if (!id) return { id: null, name: 'No store selected' };
  const named = store?.id ? store : await attempt(FAILED, () => getRow('stores', id));
  return { id, name: named?.name?.trim() || 'This outlet' };
}
