// Listings that have drifted from the cloud's are fetched again; products that the device lacks need a download.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { sharedDb, withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { LOCAL_REQUIRED_COLUMNS } from '#db/schema/shape.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { parseTimeMs } from '#lib/time.ts';
import { asRecord, asRecords, isFlagOn } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { catalogDownloadKey } from '#services/catalog/catalog-keys.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { getBootstrapMetadata } from '#services/cloud/bootstrap-metadata.ts';
import { invalidateBootstrapFreshness } from '#services/cloud/store-protocol.ts';
import { useCartStore } from '#state/cart-store.ts';
import { APPLIERS } from '../apply/tables/index.ts';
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

/** The repairs that have added a column or a table that the cloud fills. */
const ADDED_IDS = [...APPLIERS.keys()].flatMap((table) =>
  ['table', ...(LOCAL_REQUIRED_COLUMNS[table] ?? [])].map((what) => `repair.${table}.${what}`),
);

const LAST_ADDED = `SELECT max(applied_at) AS at FROM schema_repairs WHERE id IN ${SQL_LIST}`;

const fetchedForKey = (storeId: string): string => `local_integrity:columns_fetched:${storeId}`;

/**
 * When an update has added columns of which the device has nothing yet: the build before it had left out of the feed what it
 * had no column for, and the feed brings no row twice.
 */
async function findEmptyColumns(storeId: string): Promise<string | null> {
  const downloadedMs = parseTimeMs((await getBootstrapMetadata(storeId))?.downloadedAt);
  const at = (await sharedDb.first<{ at: string | null }>(LAST_ADDED, [listOf(ADDED_IDS)]))?.at ?? null;
  if (downloadedMs === null || (parseTimeMs(at) ?? 0) <= downloadedMs) return null;
  // The clock may have been set back since.
  return at === (await getAppState(fetchedForKey(storeId))) ? null : at;
}

/** Never in the middle of a sale, which the import would hold up. A download that fails is tried again later. */
export async function downloadWhatIsMissing(storeId: string): Promise<void> {
  const triedKey = `local_integrity:last_catalog_download:${storeId}`;
  if (useCartStore.getState().items.length > 0) return;
  const emptySince = await findEmptyColumns(storeId);
  if (!emptySince && !(await getAppState(catalogDownloadKey(storeId)))) return;
  if (!(await isOnline()) || (await isThrottled(triedKey))) return;
  await stamp(triedKey);
  await invalidateBootstrapFreshness(storeId);
  await downloadAndBootstrapStore(storeId, { force: true, skipCatchUp: true, reason: 'catalog-switch' });
  if (emptySince) await setAppState(fetchedForKey(storeId), emptySince);
  await deleteAppState([catalogDownloadKey(storeId), triedKey]);
}
