/*
 * Searches customers in the local database and gives each found row its current balance. A change
 * of store, viewer, text or limit runs the search again, and its rows then pass through a second
 * query that reads the balances by id. Paging asks for a longer list from the start, not for the
 * next slice.
 */
import { useMemo, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { getCustomerBalanceSnapshots, quickSearch } from '#services/customers/customer-list.ts';
import type { Customer } from '#services/customers/types.ts';
import { useAuthStore } from '#state/auth-store.ts';

const PAGE_SIZE = 50;

/** Balances update live, but the rows keep their order, or a tap could land on the wrong customer. */
function useLiveBalances(customers: Customer[] | undefined): Customer[] | undefined {
  // Before the first answer there are no customers, so this asks for an empty list of ids.
  const { data, loading } = useLocalQuery(
    (db) => getCustomerBalanceSnapshots(customers?.map(({ id }) => id) ?? [], db),
    [customers],
  );
  return useMemo(() => {
    // Until the snapshots are in, the rows show the balances that the search itself found.
    if (loading || !data) return customers;
    const snapshots = new Map(data.map((snapshot) => [snapshot.id, snapshot]));
    // A customer without a snapshot keeps its own values, since spreading undefined adds nothing.
    return customers?.map((customer) => ({ ...customer, ...snapshots.get(customer.id) }));
  }, [customers, data, loading]);
}

/** The customers that the signed-in user may sell to. `rows` keeps the last answer while `searching`. */
export function useCustomerSearch(storeId: string, text: string, excludeDefault: boolean) {
  const viewerUserId = useAuthStore((state) => state.user?.id);
  const [shown, setShown] = useState({ text, limit: PAGE_SIZE });
  // The limit belongs to the text it was raised for: 100 rows for "an" fall back to 50 as soon as
  // the text is "ana", with no effect to reset it.
  const limit = shown.text === text ? shown.limit : PAGE_SIZE;

  const { data, loading, error } = useLocalQuery(
    async (db) => {
      const ownerBook = isSalesRepJob(await getStoreMembershipRole(storeId, viewerUserId, db)) ? 'book' : 'all';
      const found = await quickSearch(storeId, text, { ownerBook, viewerUserId }, limit, db);
      // Counted before the default customer is dropped: 50 found and 49 shown still means there
      // may be more.
      return { rows: found.filter((row) => !(excludeDefault && row.is_default)), hasMore: found.length === limit };
    },
    [storeId, viewerUserId, text, limit, excludeDefault],
  );
  return {
    rows: useLiveBalances(data?.rows),
    searching: loading,
    failed: error !== null,
    loadMore() {
      if (data?.hasMore && !loading) setShown({ text, limit: limit + PAGE_SIZE });
    },
  };
}
