import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { normalizeStoreTargets } from '#lib/trade/people/store-targets.ts';
import { firstText, isFlagOn } from '#lib/values.ts';
import { type SelectedStore, useAuthStore } from '#state/auth-store.ts';

export const toSelectedStore = (row: Row<'stores'>): SelectedStore => ({
  ...row,
  target: normalizeStoreTargets(row.target),
  is_active: isFlagOn(row.is_active),
});

/** The outlet's local row, in the form that the auth store holds. */
export async function loadSelectedStore(storeId: string, db?: LocalDb): Promise<SelectedStore | null> {
  const row = await getRow('stores', storeId, db);
  return row && toSelectedStore(row);
}

/** The business that an outlet belongs to. An outlet that was just made stands in the session before its row is here. */
export async function resolveMerchantId(storeId: string | null | undefined, db?: LocalDb): Promise<string | null> {
  if (!storeId) return null;
  const row = await attempt('[product-media] resolveMerchantId failed', () => getRow('stores', storeId, db));
  const { selectedStore } = useAuthStore.getState();
  return firstText(row?.merchant_id, selectedStore?.id === storeId && selectedStore.merchant_id);
}
