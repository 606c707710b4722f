// Which reports an outlet offers: the cloud's answer, else its last one, else those that every device can reckon.
import * as v from 'valibot';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { OFFLINE_CORE_IDS, TILL_REPORTS } from '#lib/trade/till-reports.ts';
import { parseJson } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { keyValueStorage } from '#platform/storage.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { checked, flag, listOf, textOrNull } from '#services/cloud/reply.ts';
import { holdsPermission, REPORT_LOCKED_MESSAGE } from './report-rights.ts';

/**
 * Loose objects keep the keys not named here, so further fields of a report survive both the check
 * and the stored copy.
 */
export const CatalogReport = v.looseObject({
  id: v.string(),
  title: textOrNull,
  domain: textOrNull,
  permission: textOrNull,
  enabled: flag,
  reasons: listOf(v.looseObject({ code: textOrNull, message: textOrNull, lock: flag })),
});
export type CatalogReport = v.InferOutput<typeof CatalogReport>;

/**
 * `artifacts` must be an array, or the whole catalog is refused.
 */
const StoreCatalog = v.looseObject({ artifacts: v.array(CatalogReport), exclusions: listOf(CatalogReport) });
type StoreCatalog = v.InferOutput<typeof StoreCatalog>;

export type StoreReportCatalog = StoreCatalog & { source: 'network' | 'cache' | 'offline_core' };

export const REPORT_CATALOG_STORAGE_PREFIX = 'report-catalog:';

/**
 * One entry for each outlet: 's' gives 'report-catalog:s'.
 */
export const reportCatalogStorageKey = (storeId: string): string => REPORT_CATALOG_STORAGE_PREFIX + storeId;

type FetchOptions = { suppressPermissionDenied?: boolean };

/** Of the open outlet. */
export const fetchStoreReportCatalog = (options?: FetchOptions) =>
  checked(StoreCatalog, apiClient.get('/reports/catalog', undefined, options));

/**
 * The time and source come after the spread, so they win over fields of the same name in the
 * reply.
 */
export function writeCachedReportCatalog(storeId: string, catalog: StoreCatalog): StoreReportCatalog {
  const copy = { ...catalog, cached_at: nowIso(), source: 'network' as const };
  keyValueStorage.setJson(reportCatalogStorageKey(storeId), copy);
  return copy;
}

/**
 * The fetch takes no outlet, so `storeId` must be that of the open one, or its catalog is kept
 * under another's key. If the fetch fails, nothing is written and the former copy stays.
 */
export const refreshAndCacheReportCatalog = async (storeId: string, options?: FetchOptions) =>
  writeCachedReportCatalog(storeId, await fetchStoreReportCatalog(options));

/**
 * Text that does not fit the schema gives null, so the caller can fall back further. The stored
 * copy says 'network', hence `source` is set anew after the spread.
 */
export function parseCachedCatalog(text: string | null): StoreReportCatalog | null {
  const read = v.safeParse(StoreCatalog, parseJson(text));
  return read.success ? { ...read.output, source: 'cache' } : null;
}

export const readCachedReportCatalog = (storeId: string) =>
  parseCachedCatalog(keyValueStorage.getItem(reportCatalogStorageKey(storeId)));

/**
 * Without `can` no right is checked and every core report is enabled. With it, a report whose
 * permission is not held moves to `exclusions` with a locking reason, so each report stands in
 * exactly one of the two lists.
 */
export function buildOfflineCoreCatalog(storeId: string, can?: PermissionCheck): StoreReportCatalog {
  const reports = OFFLINE_CORE_IDS.map((id) => {
    const report = TILL_REPORTS[id];
    const enabled = !can || holdsPermission(can, report.permission);
    const reasons = enabled ? [] : [{ code: 'permission', message: REPORT_LOCKED_MESSAGE, lock: true }];
    return { id, ...report, offline_core: true, enabled, reasons };
  });
  // This catalog is not stored, so it never takes the place of a copy that came from the cloud.
  return {
    store_id: storeId,
    audiences: [],
    artifacts: reports.filter(({ enabled }) => enabled),
    exclusions: reports.filter(({ enabled }) => !enabled),
    version: 1,
    source: 'offline_core',
    cached_at: nowIso(),
  };
}

/**
 * `can` matters only for the last resort; a fetched or cached catalog is returned as it was read.
 */
export async function getReportCatalog(storeId: string, can?: PermissionCheck): Promise<StoreReportCatalog> {
  const refresh = () => refreshAndCacheReportCatalog(storeId);
  // Offline, no request is made. An online answer with no reports still counts, since only null or
  // undefined passes on to the cache.
  const fresh = (await isOnline()) ? await attempt('[report-catalog] network refresh failed', refresh) : null;
  return fresh ?? readCachedReportCatalog(storeId) ?? buildOfflineCoreCatalog(storeId, can);
}
