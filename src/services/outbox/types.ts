import type { WordOf } from '#db/schema/index.ts';
export type OutboxOperation = WordOf<'sync_queue', 'operation'>;
export type OutboxStatus = WordOf<'sync_queue', 'sync_status'>;

/** Why a row is held, or how it is being sent again. */
export type RetryReason =
  | 'compacted_latest_intent'
  | 'needs_review'
  | 'non_retriable'
  | 'version_conflict'
  | 'server_fault'
  | 'local_schema_fault'
  | 'store_not_selling'
  | 'auto_rebase'
  | 'allocation_manual_retry'
  | 'allocation_review_decision'
  | 'waiting_for_parent';

export interface OutboxEntry {
  /** Named like the table that holds the record. */
  entityType: string;
  /** The record's id; sales and stock carry `<store id>:` in front. */
  entityId: string;
  operation: OutboxOperation;
  /** For changes of a stored row see `enqueueEdit`. */
  payload: object;
  clientTimestamp?: string;
  syncStatus?: OutboxStatus;
  conflictResolution?: string | null;
  createdByUserId?: string | null;
  outboxAuthorToken?: string | null;
  /** False queues the change even when the device has been offline for too long to make changes. */
  assertPolicy?: boolean;
}

export interface OutboxRow {
  id: string;
  entity_type: string;
  entity_id: string;
  operation: OutboxOperation;
  payload: string;
  client_timestamp: string;
  server_timestamp: string | null;
  sync_status: OutboxStatus;
  conflict_resolution: string | null;
  retry_count: number;
  push_attempts: number;
  last_error: string | null;
  last_server_version: number | null;
  last_conflict_at: string | null;
  retry_policy_reason: RetryReason | null;
  processing_started_at: string | null;
  created_by_user_id: string | null;
  outbox_author_token: string | null;
  restored_at: string | null;
  author_proof: string | null;
  created_at: string;
  made_after: string | null;
  clock_ahead_ms: number | null;
  clock_set_ms: number | null;
  synced_at: string | null;
}

export interface SyncQueueSummary {
  pending: number;
  processing: number;
  failed: number;
  synced: number;
  total: number;
  /** The failed rows that wait for a person's choice. */
  needsReview: number;
}
