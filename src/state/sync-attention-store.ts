import { create } from 'zustand';
import { firstText } from '#lib/values.ts';
import { openQuickFixAssistant, type QuickFixKind, useQuickFixStore } from './quick-fix-store.ts';

export type SyncAttentionReason =
  | 'client_upgrade_required'
  | 'schema_drift'
  | 'server_update'
  | 'sync_failed'
  | 'offline'
  | 'push_received'
  | 'no_store'
  | 'unknown';

type MaybeReason = SyncAttentionReason | null | undefined;

/** A reason with a `fix` stays until the device is repaired; the others go with the next clean sync. */
const REASONS: Record<SyncAttentionReason, { text: string | null; takesMessage?: true; fix?: QuickFixKind }> = {
  client_upgrade_required: { text: 'Tap here to update the app.', takesMessage: true, fix: 'update_app' },
  schema_drift: { text: 'Tap here to repair this device.', takesMessage: true, fix: 'repair_device' },
  server_update: { text: 'The server is finishing an update. Sync will retry automatically.', takesMessage: true },
  sync_failed: { text: 'Could not finish syncing. Check your connection, then try Sync again.' },
  offline: { text: "You're offline. Cash sales still work and will sync when you're back online." },
  push_received: { text: 'New updates are ready. Syncing shortly…' },
  no_store: { text: 'Select a store to sync.' },
  unknown: { text: null },
};

const ruleOf = (reason: MaybeReason) => (reason ? REASONS[reason] : undefined);

/** The cloud is there, and uploads, downloads or both fail as a whole. Times are null for what works. */
export interface SyncTrouble {
  uploadsSince: number | null;
  downloadsSince: number | null;
  cause: string;
}

interface SyncAttentionState {
  /** What is on the screen may be behind the cloud. */
  hasPendingPull: boolean;
  isSyncing: boolean;
  reason: SyncAttentionReason | null;
  /** The cloud's own words for the reason. */
  upgradeMessage: string | null;
  updateAvailable: boolean;
  lastSyncAt: number | null;
  trouble: SyncTrouble | null;
  /** By how much this device's clock runs ahead of the cloud's; below 0 where it is behind. Null until an answer showed it. */
  clockAheadMs: number | null;
  markPendingPull(reason?: SyncAttentionReason, message?: string | null): void;
  clearPendingPull(): void;
  setSyncing(isSyncing: boolean): void;
  setUpdateAvailable(updateAvailable: boolean): void;
  setLastSyncAt(lastSyncAt: number | null): void;
  setTrouble(trouble: SyncTrouble | null): void;
  setClockAhead(clockAheadMs: number): void;
}

export const useSyncAttentionStore = create<SyncAttentionState>((set) => ({
  hasPendingPull: false,
  isSyncing: false,
  reason: null,
  upgradeMessage: null,
  updateAvailable: false,
  lastSyncAt: null,
  trouble: null,
  clockAheadMs: null,
  markPendingPull(reason = 'unknown', message = null) {
    set({ hasPendingPull: true, reason, upgradeMessage: message });
    const fix = ruleOf(reason)?.fix;
    if (fix) openQuickFixAssistant(fix, { auto: true });
  },
  clearPendingPull() {
    useQuickFixStore.getState().syncWentWell();
    set({ hasPendingPull: false, reason: null, upgradeMessage: null });
  },
  setSyncing: (isSyncing) => set({ isSyncing }),
  setUpdateAvailable: (updateAvailable) => set({ updateAvailable }),
  setLastSyncAt: (lastSyncAt) => set({ lastSyncAt }),
  setTrouble: (trouble) => set({ trouble }),
  setClockAhead: (clockAheadMs) => set({ clockAheadMs }),
}));

export const isDeviceUpdateAttention = (reason: MaybeReason): boolean => ruleOf(reason)?.fix !== undefined;

export const isAutoClearableSyncAttention = (reason: MaybeReason): boolean =>
  ruleOf(reason) !== undefined && !isDeviceUpdateAttention(reason);

export function getPendingPullUserMessage(reason: MaybeReason, message?: string | null): string | null {
  const rule = ruleOf(reason);
  return firstText(rule?.takesMessage && message, rule?.text);
}

export function shouldClearResolvedSyncAttention(
  cycle: { status: string; pullSuccess?: boolean; pullRan?: boolean },
  queue: { pending: number; processing: number; failed: number; needsReview: number },
): boolean {
  const pulledCleanly = cycle.status === 'success' && cycle.pullSuccess === true && cycle.pullRan === true;
  return pulledCleanly && queue.pending + queue.processing + queue.failed + queue.needsReview === 0;
}

export function clearSchemaDriftAfterPassingHandshake(
  handshake: { ok: boolean } | null | undefined,
  baseline?: { baselineBreached?: boolean } | null,
): boolean {
  const { hasPendingPull, reason, clearPendingPull } = useSyncAttentionStore.getState();
  if (!handshake?.ok || baseline?.baselineBreached || !hasPendingPull || reason !== 'schema_drift') return false;
  clearPendingPull();
  return true;
}

/** Opens the assistant on the repair that the current reason calls for; false when it calls for none. */
export function openDeviceSyncRecoveryWizard(): boolean {
  const fix = ruleOf(useSyncAttentionStore.getState().reason)?.fix;
  if (fix) openQuickFixAssistant(fix);
  return fix !== undefined;
}
