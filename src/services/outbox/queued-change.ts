import { parseJson } from '#lib/values.ts';
import { withoutLocalQueueKeys } from './parent-wait.ts';
import type { OutboxRow } from './types.ts';

/** A row of the outbox as it is sent, but for what changes while it waits. */
export const queuedChange = (row: OutboxRow) => ({
  id: row.id,
  entity_type: row.entity_type,
  entity_id: row.entity_id,
  operation: row.operation,
  payload: withoutLocalQueueKeys(parseJson(row.payload) ?? null),
  client_timestamp: row.client_timestamp,
  queued_by_user_id: row.created_by_user_id,
  queued_at: row.created_at,
  made_after: row.made_after,
  clock_ahead_ms: row.clock_ahead_ms,
});
