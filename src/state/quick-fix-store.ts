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
  | 'storage_full'
  | 'device_update';

/** Opened for the device's own storage, or by somebody who wants it checked: a sync that goes well settles neither. */
const BEYOND_SYNC: QuickFixKind[] = ['manual', 'storage_failed', 'storage_full'];

interface QuickFixState {
  visible: boolean;
  kind: QuickFixKind;
  /** Nobody asked for this opening. */
  auto: boolean;
  /** The user has sent the assistant away: it does not open by itself again until the trouble is over. */
  autoDismissed: boolean;
  /** Outlives a reload of this tab, so that a refresh that did not help is not offered twice. */
  refreshAttempted: boolean;
  /** Counts the openings, so that what is left of one never closes the next. */
  opening: number;
  /** What runs keeps the till from being used, unless somebody has put it aside. */
  running: boolean;
  /** The action only fetches something yet, and people go on working. */
  isAside: boolean;
  /** A fix that failed stays in view until the user has read why. */
  showsFailure: boolean;
  setRunning(running: boolean, outcome?: { failed: boolean }): void;
  setAside(isAside: boolean): void;
  open(kind: QuickFixKind, options?: { auto?: boolean }): void;
  dismiss(): void;
  resetAutoEpisode(): void;
  /** Resets it unless the assistant is open for something else. */
  syncWentWell(): void;
  markRefreshAttempted(): void;
}

const REFRESH_FLAG = 'pos:quick-fix-refresh-attempted';

export const useQuickFixStore = create<QuickFixState>((set, get) => ({
  visible: false,
  kind: 'manual',
  auto: false,
  autoDismissed: false,
  refreshAttempted: tabStorage.getItem(REFRESH_FLAG) === '1',
  opening: 0,
  running: false,
  isAside: false,
  showsFailure: false,
  setRunning: (running, outcome) => set({ running, isAside: false, showsFailure: outcome?.failed ?? false }),
  // What it has to say once it ends waits for free hands, as if nobody had opened it.
  setAside: (isAside) => set(isAside ? { isAside, auto: true } : { isAside }),
  open(kind, options) {
    if (options?.auto && get().autoDismissed) return;
    // The same opening goes on, and keeps the error that it shows.
    if (options?.auto && get().visible) set({ kind });
    else {
      const auto = options?.auto === true;
      set({ visible: true, kind, auto, autoDismissed: false, showsFailure: false, opening: get().opening + 1 });
    }
  },
  dismiss: () =>
    set(({ kind, autoDismissed }) => ({
      visible: false,
      showsFailure: false,
      autoDismissed: autoDismissed || kind !== 'manual',
    })),
  resetAutoEpisode() {
    tabStorage.removeItem(REFRESH_FLAG);
    set({ autoDismissed: false, refreshAttempted: false });
    if (!get().running && !get().showsFailure) set({ visible: false, kind: 'manual' });
  },
  syncWentWell() {
    const { visible, kind, resetAutoEpisode } = get();
    if (!visible || !BEYOND_SYNC.includes(kind)) resetAutoEpisode();
  },
  markRefreshAttempted() {
    tabStorage.setItem(REFRESH_FLAG, '1');
    set({ refreshAttempted: true });
  },
}));

export const openQuickFixAssistant = (kind: QuickFixKind = 'manual', options?: { auto?: boolean }): void =>
  useQuickFixStore.getState().open(kind, options);
