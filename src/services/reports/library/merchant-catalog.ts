// Which reports a business offers at each of its outlets, folded into one list.
import * as v from 'valibot';
import { attemptSync } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { firstText, parseJson } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';
import { CatalogReport } from '../catalog.ts';

const Reports = v.array(CatalogReport);

/**
 * Both the network reply and the saved copy are checked against this schema, so tightening a field
 * also makes older saved copies unreadable. Being loose, it lets fields that are not named here
 * through, and they are saved along with the rest.
 */
const Catalog = v.looseObject({
  outlets: v.array(
    v.looseObject({
      store_id: textOrNull,
      store_name: textOrNull,
      audiences: v.array(v.string()),
      artifacts: Reports,
      exclusions: Reports,
      resolved_artifacts: v.nullish(Reports),
    }),
  ),
  resolved_artifacts: v.nullish(Reports),
  cached_at: textOrNull,
});
type Catalog = v.InferOutput<typeof Catalog>;

export type MerchantReportCatalog = Catalog & { source: 'network' | 'cache' };

export const MERCHANT_REPORT_CATALOG_STORAGE_PREFIX = 'merchant-report-catalog:';

export const merchantReportCatalogStorageKey = (merchantId: string): string =>
  MERCHANT_REPORT_CATALOG_STORAGE_PREFIX + merchantId;

export function writeCachedMerchantReportCatalog(merchantId: string, catalog: Catalog): MerchantReportCatalog {
  // The new cached_at comes after the spread, so it replaces any value the reply carried. The
  // source is saved as 'network' too, which is why the parser below has to overwrite it.
  const copy = { ...catalog, cached_at: nowIso(), source: 'network' as const };
  attemptSync('[report-catalog] saving the copy', () =>
    keyValueStorage.setJson(merchantReportCatalogStorageKey(merchantId), copy),
  );
  return copy;
}

/**
 * A text that does not fit the schema gives null instead of an exception, so callers treat it as
 * having no copy. The source is set last because the saved object already holds one.
 */
export function parseCachedMerchantReportCatalog(text: string | null): MerchantReportCatalog | null {
  const read = v.safeParse(Catalog, parseJson(text));
  return read.success ? { ...read.output, source: 'cache' } : null;
}

export const readCachedMerchantReportCatalog = (merchantId: string) =>
  parseCachedMerchantReportCatalog(keyValueStorage.getItem(merchantReportCatalogStorageKey(merchantId)));

export const fetchMerchantReportCatalog = async (merchantId: string) =>
  writeCachedMerchantReportCatalog(
    merchantId,
    await checked(Catalog, apiClient.get(apiPath`/merchants/${merchantId}/reports/catalog`)),
  );

/**
 * The network is tried first on each call, and the saved copy serves only when that attempt
 * throws. Its cached_at is not checked here, so a copy of any age is returned. With no readable
 * copy, the first error reaches the caller.
 */
export async function getMerchantReportCatalog(merchantId: string): Promise<MerchantReportCatalog> {
  try {
    return await fetchMerchantReportCatalog(merchantId);
  } catch (error) {
    const copy = readCachedMerchantReportCatalog(merchantId);
    if (copy) return copy;
    throw error;
  }
}

type Reason = CatalogReport['reasons'][number];

export type Availability = 'available_all' | 'available_some' | 'permission_locked' | 'not_applicable' | 'disabled';

/**
 * Its code is neither 'permission' nor 'auto_rule' and it holds no lock, so an outlet with this
 * reason alone counts as 'disabled'.
 */
const NOT_RESOLVED: Reason = {
  code: 'not_resolved',
  message: 'This report was not resolved for the outlet.',
  lock: false,
};

const outletNameOf = (outlet: { store_name: string | null }): string =>
  firstText(outlet.store_name) ?? 'Unnamed outlet';

/** An id is looked up from the front, so an exclusion never hides a report that is offered. */
const reportsAt = (outlet: Catalog['outlets'][number]): CatalogReport[] =>
  outlet.resolved_artifacts ?? [
    ...outlet.artifacts,
    ...outlet.exclusions.map((report) => ({ ...report, enabled: false })),
  ];

/**
 * The order of the checks decides: one enabled outlet outweighs every reason, and a permission or
 * lock outweighs an automatic rule. Two outlets that are off, one for 'auto_rule' and one for
 * 'permission', give 'permission_locked'. With no outlets, some() is false, so the result cannot
 * be 'available_all'.
 */
function availabilityOf(statuses: { enabled: boolean }[], reasons: Reason[]): Availability {
  if (statuses.some(({ enabled }) => enabled))
    return statuses.every(({ enabled }) => enabled) ? 'available_all' : 'available_some';
  if (reasons.some(({ code, lock }) => code === 'permission' || lock)) return 'permission_locked';
  return reasons.some(({ code }) => code === 'auto_rule') ? 'not_applicable' : 'disabled';
}

export type LibraryReport = ReturnType<typeof aggregateCcReportArtifacts>[number];

export function aggregateCcReportArtifacts(catalog: Catalog | null | undefined) {
  const outlets = (catalog?.outlets ?? []).map((outlet) => ({ outlet, reports: reportsAt(outlet) }));
  // Mentions for the whole business come first, so they set the order of the list and are
  // preferred for the description. They add no outlet status, since those are read from each
  // outlet's own reports.
  const all = [...(catalog?.resolved_artifacts ?? []), ...outlets.flatMap(({ reports }) => reports)];
  return [...Map.groupBy(all, ({ id }) => id)].flatMap(([id, mentions]) => {
    if (!mentions.some(({ surfaces }) => Array.isArray(surfaces) && surfaces.includes('cc'))) return [];
    const outlet_statuses = outlets.map(({ outlet, reports }) => {
      const report = reports.find((each) => each.id === id);
      const enabled = report?.enabled === true;
      // An enabled report may have an empty list of reasons, but an outlet where it is off gets at
      // least one.
      const reasons = report && (enabled || report.reasons.length > 0) ? report.reasons : [NOT_RESOLVED];
      return { store_id: outlet.store_id ?? '', store_name: outletNameOf(outlet), enabled, reasons };
    });
    const reasons = outlet_statuses.flatMap((status) => status.reasons);
    // The lock is not part of the key, so of two reasons that differ only there the first is kept.
    // Availability is therefore worked out from the full list, where no lock is lost.
    const alike = Map.groupBy(reasons, ({ code, rule, message, permission }) =>
      [code, rule, message, permission].join('\n'),
    );
    const included_store_ids = outlet_statuses.flatMap(({ enabled, store_id }) =>
      enabled && store_id ? store_id : [],
    );
    // The spread supplies the descriptive fields, from the first mention with a domain if there is
    // one. The fields after it must stay after it, or one mention's enabled and reasons would
    // replace the combined ones.
    return {
      ...((mentions.find(({ domain }) => domain) ?? mentions[0]) as CatalogReport),
      enabled: included_store_ids.length > 0,
      reasons: [...alike.values()].flatMap((same) => same.slice(0, 1)),
      availability: availabilityOf(outlet_statuses, reasons),
      included_count: included_store_ids.length,
      total_count: outlets.length,
      included_store_ids,
      outlet_statuses,
    };
  });
}

export const ccAvailabilityLabel = (
  entry: Pick<LibraryReport, 'availability' | 'included_count' | 'total_count'>,
): string =>
  ({
    available_all: `All ${entry.total_count} outlets`,
    available_some: `${entry.included_count} of ${entry.total_count} outlets`,
    permission_locked: 'Permission required',
    not_applicable: 'Not applicable yet',
    disabled: 'Unavailable',
  })[entry.availability];

/**
 * Reasons with different codes can share a message, and the set shows it once. If no message has
 * text, the join gives an empty string and the general sentence takes over.
 */
export function ccUnavailableReason({ enabled, reasons }: Pick<LibraryReport, 'enabled' | 'reasons'>): string | null {
  if (enabled) return null;
  const messages = new Set(reasons.flatMap(({ message }) => firstText(message) ?? []));
  return [...messages].join(' ') || 'This report is unavailable for every outlet.';
}
