import type { FailureReport } from '#lib/failure-report.ts';
import type { ImportStep } from '../import/import-run.ts';
import type { DownloadingUser } from '../import/members.ts';

export type ImporterCall =
  /** `early` names the tables in which sales are written while they arrive, `kept` the lists that the page wants itself. */
  | { url: string; headers: Record<string, string>; restUrl?: string; early?: string; kept?: readonly string[] }
  /** To the transaction that it asked for meanwhile. */
  | { lent: MessagePort }
  | {
      /** To the open transaction. */
      port: MessagePort;
      user: DownloadingUser;
      isSalesNative: boolean;
    };

/** The last one of a call has its result or its error. */
export type ImporterReport =
  | { bytes: number }
  | { isBroken: true }
  /** Wants a transaction for them. */
  | { hasRows: true }
  | { hasWritten: true }
  | { step: ImportStep }
  | { result: unknown }
  | { error: FailureReport };
