// Offered to callers to come: which notice about sync comes first, and the client that this device works for.
import { persistWorkspaceMode, type WorkspaceMode } from './workspace-mode-store.ts';

const PRIORITIES = [
  ['updateAvailable', 'update'],
  ['deviceUpdate', 'device_update'],
  ['storageFailed', 'storage'],
  ['authRequired', 'auth'],
  ['offlineSafety', 'offline_safety'],
  ['failedUploads', 'failed_uploads'],
  ['anomalyVisible', 'anomaly'],
  ['otherAttention', 'other'],
] as const;

type SyncAttentionFlags = Partial<Record<(typeof PRIORITIES)[number][0], boolean>>;

type SyncAttentionPriority = (typeof PRIORITIES)[number][1];

export const resolveSyncAttentionPriority = (flags: SyncAttentionFlags): SyncAttentionPriority | null =>
  PRIORITIES.find(([flag]) => flags[flag])?.[1] ?? null;

export const clearWorkspaceMode = (
  userId: string | null | undefined,
  storeId: string | null | undefined,
): WorkspaceMode => persistWorkspaceMode(userId, storeId, 'till');

export { useInstitutionStore } from './institution-store.ts';
