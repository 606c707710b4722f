// A reload or the Back button skips outlet entry, so two hooks repeat its set-up and device checks.
import { useEffect, useRef } from 'react';
import { isTabRoute } from '#features/shell/routing/route-table.ts';
import { currentRoute } from '#features/shell/routing/routes.ts';
import { attempt } from '#lib/attempt.ts';
import { router, useAddress } from '#platform/navigation.ts';
import { recallDeviceAuth } from '#services/auth/devices/device-authorization.ts';
import { deviceAuthRequiresWall } from '#services/auth/devices/device-denial.ts';
import { followOutletIntoControlCentre } from '#services/merchant/active-merchant.ts';
import { isWithin } from '#services/navigation/paths.ts';
import { deviceWallHref, resolveSetupRoute } from '#services/outlets/entry/post-entry.ts';
import { startPartnerPricingSync } from '#services/till/cart/partner-sync.ts';
import { useAuthStore } from '#state/auth-store.ts';

/** The outlet in whose workspace the member is now. */
function workspaceInView(): string | undefined {
  const { isAuthenticated, selectedStore } = useAuthStore.getState();
  const route = currentRoute();
  return isAuthenticated && (isTabRoute(route) || isWithin(route.pathname, '/store')) ? selectedStore?.id : undefined;
}

/** Leads to the wizard or the waiting room when the outlet turns out to need set-up. */
export function useOwnerFirstRunWizard(): void {
  const { isAuthenticated, selectedStore, user } = useAuthStore();
  const pathname = useAddress((address) => address.pathname);
  const watch = useRef({ running: false }).current;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may change the answer
  useEffect(() => {
    const storeId = workspaceInView();
    if (!storeId || watch.running) return;
    watch.running = true;
    void attempt('[OwnerPostEntry] Set-up check failed', () => resolveSetupRoute(storeId)).then((href) => {
      watch.running = false;
      if (workspaceInView() !== storeId) return;
      if (href) router.replace(href);
    });
  }, [isAuthenticated, selectedStore, user, pathname]);
}

/** Redirects to the blocked-device screen when the cloud last reported this device as blocked. */
function useDeviceWall(): void {
  const selectedId = useAuthStore((state) => state.isAuthenticated && state.selectedStore?.id);
  const pathname = useAddress((address) => address.pathname);

  // biome-ignore lint/correctness/useExhaustiveDependencies: they decide which workspace is in view
  useEffect(() => {
    const storeId = workspaceInView();
    if (!storeId) return;
    void attempt('[outlet-entry] Could not recall the device status', async () => {
      if (deviceAuthRequiresWall(await recallDeviceAuth(storeId))) router.replace(deviceWallHref(storeId));
    });
  }, [selectedId, pathname]);
}

export function WorkspaceWatchers(): null {
  useEffect(startPartnerPricingSync, []);
  useEffect(followOutletIntoControlCentre, []);
  useDeviceWall();
  useOwnerFirstRunWizard();
  return null;
}
