// Which of the business's catalogs an outlet sells from. Every page of the feed says it.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { catalogDownloadKey, storeCatalogNameKey } from '#services/catalog/catalog-keys.ts';

/** Writes only what differs. True when the outlet has changed its catalog. */
async function applyStoreCatalogSnapshot(storeId: string, catalogId: string | null, name: string | null) {
  const store = await getRow('stores', storeId);
  // With no local row for the outlet there is nothing to switch, and no key is written.
  if (!store) return false;
  const nameKey = storeCatalogNameKey(storeId);
  const switched = store.catalog_id !== catalogId;
  // A new name counts only together with a catalog, so a page that leaves the name out does not
  // set off a write by itself.
  const renamed = catalogId && name && name !== (await getAppState(nameKey));
  if (!switched && !renamed) return false;

  await withDbTransaction(
    async (db) => {
      await updateRow('stores', storeId, { catalog_id: catalogId }, db);
      if (!catalogId) await deleteAppState(nameKey, db);
      else if (name) await setAppState(nameKey, name, db);
      // Committed together with the new catalog id. The next page finds the id already equal and
      // reports no switch, so after a failed download this key is what still records that one is
      // due.
      if (switched) await setAppState(catalogDownloadKey(storeId), '1', db);
    },
    { source: 'background-sync', reason: 'pull:store-catalog' },
  );
  return switched;
}

export async function applyStoreCatalogFromPull(block: unknown): Promise<void> {
  const { store_id, catalog_id, catalog_name } = asRecord(block);
  const storeId = firstText(store_id);
  if (!storeId) return;
  try {
    const switched = await applyStoreCatalogSnapshot(storeId, firstText(catalog_id), firstText(catalog_name));
    if (!switched) return;
    const { refreshCatalogFromServer } = await import('../healers/catalog-refresh.ts');
    // Awaited inside the try: a download that fails is logged like a failed write, and the caller
    // never sees a rejection.
    await refreshCatalogFromServer(storeId, { force: true });
  } catch (error) {
    console.warn('[backgroundSync] Store catalog snapshot was not applied', error);
  }
}
