/*
 * Gives three setters a default that does nothing until a listener is hung.
 */
import { createHooks } from '#lib/hooks.ts';

export const handshakeHooks = createHooks({
  setOplogChangefeedCapability: (_on: boolean): void => {},
  setSalesNativeOplogCapability: (_on: boolean): void => {},
  setCommerceSalesAggregatePhase: (_phase: string | null): void => {},
});
