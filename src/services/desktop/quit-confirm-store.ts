/*
 * Holds the quit dialog's state and turns the user's choice into a promise. Opening stores the
 * promise's resolver, and resolving calls it and then hides the dialog.
 */
import { create } from 'zustand';
import type { QuitConfirmReason } from './quit-reasons.ts';

interface QuitConfirmState {
  visible: boolean;
  reasons: QuitConfirmReason[];
  /** The outbox is still being counted. */
  loading: boolean;
  resolver: ((allow: boolean) => void) | null;
  /** Shows the dialog and gives the user's answer: true to quit. */
  open(content: { reasons: QuitConfirmReason[]; loading?: boolean }): Promise<boolean>;
  updateReasons(reasons: QuitConfirmReason[], loading?: boolean): void;
  resolve(allow: boolean): void;
}

const HIDDEN = { visible: false, reasons: [], loading: false, resolver: null };

export const useDesktopHostQuitConfirmStore = create<QuitConfirmState>((set, get) => ({
  ...HIDDEN,
  open: ({ reasons, loading = false }) => new Promise((resolver) => set({ visible: true, reasons, loading, resolver })),
  updateReasons(reasons, loading = false) {
    // A count can land after the answer, and must not put reasons into a hidden dialog.
    if (get().visible) set({ reasons, loading });
  },
  resolve(allow) {
    // The resolver has to be called before the reset clears it. With no dialog open, nothing is
    // called.
    get().resolver?.(allow);
    set(HIDDEN);
  },
}));
