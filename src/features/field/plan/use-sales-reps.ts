import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { listSalesReps } from '#services/customers/books/cover-reads.ts';

export const useSalesReps = (storeId: string) =>
  useLocalQuery(
    ['store_members', 'users'],
    async () => (await listSalesReps(storeId)).map(({ userId, displayName }) => ({ id: userId, label: displayName })),
    [storeId],
  );
