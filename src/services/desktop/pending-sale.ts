declare global {
  var __POS_PENDING_SALE__: boolean | undefined;
}

export function setPendingSaleGuard(active: boolean): void {
  globalThis.__POS_PENDING_SALE__ = active;
}

/** While a sale is open on the till, the desktop app neither quits unasked nor installs an update. */
export const isPendingSaleGuardActive = (): boolean => globalThis.__POS_PENDING_SALE__ === true;
