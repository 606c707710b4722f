import { useCallback, useEffect, useMemo, useState } from 'react';
import { MINUTE_MS } from '#lib/time.ts';
import { showInfo } from '#platform/alerts.ts';
import { useAddress } from '#platform/navigation.ts';
import { offerStorageFix } from '#services/cloud/quick-fix.ts';
import { shouldScopeRegisterToVanInventory } from '#services/inventory/van-stock.ts';
import {
  bringCartToThisMinute,
  type CatalogScope,
  catalogScopeKey,
  loadRegisterCatalog,
  useRegisterCatalog,
  watchRegisterCatalog,
} from '#services/till/register/catalog.ts';
import type { RegisterProduct } from '#services/till/register/product.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { ignoresStock, useCartStore } from '#state/cart-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';

const NO_PRODUCTS: RegisterProduct[] = [];

export function useCatalogScope(): CatalogScope | null {
  const storeId = useAuthStore(activeStoreId);
  const userId = useAuthStore((auth) => auth.user?.id);
  const isOnTheRoad = shouldScopeRegisterToVanInventory({
    isFieldWorkspace: useWorkspaceModeStore(isFieldWorkspace),
    visitId: useCartStore((cart) => cart.activeVisit?.visitId),
  });
  // An order may be for goods that the van has never carried.
  const fromVan = !useCartStore(ignoresStock) && isOnTheRoad;
  return useMemo(
    () => (storeId && userId ? { storeId, vanUserId: fromVan ? userId : null } : null),
    [storeId, userId, fromVan],
  );
}

/**
 * When the till starts on the register, its goods are read while the screen around them is still being built. A scope
 * that turns out to be another's is given up by the first reading of the screen itself.
 */
const stopWaiting = useAuthStore.subscribe((auth) => {
  const storeId = activeStoreId(auth);
  if (!auth.isAuthenticated || !auth.user || !storeId) return;
  stopWaiting();
  const isAtRegister = useAddress.getState().pathname === '/store';
  if (!isAtRegister || isFieldWorkspace(useWorkspaceModeStore.getState())) return;
  // The screen reads again, and tells of a failure.
  loadRegisterCatalog({ storeId, vanUserId: null }).catch(() => {});
});

/** What the register sells now; `products` is undefined until the first of them are read. */
export function useCatalog() {
  const scope = useCatalogScope();
  const [failedScope, setFailedScope] = useState<CatalogScope | null>(null);
  const loaded = useRegisterCatalog((catalog) =>
    scope && catalog.scopeKey === catalogScopeKey(scope) ? catalog.products : undefined,
  );

  const progress = useRegisterCatalog((catalog) => (loaded ? catalog.progress : null));

  const load = useCallback(
    async ({ showErrorAlert = true } = {}) => {
      try {
        if (scope) await loadRegisterCatalog(scope);
      } catch (error) {
        console.error('[POSScreen] loadProducts() FAILED ✗', error);
        setFailedScope(scope);
        const { isAuthenticated } = useAuthStore.getState();
        // Nobody waits for the goods of a till that was left meanwhile.
        if (!isAuthenticated || activeStoreId() !== scope?.storeId) return;
        if (showErrorAlert && !offerStorageFix(error)) showInfo('Error', 'Failed to load products. Please try again.');
      }
    },
    [scope],
  );

  useEffect(() => {
    const refresh = () => void load({ showErrorAlert: false });
    void load();
    const unsubscribe = watchRegisterCatalog(refresh);
    // Another tab may have sold meanwhile, and a discount may have begun or ended.
    window.addEventListener('focus', refresh);
    const timer = setInterval(() => void bringCartToThisMinute(), MINUTE_MS);
    return () => {
      clearInterval(timer);
      unsubscribe();
      window.removeEventListener('focus', refresh);
    };
  }, [load]);

  const failed = !loaded && scope !== null && scope === failedScope;
  return {
    products: scope && !failed ? loaded : NO_PRODUCTS,
    failed,
    progress,
    fromVan: scope?.vanUserId != null,
    reload: () => void load(),
  };
}
