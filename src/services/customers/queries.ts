import { cloudQuery } from '#services/cloud/query.ts';
import { listAssignmentCustomers, listAssignmentHistory } from './books/assignment.ts';
import { listSalesReps } from './books/cover-reads.ts';
import { ALL_ROWS } from './books/rows.ts';
import { listCustomerDeleteRecommendations } from './delete-recommendations.ts';

export const assignmentHistoryQuery = cloudQuery({
  name: 'customers/assignment-history',
  fetch: async ({ storeId }: { storeId: string }) =>
    listAssignmentHistory(
      storeId,
      await listAssignmentCustomers(storeId, { kind: 'all' }, ALL_ROWS),
      await listSalesReps(storeId),
    ),
});

export const deleteRecommendationsQuery = cloudQuery({
  name: 'customers/delete-recommendations',
  fetch: ({ storeId }: { storeId: string }, signal) => listCustomerDeleteRecommendations(storeId, 'pending', signal),
});
