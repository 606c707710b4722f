import { cloudQuery } from '../cloud/query.ts';
import { getIsolationBalances } from './isolation.ts';

export const isolationQuery = cloudQuery({
  name: 'warehouse/isolation',
  fetch: ({ storeId }: { storeId: string }, signal) => getIsolationBalances(storeId, signal),
});
