/*
 * Reads the counts of all given catalogs in one query, and returns a function that words the count
 * of a single one.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { catalogCountsQuery } from '#services/merchant/outlet-config/queries.ts';
import { formatCatalogProductCount } from '#services/merchant/outlet-wizard/options.ts';

/** Answers how to word a catalog's product count. */
export function useCatalogCounts(merchantId: string, catalogs: readonly { id: string }[]) {
  const counts = useCloudQuery(catalogCountsQuery, { merchantId, catalogIds: catalogs.map(({ id }) => id) });
  return (catalogId: string): string => {
    // Tested by type further down, so that a count of 0 is worded as a count and not taken for a
    // missing one.
    const count = counts.data?.[catalogId];
    if (typeof count === 'number') return formatCatalogProductCount(count);
    // Without a number, the wording depends on whether the query is still loading.
    return counts.loading ? 'Counting products…' : 'Count unavailable';
  };
}
