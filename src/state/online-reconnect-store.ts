import { create } from 'zustand';

interface OnlineReconnectState {
  isOpen: boolean;
  open(): void;
  dismiss(): void;
}

/** Whether the "back online" passcode prompt is shown. */
export const useOnlineReconnectStore = create<OnlineReconnectState>((set) => ({
  isOpen: false,
  open: () => set({ isOpen: true }),
  dismiss: () => set({ isOpen: false }),
}));
