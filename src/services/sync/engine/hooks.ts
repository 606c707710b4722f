import { createHooks } from '#lib/hooks.ts';

interface CycleOutcome {
  pullSuccess: boolean;
  storeId: string | null;
}

export const engineHooks = createHooks({
  // These two run before the cycle gives up its lock. What they throw is logged and stops nothing.
  runIntegrityAfterSyncCycle: (_outcome: CycleOutcome): unknown => undefined,
  verifyAfterSyncCycle: (_outcome: CycleOutcome): unknown => undefined,
  /** For what may come after all that a sale needs. */
  untilLineIsFree: async (): Promise<void> => {},
  forceReconnectPrinter: (): unknown => undefined,
});
