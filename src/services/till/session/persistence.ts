import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { durableKeyRestored, durableStorage } from '#platform/durable-storage.ts';
import { CART_STORAGE_KEY, isTillPaymentProcessing, useCartStore } from '#stores/cart-store.ts';
import { PARKED_TILLS_STORAGE_KEY, useParkedTillStore } from '#stores/parked-till-store.ts';

const FLUSH_WAIT_MS = 2000;

/** Every change is stored as it happens; this waits for the disk, but not for a database that is stuck. */
export const flushTillPersist = (): Promise<void> =>
  withTimeoutOr(attempt('[Till] Could not save the till', durableStorage.saved), FLUSH_WAIT_MS, undefined);

function readAgain(key: string | null): void {
  if (key === PARKED_TILLS_STORAGE_KEY) void useParkedTillStore.persist.rehydrate();
  if (key === CART_STORAGE_KEY && !isTillPaymentProcessing()) void useCartStore.persist.rehydrate();
}

/** All tabs share one cart, or a forgotten tab would bring back a sale already paid in another. */
export function watchTillStorage(): void {
  durableKeyRestored.subscribe(readAgain);
  globalThis.window?.addEventListener('storage', ({ key }) => readAgain(key));
  globalThis.document?.addEventListener('visibilitychange', () => document.hidden && void flushTillPersist());
}
