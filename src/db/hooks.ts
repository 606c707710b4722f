import { createHooks } from '#lib/hooks.ts';
import type { LocalDb } from './types.ts';

interface DbHooks {
  /** Started in the background after every open. */
  runLocalDataIntegrity(trigger: 'startup'): Promise<unknown>;
  /** Runs while the file is being opened, so it must use `db` alone. */
  reconcileAllFloorInventoryFromLedger: ((db: LocalDb) => Promise<unknown>) | null;
  isOutletLaunchActive(): boolean;
}

export const dbHooks = createHooks<DbHooks>({
  runLocalDataIntegrity: async () => {},
  reconcileAllFloorInventoryFromLedger: null,
  isOutletLaunchActive: () => false,
});
