// What a switch would leave behind: unsent changes, which upload only while their outlet is open, and an open sale.
import { attempt } from '#lib/attempt.ts';
import { confirm, showAlert } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import { countOpenQueueForStore } from '#services/outbox/queries.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { countChangesWaiting } from '#services/outbox/whole-changes.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { liveTillHasSale, useCartStore } from '#state/cart-store.ts';

async function sendChanges(storeId: string | null, count: number): Promise<boolean> {
  if (!(await isOnline())) {
    showAlert(
      'Sync Required',
      `${count} change(s) from the current store have not synced yet. Connect to the internet and sync before switching stores.`,
    );
    return false;
  }
  await attempt('[StoreSelection] Sync before the switch failed', () => triggerForegroundSync());
  const left = await countOpenQueueForStore(storeId);
  if (left > 0) {
    showAlert(
      'Sync Required',
      `${left} change(s) from the current store still need to sync. Stay on this store until sync finishes, then switch.`,
    );
  }
  return left === 0;
}

async function checkOutbox(): Promise<boolean> {
  const storeId = activeStoreId();
  const own = await countOpenQueueForStore(storeId);
  if (own > 0) return sendChanges(storeId, own);
  const { pending, processing } = await countChangesWaiting();
  const others = pending + processing;
  if (others === 0) return true;
  return confirm(
    'Pending Changes',
    `There are ${others} changes waiting to sync for other stores. You can continue, or wait until sync finishes.`,
    { confirmText: 'Continue Anyway', cancelText: 'Wait' },
  );
}

/** When it returns false, the user has already been told why. */
export const mayLeaveCurrentStore = async (): Promise<boolean> =>
  (await attempt('[StoreSelection] Could not check for unsent changes', checkOutbox)) ?? true;

/** Ask before every switch that a user makes: opening another outlet empties the till. */
export const mayDropOpenSale = async (nextStoreId?: string): Promise<boolean> =>
  !liveTillHasSale() ||
  useCartStore.getState().storeId === nextStoreId ||
  confirm('Sale in progress', 'Switching stores clears the sale on the till. To keep it, go back and pause it first.', {
    confirmText: 'Clear and switch',
    destructive: true,
  });
