// Listings that have drifted from the cloud's are fetched again; products that the device lacks need a download.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { sharedDb, withLocalDb } from '#db/connection.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { asRecord, asRecords, isFlagOn } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { catalogDownloadKey } from '#services/catalog/catalog-keys.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { invalidateBootstrapFreshness } from '#services/cloud/store-protocol.ts';
import { useCartStore } from '#state/cart-store.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { detectServerCatalogDrift } from './catalog-drift.ts';
import { applyCatalogListingEnvelope, readProtectedProductIds } from './catalog-envelope.ts';
import { membershipIdDigest } from './digests.ts';
import { isThrottled, type RefreshOptions, type RefreshOutcome, skipped, stamp } from './refresh.ts';

const STAMP_KEY = 'local_integrity:last_server_catalog_refresh';

interface CatalogRefreshOptions extends RefreshOptions {
  fetchEnvelope?(storeId: string): Promise<unknown>;
}

type CatalogRefreshOutcome = RefreshOutcome & { missingProductIds?: string[]; needsBootstrap?: true };

async function requestEnvelope(storeId: string): Promise<unknown> {
  const path = withQuery('/products', { store_id: storeId, envelope: 1 });
  return asRecord(await apiClient.get(path, { 'X-Store-Id': storeId }, { skipSessionInvalidation: true })).data;
}

/** Once for each set of products: a listing whose product no download brings must not cost one after the other. */
async function askForDownload(storeId: string, productIds: string[]): Promise<void> {
  const [key, digest] = [`local_integrity:missing_products:${storeId}`, membershipIdDigest(productIds)];
  if (productIds.length === 0) return deleteAppState(key);
  if ((await getAppState(key)) === digest) return;
  await setAppState(catalogDownloadKey(storeId), '1');
  await setAppState(key, digest);
}

export async function refreshCatalogFromServer(
  storeId: string,
  { serverCounts, force, reading = withLocalDb, fetchEnvelope = requestEnvelope }: CatalogRefreshOptions = {},
): Promise<CatalogRefreshOutcome> {
  if (!storeId) return skipped('no_store');
  if (!(await isOnline())) return skipped('offline');
  const drift = force ? null : await reading((db) => detectServerCatalogDrift(db, storeId, serverCounts));
  if (drift && !drift.serverCountMismatch && !drift.serverDigestMismatch) return skipped('no_drift');
  if (!force && (await isThrottled(STAMP_KEY))) return skipped('throttled');

  const unsentBefore = await readProtectedProductIds(sharedDb, storeId);
  const envelope = asRecord(await fetchEnvelope(storeId));
  if (envelope.complete !== true || !envelope.as_of) return skipped('incomplete_envelope');
  const { applied, missingProductIds } = await withDbTransaction(
    async (db) => {
      const protectedProductIds = [...unsentBefore, ...(await readProtectedProductIds(db, storeId))];
      return applyCatalogListingEnvelope(db, storeId, envelope, { protectedProductIds });
    },
    { source: 'background-sync', reason: 'catalog-refresh' },
  );
  await stamp(STAMP_KEY);
  const listings = asRecords(envelope.listings);
  const facts = { storeId, applied, listings: listings.length, complete: true, asOf: envelope.as_of, drift };
  console.info('[serverCatalogRefresh] Applied catalog listing envelope', facts);

  const onSale = new Set(listings.filter((row) => isFlagOn(row.is_active ?? 1)).map((row) => row.product_id ?? row.id));
  await askForDownload(
    storeId,
    missingProductIds.filter((id) => onSale.has(id)),
  );
  return { applied, skipped: false, ...(missingProductIds.length > 0 && { missingProductIds, needsBootstrap: true }) };
}

/** Never in the middle of a sale, which the import would hold up. A download that fails is tried again later. */
export async function downloadMissingCatalog(storeId: string): Promise<void> {
  const triedKey = `local_integrity:last_catalog_download:${storeId}`;
  if (!(await getAppState(catalogDownloadKey(storeId))) || useCartStore.getState().items.length > 0) return;
  if (!(await isOnline()) || (await isThrottled(triedKey))) return;
  await stamp(triedKey);
  await invalidateBootstrapFreshness(storeId);
  await downloadAndBootstrapStore(storeId, { force: true, skipCatchUp: true, reason: 'catalog-switch' });
  await deleteAppState([catalogDownloadKey(storeId), triedKey]);
}
