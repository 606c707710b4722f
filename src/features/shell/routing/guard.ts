// Keeps the address in step with who is signed in, and returns them to the address the app was opened on.

import { attempt } from '#lib/attempt.ts';
import { router, useAddress } from '#platform/navigation.ts';
import {
  clearDeepLinkIntent,
  deepLinkArrivedAt,
  markDeepLinkArrived,
  peekDeepLinkIntent,
  recordDeepLinkRestore,
  resolveDeepLinkRestore,
} from '#services/navigation/deep-link.ts';
import { useGuardHolds } from '#services/navigation/guard-hold.ts';
import { REGISTER_HREF, resolveNoOutletLanding } from '#services/navigation/paths.ts';
import { navigateToUnauthenticatedLanding } from '#services/navigation/unauthenticated-landing.ts';
import { resolveWorkspaceLanding } from '#services/navigation/workspace-landing.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { isOutletLaunchActive, useOutletLaunchStore } from '#state/outlet-launch-store.ts';
import { awaitsConsole, type Landing, landingFor } from './guard-rules.ts';
import { isAuthRoute, type Route } from './route-table.ts';
import { currentRoute, matchHref } from './routes.ts';

async function goToWorkspace(): Promise<void> {
  // Kept to be compared by identity after the wait: a different address object means that somebody
  // has navigated meanwhile.
  const from = useAddress.getState();
  const storeId = useAuthStore.getState().selectedStore?.id;
  if (!storeId) return;
  const href = await attempt('[RootLayoutNav] Could not resolve the workspace landing', () =>
    resolveWorkspaceLanding(storeId),
  );
  // The session is read afresh, since a sign-out, a change of outlet or another navigation may
  // have happened during the await. In each of these cases the late answer is dropped.
  const { isAuthenticated, selectedStore } = useAuthStore.getState();
  if (isAuthenticated && selectedStore?.id === storeId && useAddress.getState() === from) {
    router.replace(href ?? REGISTER_HREF);
  }
}

/**
 * Role and store id are read inside the functions, so they are those of the moment of leaving, not
 * of module load.
 */
const GO: Record<Landing, () => unknown> = {
  workspace: goToWorkspace,
  'no-outlet': () => router.replace(resolveNoOutletLanding(useAuthStore.getState().user?.role)),
  'device-wall': () => router.replace({ pathname: '/(auth)/device-auth', params: { storeId: activeStoreId() } }),
  'sign-up': () => router.replace('/(auth)/passcode'),
  'signed-out': navigateToUnauthenticatedLanding,
};

function restoreDeepLink(route: Route): void {
  const intent = peekDeepLinkIntent();
  if (!intent) return;
  const auth = useAuthStore.getState();
  // A link into an outlet waits until one is open.
  const inAuthFlow = !auth.isAuthenticated || isAuthRoute(route) || landingFor(matchHref(intent), auth) !== null;
  // For a signed-in user without an outlet, a link to a tab screen makes landingFor answer
  // 'no-outlet', so inAuthFlow is true here.
  const step = resolveDeepLinkRestore({ intent, pathname: route.pathname, inAuthFlow, arrivedAt: deepLinkArrivedAt() });
  if (step?.action === 'arrived') markDeepLinkArrived();
  if (step?.action === 'clear') clearDeepLinkIntent();
  // recordDeepLinkRestore runs just for a 'go' step and can veto the navigation by returning
  // false.
  if (step?.action === 'go' && recordDeepLinkRestore()) router.replace(step.href);
}

/** After the user has interacted with the linked screen, stop sending them back to it. */
export function forgetReachedDeepLink(): void {
  // Before the arrival is marked, a tap or key leaves the intent alone, so input during sign-in
  // doesn't lose the link.
  if (deepLinkArrivedAt() !== null) clearDeepLinkIntent();
}

function check(): void {
  // One of these conditions is enough to suspend the guard. Holds and launches live in subscribed
  // stores, so their end brings a new check.
  if (useGuardHolds.getState().count > 0 || isOutletLaunchActive() || awaitsConsole()) return;
  const route = currentRoute();
  const landing = landingFor(route, useAuthStore.getState());
  if (landing) GO[landing]();
  else restoreDeepLink(route);
}

/** Returns the function that stops the guard. */
export function startNavigationGuard(): () => void {
  let timer: ReturnType<typeof setTimeout>;
  // Deferred by a task, so that the code that changed the session can navigate first.
  const checkSoon = () => {
    // Restarting the timer merges a burst: three store changes in one task lead to one check,
    // which sees the final state.
    clearTimeout(timer);
    timer = setTimeout(check);
  };
  const stops = [useAddress, useAuthStore, useGuardHolds, useOutletLaunchStore].map((store) =>
    store.subscribe(checkSoon),
  );
  // One abort takes off all three listeners.
  const input = new AbortController();
  for (const type of ['pointerdown', 'keydown', 'popstate']) {
    window.addEventListener(type, forgetReachedDeepLink, { capture: true, signal: input.signal });
  }
  // Subscriptions report later changes only, so the state at the start is checked directly.
  check();
  return () => {
    clearTimeout(timer);
    input.abort();
    for (const stop of stops) stop();
  };
}
