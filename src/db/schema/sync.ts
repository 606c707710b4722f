import { index, integer, json, key, NOW, oneOf, table, text, time } from './declare.ts';

/**
 * The outbox: one change that the cloud must learn of, written in the same transaction as the change. Holds all
 * outlets together; a row's outlet stands in its payload. Never sent down.
 */
export const sync_queue = table({
  id: key, // also the operation's id in a push
  entity_type: text,
  // the record's id; for `transactions`, `inventory` and listings with `<store_id>:` in front. Sales occur in both forms: test both
  entity_id: text,
  operation: oneOf('create', 'update', 'upsert', 'delete'),
  payload: json.default('{}'),
  client_timestamp: time.default(NOW), // when the change was made
  server_timestamp: time.orNull, // when the cloud saved it; of an open row for `inventory`: the feed has brought it
  sync_status: oneOf('pending', 'processing', 'failed', 'synced').default('pending'),
  conflict_resolution: text.orNull,
  retry_count: integer.default(0), // sent with the row
  push_attempts: integer.default(0), // refused pushes; at 6 the row rests
  last_error: text.orNull,
  last_server_version: integer.orNull,
  last_conflict_at: time.orNull, // last failure or conflict
  retry_policy_reason: text.orNull, // mostly null: `NOT IN` tests need COALESCE
  processing_started_at: time.orNull,
  created_by_user_id: text.orNull,
  outbox_author_token: text.orNull, // secret: masked wherever rows are shown
  restored_at: time.orNull, // out of a backup, into which anybody could have written it
  author_proof: text.orNull, // from the cloud, when it has saved the row: proves this change alone to be its author's
  created_at: time.default(NOW), // order of sending
  made_after: time.orNull, // by the cloud's clock, which this device had last heard of when it made the change
  clock_ahead_ms: integer.orNull, // this device's clock then, where that was measured
  clock_set_ms: integer.orNull, // by how much it had been set forward by then, in all
  synced_at: time.orNull, // also set when superseded or settled
}).with(
  index('idx_sync_queue_entity_type_entity_sync_status', 'entity_type, entity_id, sync_status'),
  index('idx_sync_queue_sync_status_created', 'sync_status, created_at'),
);

/**
 * What the cloud has taken, with the columns of `sync_queue` that say what was changed, by whom and when. Kept for two
 * weeks: a cloud that was set back to a backup gets it again. Never sent down.
 */
export const sent_changes = table({
  id: key,
  entity_type: text,
  entity_id: text,
  operation: text,
  payload: json.default('{}'),
  client_timestamp: time,
  server_timestamp: time, // when the cloud saved it
  conflict_resolution: text.orNull,
  created_by_user_id: text.orNull,
  author_proof: text.orNull,
  created_at: time,
  made_after: time.orNull,
  clock_ahead_ms: integer.orNull,
  clock_set_ms: integer.orNull,
}).with(index('idx_sent_changes_server_timestamp', 'server_timestamp'));

/**
 * A change from the cloud that could not be applied yet; written by the appliers, replayed after each pull, at
 * most 6 times. Not synced.
 */
export const sync_dead_letters = table({
  id: key, // a UUID, or `quarantine:<table>:<entity id>` for an unknown table
  table_name: text.default('unknown'),
  operation: oneOf('create', 'update', 'delete').default('unknown'),
  payload: json.default('{}'), // entity_id, data
  error_message: text.orNull, // why it was put off, later the last replay's error
  replay_count: integer.default(0),
  support_reported_at: time.orNull,
  created_at: time.default(NOW), // order of replay; writers leave it to the default
});

/**
 * The version that the device itself counts for a record; written by stock movements and order edits. A store
 * download replaces all rows. Not in the outbox.
 */
export const sync_metadata = table({
  id: key, // `<entity_type>:<entity_id>`
  entity_type: text,
  entity_id: text,
  version: integer.default(1),
  checksum: text.orNull,
  last_modified_at: time.default(NOW),
  last_modified_by: text.orNull, // user id
}).with(index('idx_sync_metadata_entity_type_entity', 'entity_type, entity_id'));

/** One sync cycle; written after each, the newest 500 are kept. Not synced. */
export const audit_logs = table({
  id: key,
  entity_type: text.default('sync'),
  entity_id: text.orNull, // unused
  action: oneOf('success', 'partial', 'failed', 'skipped'),
  user_id: text.orNull, // unused
  store_id: text.orNull, // unused
  old_values: text.orNull, // unused
  new_values: json.orNull, // the cycle's figures
  created_at: time.default(NOW),
});
