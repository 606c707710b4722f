import { create } from 'zustand';

export interface Issue {
  /** What happened, as the user reads it. */
  message: string;
  screen?: string | null;
  action?: string | null;
  error?: unknown;
}

type ReportableError = Issue & { title?: string };

interface ReportableErrorState extends Required<ReportableError> {
  visible: boolean;
  show(input: ReportableError): void;
  hide(): void;
}

export const useReportableErrorStore = create<ReportableErrorState>((set) => ({
  visible: false,
  title: 'Error',
  message: '',
  screen: null,
  action: null,
  error: null,
  show: ({ title = 'Error', message, screen = null, action = null, error = null }) =>
    set({ visible: true, title, message, screen, action, error }),
  hide: () => set({ visible: false }),
}));

/** An error dialog with "Report issue". A second one replaces the first. */
export const showReportableError = (input: ReportableError): void => useReportableErrorStore.getState().show(input);
