import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { durableKeyRestored, durableStorage } from '#platform/durable-storage.ts';
import { CART_STORAGE_KEY, isTillPaymentProcessing, type StoredCart, useCartStore } from '#state/cart-store.ts';
import { PARKED_TILLS_STORAGE_KEY, readParkedTillsAgain } from '#state/parked-till-store.ts';

const FLUSH_WAIT_MS = 2000;

/** Every change is stored as it happens; this waits for the disk, but not for a database that is stuck. */
export const flushTillPersist = (): Promise<void> =>
  withTimeoutOr(attempt('[Till] Could not save the till', durableStorage.saved), FLUSH_WAIT_MS, undefined);

/** Another window has stored the cart, which is read by now. Tells what this window held before. */
export const cartReadAgain = createSignal<StoredCart>('[Till]');

/** A payment under way keeps the cart that it charges for, and what another window stored meanwhile is read after it. */
let isOutdated = false;

function readCartAgain(): void {
  isOutdated = isTillPaymentProcessing();
  if (isOutdated) return;
  const before = useCartStore.getState();
  void useCartStore.persist.rehydrate();
  cartReadAgain.emit(before);
}

function readAgain(key: string | null): void {
  if (key === PARKED_TILLS_STORAGE_KEY) readParkedTillsAgain();
  if (key === CART_STORAGE_KEY) readCartAgain();
}

/** All tabs share one cart, or a forgotten tab would bring back a sale already paid in another. */
export function watchTillStorage(): void {
  durableKeyRestored.subscribe(readAgain);
  useCartStore.subscribe(({ paymentProcessing }) => !paymentProcessing && isOutdated && readCartAgain());
  globalThis.window?.addEventListener('storage', ({ key }) => readAgain(key));
  globalThis.document?.addEventListener('visibilitychange', () => document.hidden && void flushTillPersist());
}
