/*
 * Pages a product list by raising one limit and reading again from the start, while the last page
 * for the same filter stays in view.
 */
import { useState } from 'react';
import { type CloudResult, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import type { CloudQuery } from '#services/cloud/query.ts';

const PAGE_SIZE = 200;

/** The first products of a list. `showMore` reads on, while those that are there stay in view. */
export function useProductPages<Filter extends object, Page extends { products: readonly unknown[]; total: number }>(
  query: CloudQuery<Filter & { limit: number }, Page>,
  filter: Filter,
): CloudResult<Page> & { loadingMore: boolean; showMore(): void } {
  const key = JSON.stringify(filter);
  const [asked, setAsked] = useState({ key, limit: PAGE_SIZE });
  // A changed filter starts at 200 again in the same render, with no effect to reset it.
  const limit = asked.key === key ? asked.limit : PAGE_SIZE;
  const result = useCloudQuery(query, { ...filter, limit });
  const [shown, setShown] = useState<{ key: string; page: Page }>();
  // React allows setting state during render if a condition ends it; here the stored page then
  // equals result.data.
  if (result.data && result.data !== shown?.page) setShown({ key, page: result.data });

  const data = result.data ?? (shown?.key === key ? shown.page : undefined);
  return {
    ...result,
    data,
    loading: result.loading && !data,
    loadingMore: result.loading && data !== undefined,
    showMore() {
      // With 200 of 450 loaded the limit becomes 400. While no data is there for the current
      // limit, further calls do nothing.
      if (result.data && result.data.products.length < result.data.total) setAsked({ key, limit: limit + PAGE_SIZE });
    },
  };
}
