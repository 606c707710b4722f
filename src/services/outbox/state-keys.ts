/** What sync keeps in `app_state`. */
export const SYNC_STATE_KEYS = {
  LAST_QUEUE_DEPTH: 'sync:last_queue_depth',
  LAST_SERVER_TIMESTAMP: 'sync:last_server_timestamp',
  LAST_SCHEDULE_INTERVAL: 'sync:last_schedule_interval',
  LAST_SCHEDULE_REASON: 'sync:last_schedule_reason',
  OVERRIDE_INTERVAL: 'sync:override_interval',
  OVERRIDE_REASON: 'sync:override_reason',
  LAST_PUSH_STATUS: 'sync:last_push_status',
  LAST_PUSH_AT: 'sync:last_push_at',
  LAST_PUSH_DURATION_MS: 'sync:last_push_duration_ms',
  LAST_FAILURE_REASON: 'sync:last_failure_reason',
  LAST_FAILURE_AT: 'sync:last_failure_at',
  LAST_PURGE_AT: 'sync:last_purge_at',
  // These two are kept per outlet; the bare keys are read as a fallback.
  LAST_PULL_AT: 'sync:last_pull_at',
  LAST_SUCCESSFUL_SYNC_AT: 'sync:last_successful_sync_at',
} as const;

export const lastPullAtKeyForStore = (storeId: string): string => `${SYNC_STATE_KEYS.LAST_PULL_AT}:${storeId}`;

export const lastSuccessfulSyncAtKeyForStore = (storeId: string): string =>
  `${SYNC_STATE_KEYS.LAST_SUCCESSFUL_SYNC_AT}:${storeId}`;

/** The same by the cloud's clock: this device's may be put right before the next sync. */
export const lastSyncCloudTimeKeyForStore = (storeId: string): string => `sync:last_sync_cloud_time:${storeId}`;

export const lastAcceptedUploadAtKeyForStore = (storeId: string): string => `sync:last_accepted_upload_at:${storeId}`;

export const successfulSyncFreshnessKeys = (storeId?: string | null): string[] => [
  ...(storeId ? [lastSuccessfulSyncAtKeyForStore(storeId), lastSyncCloudTimeKeyForStore(storeId)] : []),
  SYNC_STATE_KEYS.LAST_SUCCESSFUL_SYNC_AT,
];
