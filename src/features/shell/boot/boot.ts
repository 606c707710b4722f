import { create } from 'zustand';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { restoreDurableStorage } from '#platform/durable-storage.ts';
import { followHistory, uncheckedPath, useAddress } from '#platform/navigation.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { checkAuth } from '#services/auth/session/restore.ts';
import { captureInitialDeepLink } from '#services/navigation/deep-link.ts';
import { primeUnauthenticatedLanding } from '#services/navigation/unauthenticated-landing.ts';
import { loadPartsOfAnyPage } from '#ui/later.tsx';
import { forgetReachedDeepLink, startNavigationGuard } from '../routing/guard.ts';
import { isAuthRoute } from '../routing/route-table.ts';
import { currentRoute, preloadRoute } from '../routing/routes.ts';
import { followSession } from './follow-session.ts';
import { hideSplash, waitForPage } from './page-ready.ts';

const AUTH_TIMEOUT_MS = 10_000;
const LANDING_DELAY_MS = 1500;
/** No frame is waited for, as a hidden page draws none. */
const FIRST_PICTURE_MS = 100;

export const useBoot = create(() => ({ authReady: false, appReady: false }));

function rememberOpeningAddress(): void {
  const { pathname, search } = useAddress.getState();
  if (pathname !== '/') forgetReachedDeepLink();
  if (!isAuthRoute(currentRoute())) captureInitialDeepLink(pathname + search);
}

/** What a power cut took from the page's storage is put back before a session reads it. The sign-in need not wait. */
async function restoreStorage(): Promise<void> {
  const restore = () => attempt('[RootLayout] Could not restore the storage', restoreDurableStorage);
  if (await secureStorage.getUserId()) await withTimeoutOr(restore(), AUTH_TIMEOUT_MS, undefined);
  else setTimeout(restore, LANDING_DELAY_MS);
}

async function restoreSession(): Promise<void> {
  const checked = attempt('[RootLayout] Auth check failed', checkAuth).then(() => true);
  if (!(await withTimeoutOr(checked, AUTH_TIMEOUT_MS, false))) console.warn('[RootLayout] Auth check timed out');
}

/** Runs once for each page. */
export async function boot(): Promise<void> {
  followHistory();
  rememberOpeningAddress();
  preloadRoute(uncheckedPath(useAddress.getState().pathname));
  // On a new device this check has to open the database. The sign-in needs it only for "Back", so it renders first.
  if (isAuthRoute(currentRoute())) setTimeout(primeUnauthenticatedLanding, LANDING_DELAY_MS);
  else primeUnauthenticatedLanding();
  followSession();
  const pageReady = waitForPage();
  await restoreStorage();
  await restoreSession();
  startNavigationGuard();
  useBoot.setState({ authReady: true });
  hideSplash();
  setTimeout(loadPartsOfAnyPage, FIRST_PICTURE_MS);
  await pageReady;
  useBoot.setState({ appReady: true });
}
