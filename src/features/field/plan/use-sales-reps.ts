/*
 * Reads a store's Sales Reps from the local database as the id and label pairs that choices need.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { listSalesReps } from '#services/customers/books/cover-reads.ts';

export const useSalesReps = (storeId: string) =>
  useLocalQuery(
    async (db) =>
      (await listSalesReps(storeId, db)).map(({ userId, displayName }) => ({ id: userId, label: displayName })),
    [storeId],
  );
