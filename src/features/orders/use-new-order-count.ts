/*
 * Counts the orders not yet started and publishes the number for the attention badge. The count is
 * read from the local database for the viewer's scope, and is repeated on a timer and whenever the
 * window regains focus.
 */
import { useEffect } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useOrderViewer } from './use-order-viewer.ts';

const RECOUNT_MS = 5 * MINUTE_MS;

/** The orders in the viewer's queue that nobody has started on. A failed count keeps the last one. */
export function useNewOrders(): number | undefined {
  const { storeId, scope } = useOrderViewer();
  const { cashierId, includeUnassigned } = scope;
  // No store gives a definite 0, while undefined means that no count has arrived yet.
  const { data, reload } = useLocalQuery(
    async (db) => (storeId ? salesService.countNewFulfilmentQueueOrders(storeId, cashierId, includeUnassigned, db) : 0),
    [storeId, cashierId, includeUnassigned],
  );
  useEffect(() => {
    const timer = setInterval(reload, RECOUNT_MS);
    window.addEventListener('focus', reload);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', reload);
    };
  }, [reload]);
  return data;
}

export function useNewOrdersBadge(): void {
  const newOrders = useNewOrders();
  useEffect(() => {
    // Zero is written and clears the badge; undefined is skipped, so the former number stays until
    // a count is known.
    if (newOrders !== undefined) useAttentionStore.setState({ newOrders });
  }, [newOrders]);
}
