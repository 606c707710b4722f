// A Back that never strands anybody: not on a blank page, not outside the workspace they are in.
import { leavePage, type Path, router, useAddress } from '#platform/navigation.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useWorkspaceModeStore, type WorkspaceMode } from '#state/workspace-mode-store.ts';
import { navigationHooks } from './hooks.ts';
import {
  CONTROL_CENTRE_HOME_HREF,
  isAuthOnboardingScreen,
  isWithin,
  normalizeNavPath,
  pathsMatch,
  resolveNoOutletLanding,
  TILL_HOME_HREF,
} from './paths.ts';
import { getCachedUnauthenticatedLanding } from './unauthenticated-landing.ts';

/**
 * Milliseconds that a step back gets to change the address before the fallback replaces the page.
 */
const SETTLE_MS = 280;

interface HomeContext {
  pathname: string;
  workspaceMode: WorkspaceMode;
  activeStopHref: Path | null;
  isAuthenticated: boolean;
  hasSelectedStore: boolean;
  role?: string | null;
  unauthenticatedLanding: Path;
}

/**
 * Onboarding screens are known by their last path segment, whatever comes before it.
 */
const isAuthPath = (path: string) =>
  isWithin(path, '/auth') || isAuthOnboardingScreen(normalizeNavPath(path).split('/').at(-1));

export function resolveContextualHomeHref(context: HomeContext): Path {
  // The order of these checks matters. The Control Centre comes first, so its pages lead to its
  // own home even when nobody is signed in; auth pages come before the workspace mode, so a
  // leftover field mode does not decide there.
  if (isWithin(context.pathname, CONTROL_CENTRE_HOME_HREF)) return CONTROL_CENTRE_HOME_HREF;
  if (!context.isAuthenticated) return context.unauthenticatedLanding;
  if (isAuthPath(context.pathname)) return resolveNoOutletLanding(context.role);
  // In the field without an active stop, the till home stands in.
  if (context.workspaceMode === 'field') return context.activeStopHref ?? TILL_HOME_HREF;
  return context.hasSelectedStore ? TILL_HOME_HREF : resolveNoOutletLanding(context.role);
}

function getContextualHomeHref(): Path {
  const { isAuthenticated, selectedStore, user } = useAuthStore.getState();
  return resolveContextualHomeHref({
    pathname: useAddress.getState().pathname,
    workspaceMode: useWorkspaceModeStore.getState().mode,
    activeStopHref: navigationHooks.activeStopHref(),
    isAuthenticated,
    hasSelectedStore: selectedStore !== null,
    role: user?.role,
    unauthenticatedLanding: getCachedUnauthenticatedLanding(),
  });
}

/**
 * Skips a candidate that is missing, blank or the current page. On a page that is its own fallback
 * the contextual home is taken, and null means that neither leads anywhere else.
 */
export const pickBackFallback = (currentPath: string, fallback: Path | undefined, contextualHome: Path) =>
  [fallback, contextualHome].find((href) => href?.trim() && !pathsMatch(href, currentPath)) ?? null;

let settleTimer: ReturnType<typeof setTimeout> | undefined;

function stepBack(fallback: Path | undefined): void {
  const from = useAddress.getState();
  // Worked out before the step back, while the address is still that of the page being left.
  const destination = pickBackFallback(from.pathname, fallback, getContextualHomeHref());
  const fallBack = (): void => {
    // Not when the page was left and opened again meanwhile: that makes a new address.
    if (destination && useAddress.getState() === from) router.replace(destination);
  };
  // A second Back within 280 ms drops the first one's timer, so that the new step gets its full
  // time to settle.
  clearTimeout(settleTimer);
  if (router.canGoBack()) {
    router.back();
    // A browser does not say when a step back led nowhere.
    settleTimer = setTimeout(fallBack, SETTLE_MS);
  } else {
    fallBack();
  }
}

/**
 * The step is passed as a callback, so address and stores are read when `leavePage` runs it, not
 * when Back is pressed.
 */
export const safeGoBack = ({ fallback }: { fallback?: Path } = {}): void => leavePage(() => stepBack(fallback));
