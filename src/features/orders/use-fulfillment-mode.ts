/*
 * Reads and sets the fulfilment mode of an outlet, and moves the user off pages that the mode
 * hides. The choice is an override kept per store id in a shared store, so each component using
 * the same store sees a change at once.
 */
import { useEffect } from 'react';
import { router, useAddress } from '#platform/navigation.ts';
import { isFulfilmentPathHidden, resolveFulfilmentMode } from '#services/sales/fulfillment/delivery/mode.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { type FulfilmentMode, useFulfilmentModeStore } from '#state/fulfillment-mode-store.ts';

export function useOutletFulfilmentMode(storeId: string | null | undefined) {
  const override = useFulfilmentModeStore((state) => state.overridesByStoreId[storeId ?? '']);
  return {
    mode: resolveFulfilmentMode({ override }),
    setMode(mode: FulfilmentMode): void {
      // Without a store there is nothing to attach the choice to, so the call does nothing.
      if (storeId) useFulfilmentModeStore.getState().setOverride(storeId, mode);
    },
  };
}

export const useFulfilmentMode = () => useOutletFulfilmentMode(useAuthStore((state) => state.selectedStore?.id));

/** Leaves a page of the other mode, so that Back does not return to it. */
export function useFulfilmentModeRouteGuard(): void {
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const path = useAddress((address) => address.pathname);
  const { mode } = useOutletFulfilmentMode(storeId);
  useEffect(() => {
    // Runs again when the mode changes, not only on navigation.
    if (storeId && isFulfilmentPathHidden(path, mode)) router.replace('/(tabs)/orders');
  }, [storeId, path, mode]);
}
