// All tabs of a device share its open outlet: requests and the cart take it from the device's storage. A tab that went on
// showing another would sell one outlet's goods at the other.
import { create } from 'zustand';
import { mayReload, reloadAtOnce, router, useAddress } from '#platform/navigation.ts';
import { getUserCurrentStoreIdKey, secureStorage, toStoredKey } from '#platform/secure-storage.ts';
import { isAtOutlet, pathsMatch, REGISTER_HREF } from '#services/navigation/paths.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { isTillPaymentProcessing, useCartStore } from '#state/cart-store.ts';

const sells = (path: string): boolean => [REGISTER_HREF, '/cart', '/checkout'].some((page) => pathsMatch(path, page));

/** Whose change due is being read, and whose receipt may still be printed. */
export const useReceiptOnScreen = create<{ saleId: string | null }>(() => ({ saleId: null }));

/** The open outlet, where another tab has opened it since: this one follows when it goes back to the till. */
export const useOutletOfOtherTabs = create<{ storeId: string | null }>(() => ({ storeId: null }));

function reopen(): void {
  // The page may be about a record of the outlet that is left.
  router.replace('/');
  reloadAtOnce();
}

/**
 * A payment is finished first, and its receipt put away. The Control Centre is left alone until somebody returns from it to
 * the till, and a half-typed page that sells nothing, such as a delivery of forty lines, until somebody leaves it.
 */
export function followOutletOfOtherTabs({ reload = reopen } = {}): void {
  let hasNews = false;
  async function follow({ hasLeftPage = false } = {}): Promise<void> {
    if (!hasNews) return;
    const current = await secureStorage.getCurrentStoreIdForUser(useAuthStore.getState().user?.id);
    useOutletOfOtherTabs.setState({ storeId: current === activeStoreId() ? null : current });
    const address = useAddress.getState();
    if (!hasNews || isTillPaymentProcessing() || useReceiptOnScreen.getState().saleId || !isAtOutlet(address)) return;
    if (!hasLeftPage && !sells(address.pathname) && !mayReload()) return;
    hasNews = false;
    const shown = activeStoreId();
    if (current && shown && current !== shown) reload();
  }
  globalThis.window?.addEventListener('storage', ({ key }) => {
    const { user } = useAuthStore.getState();
    if (!user || key !== toStoredKey(getUserCurrentStoreIdKey(user.id))) return;
    hasNews = true;
    void follow();
  });
  useAddress.subscribe((now, before) => void follow({ hasLeftPage: now.pathname !== before.pathname }));
  useReceiptOnScreen.subscribe(() => void follow());
  useCartStore.subscribe((cart, before) => {
    if (before.paymentProcessing && !cart.paymentProcessing) void follow();
  });
}
