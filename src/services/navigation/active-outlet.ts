import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { secureStorage } from '#platform/secure-storage.ts';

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
