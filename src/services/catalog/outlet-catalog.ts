// An outlet sells from at most one of its business's catalogs.
import { getAppState, setAppState } from '#db/app-state.ts';
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { firstText } from '#lib/values.ts';
import { type CatalogOutlet, listMerchantCatalogs, type MerchantCatalog } from '../cloud/business/catalogs.ts';
import { storeCatalogNameKey } from './catalog-keys.ts';

type Text = string | null | undefined;

export const NO_STORE_CATALOG_HEADER = 'This store has no catalog.';
export const NO_CATALOG_LABEL = 'No catalog';
export const STORE_HAS_NO_CATALOG_MESSAGE = 'This store has no catalog yet. Ask your owner or manager to set one up.';

/**
 * Fixes the text for "no catalog" and returns the formatter. The id decides, not the name: an id
 * with "Main" gives "Catalog: Main", an id alone gives "Catalog", and a name without an id gives
 * the text for none.
 */
const labelOr = (none: string) => (catalogId: Text, name?: Text) => {
  if (!firstText(catalogId)) return none;
  return firstText(name) ? `Catalog: ${firstText(name)}` : 'Catalog';
};

export const formatOutletCatalogHeader = labelOr(NO_STORE_CATALOG_HEADER);
export const productCatalogLabel = labelOr(NO_CATALOG_LABEL);

/**
 * The marked default wins, then the code "main", then the name "main" in any case, then the first
 * of the list. Null only for an empty list, so the order of the list matters when nothing else
 * decides.
 */
export const pickDefaultCatalog = <Catalog extends Pick<MerchantCatalog, 'name' | 'code' | 'is_default'>>(
  catalogs: readonly Catalog[],
): Catalog | null =>
  catalogs.find(({ is_default }) => is_default) ??
  catalogs.find(({ code }) => code?.toLowerCase() === 'main') ??
  catalogs.find(({ name }) => name.toLowerCase() === 'main') ??
  catalogs[0] ??
  null;

/** None without a business, and when the cloud cannot be asked. */
export const catalogsOrNone = async (merchantId: Text): Promise<MerchantCatalog[]> =>
  (merchantId && (await attempt('[catalog] Could not list the catalogs:', () => listMerchantCatalogs(merchantId)))) ||
  [];

/** The cloud is asked for the name once; after that sync keeps it current. */
export async function resolveOutletCatalogHeader(storeId: string, db?: LocalDb): Promise<string> {
  const store = await getRow('stores', storeId, db);
  const catalogId = firstText(store?.catalog_id);
  // The saved name is read first, so a header that was resolved before needs no network.
  let name = firstText(await getAppState(storeCatalogNameKey(storeId), db));
  // Without a catalog there is no name to ask for, and the cloud is left alone.
  if (catalogId && !name) {
    const catalogs = await catalogsOrNone(firstText(store?.merchant_id));
    // Stays empty when the cloud could not be asked or does not list this catalog. Nothing is kept
    // then, so the next call asks again, and the header reads just "Catalog".
    name = firstText(catalogs.find(({ id }) => id === catalogId)?.name);
    const keep = async () => name && setAppState(storeCatalogNameKey(storeId), name, db);
    // Failing to save the name costs only another request later; the header is still returned.
    await attempt('[catalog] Could not keep the name:', keep);
  }
  return formatOutletCatalogHeader(catalogId, name);
}

/**
 * An outlet that is unknown or has no catalog gives an empty `catalogId`, which
 * `listOutletsSharingCatalog` takes as nothing to look for.
 */
export async function readOutletCatalog(storeId: string, db?: LocalDb) {
  const store = await getRow('stores', storeId, db);
  return { catalogId: firstText(store?.catalog_id) ?? '', merchantId: firstText(store?.merchant_id) };
}

interface Choice {
  merchantId: string | null;
  storeId: string | null;
  /** By default the outlet's own. */
  catalogId: string | null;
}

/** The other outlets that can list a product of the catalog. Without a network those that the device knows. */
export async function listOutletsSharingCatalog({ merchantId, storeId, catalogId }: Choice): Promise<CatalogOutlet[]> {
  // Only null falls back to the outlet's own catalog. An empty string counts as a choice and ends
  // in an empty list.
  const wanted = catalogId ?? (storeId && (await readOutletCatalog(storeId)).catalogId);
  if (!wanted) return [];
  const catalog = (await catalogsOrNone(merchantId)).find(({ id }) => id === wanted);
  const sql = 'SELECT id, name FROM stores WHERE catalog_id = ? AND deleted_at IS NULL ORDER BY name';
  // The device's own list is used when the catalog was not found in the cloud's answer, which
  // covers a failed request. An empty `assigned_stores` is an answer and stays empty.
  const outlets = catalog?.assigned_stores ?? (await withLocalDb((db) => db.all<CatalogOutlet>(sql, [wanted])));
  // The cloud and the device both include the asking outlet, so it is taken out here for either
  // source.
  return outlets.filter(({ id }) => id !== storeId);
}
