/*
 * Holds the one toast on show and takes it down when its time is up. The helpers for each type
 * call `show`, which replaces the current toast instead of queueing behind it.
 */
import { create } from 'zustand';

// Short news that any room may raise. The kit's `GlobalToast` draws it.

export type ToastType = 'info' | 'success' | 'error' | 'warning';

interface ToastOptions {
  duration?: 'short' | 'long';
}

interface ToastState {
  visible: boolean;
  message: string;
  type: ToastType;
  duration: number;
  show(message: string, type?: ToastType, duration?: number): void;
  hide(): void;
}

const DURATION_MS = { short: 3000, long: 5000 };

/**
 * Shared by successive toasts, so at most one hiding is pending.
 */
let timer: ReturnType<typeof setTimeout> | undefined;

export const useToastStore = create<ToastState>((set, get) => ({
  visible: false,
  message: '',
  type: 'info',
  duration: DURATION_MS.short,
  show(message, type = 'info', duration = DURATION_MS.short) {
    // Otherwise the previous toast's timer would hide this one too early.
    clearTimeout(timer);
    timer = setTimeout(get().hide, duration);
    set({ visible: true, message, type, duration });
  },
  // The message stays in the state, so whether a toast is showing must be read from `visible`.
  hide: () => set({ visible: false }),
}));

const toastOf =
  (type: ToastType) =>
  (message: string, { duration = 'short' }: ToastOptions = {}): void =>
    useToastStore.getState().show(message, type, DURATION_MS[duration]);

export const showSuccessToast = toastOf('success');
export const showErrorToast = toastOf('error');
export const showInfoToast = toastOf('info');
export const showWarningToast = toastOf('warning');

/** For a request that was met while it still shows. */
export function withdrawToast(message: string): void {
  const shown = useToastStore.getState();
  // A newer toast with another message is left standing.
  if (shown.message === message) shown.hide();
}
