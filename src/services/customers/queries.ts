/*
 * Wraps two reads for a store, its customer transfers and its pending delete recommendations, as
 * named cloud queries. Only the second passes the query's signal on to its reader.
 */
import { cloudQuery } from '#services/cloud/query.ts';
import { listOutletTransfers } from './books/assignment.ts';
import { listCustomerDeleteRecommendations } from './delete-recommendations.ts';

export const assignmentHistoryQuery = cloudQuery({
  name: 'customers/assignment-history',
  fetch: ({ storeId }: { storeId: string }) => listOutletTransfers(storeId),
});

export const deleteRecommendationsQuery = cloudQuery({
  name: 'customers/delete-recommendations',
  fetch: ({ storeId }: { storeId: string }, signal) => listCustomerDeleteRecommendations(storeId, 'pending', signal),
});
