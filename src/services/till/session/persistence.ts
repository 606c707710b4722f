import { CART_STORAGE_KEY, isTillPaymentProcessing, useCartStore } from '#stores/cart-store.ts';
import { PARKED_TILLS_STORAGE_KEY, useParkedTillStore } from '#stores/parked-till-store.ts';

/** Every change is stored as it happens; this writes once more, in case the storage was full then. */
export function flushTillPersist(): void {
  useCartStore.setState({});
  useParkedTillStore.setState({});
}

/** All tabs show one till: else a forgotten tab would bring back a sale that another has long been paid for. */
export function watchTillStorage(): void {
  globalThis.window?.addEventListener('storage', ({ key }) => {
    if (key === PARKED_TILLS_STORAGE_KEY) void useParkedTillStore.persist.rehydrate();
    if (key === CART_STORAGE_KEY && !isTillPaymentProcessing()) void useCartStore.persist.rehydrate();
  });
  globalThis.document?.addEventListener('visibilitychange', () => document.hidden && flushTillPersist());
}
