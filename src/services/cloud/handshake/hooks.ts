import { createHooks } from '#lib/hooks.ts';

export const handshakeHooks = createHooks({
  setOplogChangefeedCapability: (_on: boolean): void => {},
  setSalesNativeOplogCapability: (_on: boolean): void => {},
  setCommerceSalesAggregatePhase: (_phase: string | null): void => {},
  applyIncomingStockAuthority: async (_storeId: string, _authority: string): Promise<unknown> => undefined,
  isLocalSchemaFaultStuck: async (): Promise<boolean> => false,
  reclaimLocalSchemaFaultRows: async (): Promise<unknown> => undefined,
  reclaimLocalSchemaFaultDeadLettersIfHealApplied: async (): Promise<number> => 0,
});
