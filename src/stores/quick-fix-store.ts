import { create } from 'zustand';
import { tabStorage } from '#platform/storage.ts';

export type QuickFixKind =
  | 'manual'
  | 'update_app'
  | 'repair_device'
  | 'upgrade_outlet'
  | 'wait_for_owner'
  | 'refresh_device'
  | 'download_failed'
  | 'storage_failed'
  | 'device_update';

interface QuickFixState {
  visible: boolean;
  kind: QuickFixKind;
  /** The user has sent the assistant away: it does not open by itself again until the trouble is over. */
  autoDismissed: boolean;
  /** Outlives a reload of this tab, so that a refresh that did not help is not offered twice. */
  refreshAttempted: boolean;
  open(kind: QuickFixKind, options?: { auto?: boolean }): void;
  dismiss(): void;
  resetAutoEpisode(): void;
  markRefreshAttempted(): void;
}

const REFRESH_FLAG = 'pos:quick-fix-refresh-attempted';

export const useQuickFixStore = create<QuickFixState>((set, get) => ({
  visible: false,
  kind: 'manual',
  autoDismissed: false,
  refreshAttempted: tabStorage.getItem(REFRESH_FLAG) === '1',
  open(kind, options) {
    if (options?.auto && get().autoDismissed) return;
    set({ visible: true, kind, autoDismissed: false });
  },
  dismiss: () =>
    set(({ kind, autoDismissed }) => ({ visible: false, autoDismissed: autoDismissed || kind !== 'manual' })),
  resetAutoEpisode() {
    tabStorage.removeItem(REFRESH_FLAG);
    set({ visible: false, kind: 'manual', autoDismissed: false, refreshAttempted: false });
  },
  markRefreshAttempted() {
    tabStorage.setItem(REFRESH_FLAG, '1');
    set({ refreshAttempted: true });
  },
}));

export const openQuickFixAssistant = (kind: QuickFixKind = 'manual', options?: { auto?: boolean }): void =>
  useQuickFixStore.getState().open(kind, options);
