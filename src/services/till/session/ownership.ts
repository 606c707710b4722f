// A cart belongs to one cashier at one outlet. It outlives their session, and is shown to nobody else.
import type { SessionEnd } from '#services/auth/hooks.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { clearLiveSale, liveTillHasWork, replaceLiveTill, useCartStore } from '#state/cart-store.ts';
import { clearSessionsForUser, isOwnedBy, parkedSaleOf, useParkedTillStore } from '#state/parked-till-store.ts';
import { snapshotLiveTill } from './pause.ts';

function keepLiveSaleForItsOwner(): void {
  const { userId, storeId } = useCartStore.getState();
  // A cart without an owner or without work is not kept, so no till is stored that nobody could
  // get back.
  if (!userId || !storeId || !liveTillHasWork()) return;
  const kept = snapshotLiveTill({ userId, storeId });
  // Tills that isOwnedBy matches to this owner are dropped first, so the newest interrupted sale
  // replaces the earlier one.
  useParkedTillStore.setState(({ interrupted }) => ({
    interrupted: [...interrupted.filter((till) => !isOwnedBy(till, kept)), kept],
  }));
}

function emptyTillFor(userId: string | null, storeId: string | null): void {
  clearLiveSale();
  useCartStore.setState({ userId, storeId, paymentProcessing: false, priceUpdateNotice: null });
}

function handTillTo(userId: string | null, storeId: string): void {
  // Only a change of cashier keeps the live sale. The same cashier moving to another outlet loses
  // it in the next step.
  if (useCartStore.getState().userId !== userId) keepLiveSaleForItsOwner();
  emptyTillFor(userId, storeId);
  // Read only now, because keepLiveSaleForItsOwner may just have replaced the list.
  const { interrupted } = useParkedTillStore.getState();
  const kept = interrupted.find((till) => till.userId === userId && till.storeId === storeId);
  if (!kept) return;
  replaceLiveTill(parkedSaleOf(kept));
  // The sale is live again, so its kept copy goes; otherwise it could be brought back a second
  // time.
  useParkedTillStore.setState({ interrupted: interrupted.filter((till) => till !== kept) });
}

export function releaseTill({ userId, keepWork }: SessionEnd): void {
  // Read before the till is emptied, which sets the cart's userId to null.
  const leaving = userId ?? useCartStore.getState().userId;
  keepLiveSaleForItsOwner();
  emptyTillFor(null, null);
  if (!keepWork && leaving) clearSessionsForUser(leaving);
}

/** The sale of the last outlet ends; its parked tills stay. */
export function bindTillToStore(storeId: string): void {
  const { user } = useAuthStore.getState();
  handTillTo(user?.id ?? null, storeId);
}

/** Gives the till to whoever signs in. Returns the function that stops it. */
export function followTillOwner(): () => void {
  return useAuthStore.subscribe((auth, before) => {
    const storeId = activeStoreId(auth);
    const isNews = auth.user?.id !== before.user?.id || storeId !== activeStoreId(before);
    // Signing out also counts as news but has no user, so it is left to releaseTill.
    if (!isNews || !auth.user || !storeId) return;
    const cart = useCartStore.getState();
    // A cart that already carries this cashier and outlet, for instance one restored from storage,
    // stays untouched.
    if (cart.userId !== auth.user.id || cart.storeId !== storeId) handTillTo(auth.user.id, storeId);
  });
}
