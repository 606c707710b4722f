// The routes that a page lands on before it knows where the user belongs.
import { useEffect } from 'react';
import { clearDeepLinkIntent, peekDeepLinkIntent } from '#services/navigation/deep-link.ts';
import { OUTLET_PICKER_HREF, REGISTER_HREF, resolveNoOutletLanding } from '#services/navigation/paths.ts';
import { navigateToUnauthenticatedLanding } from '#services/navigation/unauthenticated-landing.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Redirect } from '../navigation.tsx';
import { WaitingPage } from '../waiting-page.tsx';

function UnauthenticatedLandingRedirect() {
  // The empty dependency list ties the navigation to the mount, and void discards its result,
  // because React accepts nothing but a cleanup function from an effect.
  useEffect(() => void navigateToUnauthenticatedLanding(), []);
  return <WaitingPage />;
}

export function IndexRoute() {
  const { isAuthenticated, selectedStore, user } = useAuthStore();
  if (!isAuthenticated) return <UnauthenticatedLandingRedirect />;
  // With an outlet open, a held deep link wins over the register. It is peeked at and not cleared,
  // so the guard can still follow it until arrival.
  return (
    <Redirect href={selectedStore ? (peekDeepLinkIntent() ?? REGISTER_HREF) : resolveNoOutletLanding(user?.role)} />
  );
}

export function NotFoundRoute() {
  const { isAuthenticated, selectedStore } = useAuthStore();
  // An address without a page is no place to return to. The hook stands above the early return
  // because React needs the same hooks at each render.
  useEffect(clearDeepLinkIntent, []);
  if (!isAuthenticated) return <UnauthenticatedLandingRedirect />;
  return <Redirect href={selectedStore ? REGISTER_HREF : OUTLET_PICKER_HREF} />;
}

/** An outlet's team where one is open, else the business's. */
export function TeamRedirect() {
  const hasOutlet = useAuthStore((state) => state.selectedStore !== null);
  return <Redirect href={hasOutlet ? '/(tabs)/users' : '/merchant/team'} />;
}
