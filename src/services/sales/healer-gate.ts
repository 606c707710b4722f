import { firstText } from '#lib/values.ts';

// How this outlet's sales travel, as the last handshake told it.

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
