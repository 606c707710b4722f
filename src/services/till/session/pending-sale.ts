import { useAddress } from '#platform/navigation.ts';
import { useCartStore } from '#state/cart-store.ts';

declare global {
  var __POS_PENDING_SALE__: boolean | undefined;
}

export function setPendingSaleGuard(active: boolean): void {
  globalThis.__POS_PENDING_SALE__ = active;
}

/** While a sale is open on the till, the desktop app neither quits unasked nor installs an update. */
export const isPendingSaleGuardActive = (): boolean => globalThis.__POS_PENDING_SALE__ === true;

/** Follows the cart itself, not a screen: a quit may come before anything is drawn. */
export function guardOpenSales(): void {
  const update = () =>
    setPendingSaleGuard(
      useCartStore.getState().items.length > 0 || useAddress.getState().pathname.includes('checkout'),
    );
  useCartStore.subscribe(update);
  useAddress.subscribe(update);
  update();
}
