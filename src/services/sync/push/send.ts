import { errorMessage, parseJson } from '#lib/values.ts';
import { getDeviceMetadata, getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { APP_VERSION } from '#platform/version.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { STOCK_AUTHORITY_CAPABILITY } from '#services/cloud/protocol-headers.ts';
import { withoutLocalQueueKeys } from '#services/outbox/parent-wait.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { addDebugEvent } from '../signals.ts';
import { pushBatchesIsolatingFailures, pushTimeoutMs, splitPushBatches } from './batches.ts';
import type { PushResponse } from './types.ts';

export const SESSION_EXPIRED_MESSAGE = 'Session expired. Please sign in again to continue syncing changes.';

const toOperation = (row: OutboxRow) => ({
  id: row.id,
  entity_type: row.entity_type,
  entity_id: row.entity_id,
  operation: row.operation,
  payload: withoutLocalQueueKeys(parseJson(row.payload) ?? null),
  client_timestamp: row.client_timestamp,
  retry_count: row.retry_count,
  queued_by_user_id: row.created_by_user_id,
  queued_at: row.created_at,
  outbox_author_token: row.outbox_author_token,
});

/**
 * Sends the rows in their order and returns what the cloud said of each. Writes nothing; throws when nothing landed.
 */
export async function pushOperations(rows: readonly OutboxRow[]): Promise<PushResponse> {
  if (!(await secureStorage.getAuthToken())) throw new ApiError(SESSION_EXPIRED_MESSAGE, 401);
  const metadata = getDeviceMetadata();
  const device = { id: await getOrCreateDeviceId(), appVersion: APP_VERSION, platform: metadata.platform, metadata };
  addDebugEvent('push:start', `count=${rows.length}`, {
    storeId: await secureStorage.getCurrentStoreId(),
    deviceId: device.id,
    ids: rows.map((row) => row.id),
  });
  try {
    const batches = splitPushBatches(rows.map(toOperation));
    const response = await pushBatchesIsolatingFailures(batches, (operations) => {
      const body = { stock_authority_capability: STOCK_AUTHORITY_CAPABILITY, device, operations };
      const options = { skipSessionInvalidation: true, timeoutMs: pushTimeoutMs(operations) };
      return apiClient.post('/sync/push', body, undefined, options);
    });
    addDebugEvent('push:ok', `applied=${response.results.length}`);
    return response;
  } catch (error) {
    addDebugEvent('push:error', errorMessage(error, 'push failed'));
    throw error;
  }
}
