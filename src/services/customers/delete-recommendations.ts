// A Sales Rep may not delete a customer, only recommend it. The queue is kept by the cloud.
import * as v from 'valibot';
import { asRecord, isRecord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { refreshCustomerBookIfCoverRequired } from './books/refresh.ts';

/** In characters, after trimming. */
export const RECOMMEND_DELETE_MIN_REASON = 8;

/**
 * Only the id is required. The loose object lets further fields of the reply through instead of
 * rejecting them.
 */
const CustomerDeleteRecommendation = v.looseObject({
  id: v.string(),
  customer_name: textOrNull,
  recommended_by_name: textOrNull,
  reason: textOrNull,
  created_at: textOrNull,
});
export type CustomerDeleteRecommendation = v.InferOutput<typeof CustomerDeleteRecommendation>;

const queuePath = (storeId: string) => apiPath`/stores/${storeId}/customer-delete-recommendations`;

// Records and lists come bare or under `data`.
const recordOf = (reply: unknown) => [asRecord(reply).data].find(isRecord) ?? reply;
/**
 * A reply that holds no list in either place counts as an empty queue.
 */
const rowsOf = (reply: unknown) => [reply, asRecord(reply).data].find(Array.isArray) ?? [];

/**
 * Whatever the action, the reply is unwrapped and then checked as a recommendation, so callers get
 * the same shape from all three posts.
 */
const post = (path: string, body = {}) =>
  checked(CustomerDeleteRecommendation, apiClient.post(path, body).then(recordOf));

export const recommendCustomerDelete = (storeId: string, customerId: string, reason: string) =>
  post(queuePath(storeId), { customer_id: customerId, reason }).catch((error) => {
    // The book may be refreshed because of the refusal, but the error is thrown on, so the screen
    // still learns that nothing was recommended.
    refreshCustomerBookIfCoverRequired(error);
    throw error;
  });

export function listCustomerDeleteRecommendations(storeId: string, status = 'pending', signal?: AbortSignal) {
  // The default status is passed as undefined rather than by name; other statuses are sent as
  // given.
  const path = withQuery(queuePath(storeId), { status: status === 'pending' ? undefined : status });
  return checked(v.array(CustomerDeleteRecommendation), apiClient.get(path, undefined, { signal }).then(rowsOf));
}

/** The cloud deletes the customer; the sync takes them off this device. */
export async function approveCustomerDeleteRecommendation(storeId: string, recommendationId: string) {
  // A failed approval throws here, so a sync is requested only once the cloud has accepted it.
  const approved = await post(queuePath(storeId) + apiPath`/${recommendationId}/approve`);
  requestSync();
  return approved;
}

/**
 * Unlike an approval, this requests no sync, as it takes no customer off the device.
 */
export const dismissCustomerDeleteRecommendation = (storeId: string, recommendationId: string) =>
  post(queuePath(storeId) + apiPath`/${recommendationId}/dismiss`);
