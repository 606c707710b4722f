import { create } from 'zustand';

/** Lets the wizard leave the screen before the print says how it went. */
const RETRY_DELAY_MS = 300;

interface PrinterSetupPrompt {
  visible: boolean;
  /** The print that found no printer. */
  retry: (() => unknown) | null;
  open(retry?: () => unknown): void;
  close(): void;
  finish(): void;
}

export const usePrinterSetupPrompt = create<PrinterSetupPrompt>((set, get) => ({
  visible: false,
  retry: null,
  open: (retry) => set({ visible: true, retry: retry ?? null }),
  close: () => set({ visible: false, retry: null }),
  finish() {
    const { retry, close } = get();
    close();
    if (retry) setTimeout(retry, RETRY_DELAY_MS);
  },
}));
