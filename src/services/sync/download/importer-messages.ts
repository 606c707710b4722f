import type { ImportStep } from './import/import-run.ts';
import type { DownloadingUser } from './import/members.ts';

export type ImporterCall =
  | { url: string; headers: Record<string, string> }
  | {
      /** To the open transaction. */
      port: MessagePort;
      user: DownloadingUser;
      isSalesNative: boolean;
    };

/** The last one of a call has its result or its error. */
export type ImporterReport = { bytes: number } | { step: ImportStep } | { result: unknown } | { error: string };
