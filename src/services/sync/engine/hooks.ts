import { createHooks } from '#lib/hooks.ts';
import type { SyncCycleResult, SyncStatus } from '#services/outbox/cycle-result.ts';

type Done = unknown;

interface CycleOutcome {
  pullSuccess: boolean;
  storeId: string | null;
}

interface EngineHooks {
  /** The engine calls rooms that ask for syncs themselves; through this hook the circle stays out of the imports. */
  loadEngine(): Promise<{
    runSyncCycle(trigger: string, options: { userRequested: boolean }): Promise<SyncCycleResult>;
  }>;
  /** For the notification history's debug list. */
  addDebugEvent(title: string, body: string, data?: object): void;
  addBreadcrumb(crumb: { category: string; message: string; data?: object }): void;

  // After a cycle. What they throw is logged and stops nothing.
  logSyncMetrics(record: object): Done;
  flushDiagnosticOutbox(): Done;
  restoreNulledCashierIds(): Done;
  runIntegrityAfterSyncCycle(outcome: CycleOutcome): Done;
  verifyAfterSyncCycle(outcome: CycleOutcome): Done;
  reportSyncHealthHeartbeat(result: SyncCycleResult): Done;
  backupPendingUploadsAfterSyncCycle(status: SyncStatus): Done;
  cartHasItems(): boolean;

  // For as long as sync runs; each answers the function that undoes it.
  installCustomerDisplayMirror(): () => void;
  forceReconnectPrinter(): Done;
}

const nothing = () => {};

export const engineHooks = createHooks<EngineHooks>({
  loadEngine: () => Promise.reject(new Error('The sync engine is not wired in')),
  addDebugEvent: nothing,
  addBreadcrumb: nothing,
  logSyncMetrics: nothing,
  flushDiagnosticOutbox: nothing,
  restoreNulledCashierIds: nothing,
  runIntegrityAfterSyncCycle: nothing,
  verifyAfterSyncCycle: nothing,
  reportSyncHealthHeartbeat: nothing,
  backupPendingUploadsAfterSyncCycle: nothing,
  cartHasItems: () => false,
  installCustomerDisplayMirror: () => nothing,
  forceReconnectPrinter: nothing,
});
