import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { normalizeStoreTargets } from '#lib/trade/store-targets.ts';
import { isFlagOn } from '#lib/values.ts';
import type { SelectedStore } from '#stores/auth-store.ts';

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
