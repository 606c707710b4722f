/*
 * Fills the hook registries of the database, platform, auth, cloud, desktop, outbox, navigation
 * and sync engine code with functions from elsewhere, so that a module that declares a hook need
 * not import what answers it. wireApp runs the steps in a fixed order, and a step hangs its hooks
 * before it starts its watchers. Several steps add to the same registry, each under names of its
 * own. None of them awaits anything, so promise callbacks and later events get their turn only
 * when the last step has returned.
 */
import { dbHooks } from '#db/hooks.ts';
import { relayDataEventsBetweenTabs } from '#db/tab-relay.ts';
import { platformHooks } from '#platform/hooks.ts';
import { router } from '#platform/navigation.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { ensureStoragePersistence } from '#platform/storage-persistence.ts';
import { getOdStaffToken } from '#services/auth/console-session.ts';
import { authHooks, sessionEnded } from '#services/auth/hooks.ts';
import { noticeForbidden } from '#services/auth/permissions/permission-notice.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { renewRejectedToken } from '#services/auth/session/server-session.ts';
import { invalidateSessionAndPrompt } from '#services/auth/session/session-expiry.ts';
import { signOutOnAppQuit } from '#services/auth/session/shutdown.ts';
import { watchSession } from '#services/auth/session/watch-session.ts';
import { scrubPinFromBrowserLocation } from '#services/auth/sign-in/pending-store-login.ts';
import { apiHooks } from '#services/cloud/hooks.ts';
import { loginFailureHooks } from '#services/cloud/login-failure.ts';
import { desktopHooks } from '#services/desktop/hooks.ts';
import { guardOpenSales } from '#services/desktop/pending-sale.ts';
import { navigationHooks } from '#services/navigation/hooks.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { resolveWorkspaceLanding } from '#services/outlets/entry/workspace-landing.ts';
import { forceReconnectPrinter, printTestPage, resumePrintQueue } from '#services/printing/triggers.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';
import { connectSocketWithSession } from '#services/sync/socket/follow-session.ts';
import { startPartnerPricingSync } from '#services/till/cart/partner-sync.ts';
import { repointLiveCartAndParked } from '#services/till/session/customer-merge.ts';
import { bindTillToStore, followTillOwner, releaseTill } from '#services/till/session/ownership.ts';
import { flushTillPersist, watchTillStorage } from '#services/till/session/persistence.ts';
import { useAppSettingsStore } from '#stores/app-settings-store.ts';
import { useCartStore } from '#stores/cart-store.ts';
import { useOnboardingStore } from '#stores/onboarding-store.ts';
import { isOutletLaunchActive } from '#stores/outlet-launch-store.ts';
import { followAppearance } from '#ui/theme/appearance.ts';

/** What the API client needs of the session. Tests of a signed-in device wire this alone. */
export function wireApiToSession(): void {
  platformHooks.hang({ getOdStaffToken });
  apiHooks.hang({ refreshSession: renewRejectedToken, invalidateSessionAndPrompt, forbidden: noticeForbidden });
}

function wireAuth(): void {
  // Goes first, so that whatever is wired below meets the location already scrubbed.
  scrubPinFromBrowserLocation();
  wireApiToSession();
  loginFailureHooks.hang({
    // The module is fetched at the first call and not at start. Later calls import it again, but
    // it is evaluated once.
    runLoginConnectivityProbes: async () =>
      (await import('#services/auth/sign-in/connectivity-probes.ts')).runLoginConnectivityProbes(),
  });
  desktopHooks.hang({ signOutOnQuit: signOutOnAppQuit });
  authHooks.hang({
    navigate: router.replace,
    // The wrapper passes no arguments on, whatever the caller of the hook gives it.
    syncNow: () => triggerForegroundSync(),
    converge: async (...args) => (await import('#services/sync/download/convergence.ts')).converge(...args),
  });
  // Comes after the hooks above, so that what the watcher sets off finds them hung.
  watchSession();
}

function wireDatabase(): void {
  dbHooks.hang({
    reconcileAllFloorInventoryFromLedger: async (db) =>
      (await import('#services/inventory/ledger-reconcile.ts')).reconcileAllFloorInventoryFromLedger(db),
  });
  relayDataEventsBetweenTabs();
}

function wireDevice(): void {
  void ensureStoragePersistence();
  connectSocketWithSession();
  // In a browser the desktop module is not even fetched. Start does not wait for it on a desktop
  // either.
  if (isDesktopHost()) void import('#services/desktop/lifecycle.ts').then((host) => host.installDesktopHostLifecycle());
}

/** What sync needs to run. Tests of a syncing device wire this. */
export function wireSyncEngine(): void {
  outboxHooks.hang({ assertCanMutateOffline });
  // Gives back the module itself, not the result of a call, so the caller picks what it runs from
  // it.
  engineHooks.hang({ loadEngine: () => import('#services/sync/engine/run-cycle.ts') });
}

/** What sync does for sales. Tests of a selling device wire this. */
export function wireSales(): void {
  engineHooks.hang({
    restoreNulledCashierIds: async () =>
      (await import('#services/sales/transactions/restore-cashiers.ts')).restoreNulledCashierIds(),
  });
}

function wireTill(): void {
  // This is the getter and not a snapshot: each cart() below reads the cart as it is at that
  // moment.
  const cart = useCartStore.getState;
  authHooks.hang({
    // The async wrapper makes a throw from releaseTill a rejected promise for whoever awaits the
    // hook.
    releaseTill: async (end) => releaseTill(end),
    tillStoreId: async () => cart().storeId,
    bindTillToStore: async (storeId) => bindTillToStore(storeId),
  });
  desktopHooks.hang({ flushTillPersist: async () => flushTillPersist() });
  outboxHooks.hang({ repointLiveCartAndParked });
  // Answers at once, without a promise: no items gives 0 > 0, so false, and one item gives true.
  engineHooks.hang({ cartHasItems: () => cart().items.length > 0 });
  followTillOwner();
  watchTillStorage();
  guardOpenSales();
  startPartnerPricingSync();
}

function wireOutlets(): void {
  dbHooks.hang({ isOutletLaunchActive });
  // The reset function is taken from the store once, here, so the store has to keep that same
  // function when its state changes.
  sessionEnded.subscribe(useOnboardingStore.getState().reset);
  navigationHooks.hang({
    enterOutletAndNavigate: async (outlet) =>
      (await import('#services/outlets/entry/launch.ts')).enterOutletAndNavigate(outlet),
    resolveWorkspaceLanding,
  });
}

function wirePrinting(): void {
  desktopHooks.hang({ printTestPage, forceReconnectPrinter });
  // The same function as in the desktop registry above: the engine reads its own hooks and would
  // not find it there.
  engineHooks.hang({ forceReconnectPrinter });
  void resumePrintQueue();
}

/** The one place where the rooms are wired together. Runs once, before the first screen. */
export function wireApp(): void {
  followAppearance(useAppSettingsStore);
  wireDatabase();
  wireAuth();
  wireDevice();
  wireOutlets();
  wireTill();
  wireSyncEngine();
  wireSales();
  wirePrinting();
}
