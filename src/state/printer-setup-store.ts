import { create } from 'zustand';

/** Lets the wizard leave the screen before the print says how it went. */
const RETRY_DELAY_MS = 300;

interface PrinterSetupPrompt {
  visible: boolean;
  /** The print that found no printer. */
  retry: (() => unknown) | null;
  /** The same print through the system's dialog, for a shop that has no receipt printer. */
  byDialog: (() => unknown) | null;
  open(retry?: () => unknown, byDialog?: () => unknown): void;
  close(): void;
  finish(): void;
}

export const usePrinterSetupPrompt = create<PrinterSetupPrompt>((set, get) => ({
  visible: false,
  retry: null,
  byDialog: null,
  open: (retry, byDialog) => set({ visible: true, retry: retry ?? null, byDialog: byDialog ?? null }),
  close: () => set({ visible: false, retry: null, byDialog: null }),
  finish() {
    const { retry, close } = get();
    close();
    if (retry) setTimeout(retry, RETRY_DELAY_MS);
  },
}));
