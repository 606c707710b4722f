import { firstText } from '#lib/values.ts';

// What the last handshake said about sales: whether the feed carries `sales` rows, and the cloud's rollout phase.

let salesNativeOplog = false;
let commercePhase: string | null = null;

export function setSalesNativeOplogCapability(offered: boolean): void {
  salesNativeOplog = offered;
}

export const isSalesNativeOplogCapable = (): boolean => salesNativeOplog;

export function setCommerceSalesAggregatePhase(phase: string | null | undefined): void {
  commercePhase = firstText(phase)?.toLowerCase() ?? null;
}

export const getCommerceSalesAggregatePhase = (): string | null => commercePhase;

export const shouldRunSalesHealersFromFlags = (flags: {
  salesNativeOplog?: unknown;
  commercePhase?: unknown;
}): boolean => flags.salesNativeOplog !== true;

/** A feed that carries `sales` rows settles their synced flag itself. Missing sales are made either way. */
export const shouldRunSalesHealers = (): boolean => shouldRunSalesHealersFromFlags({ salesNativeOplog, commercePhase });
