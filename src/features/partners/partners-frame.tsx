/*
 * Guards the partner pages and gives them a common frame. PartnersLayout supplies
 * PartnersAccessGate as the GateContext value; the gate reads the scope, shows a placeholder or a
 * refusal while it is shut, and publishes the scope through ScopeContext. Pages beneath it take
 * the scope from useGatedScope and wrap themselves in PartnersPage. The path helpers pick till or
 * Control Centre addresses from the current path.
 */
import { Activity, createContext, type ReactNode, use } from 'react';
import { router, useRoute, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { GateContext, type GateProps } from '#features/shell/routing/route-gate.tsx';
import { useAddress } from '#platform/navigation.ts';
import { CONTROL_CENTRE_HOME_HREF, isInControlCentre, pathsMatch, TILL_HOME_HREF } from '#services/navigation/paths.ts';
import { partnerErrorMessage } from '#services/partners/partner-text.ts';
import { FORM_SCREEN_WIDE_MAX_WIDTH, Obstacle, Page, type PageProps, Placeholder, showInfo } from '#ui/index.ts';
import { type PartnersScope, usePartnersScope } from './use-partners-scope.ts';

const ScopeContext = createContext<PartnersScope | null>(null);

/** The scope that the gate has let through. */
export function useGatedScope(): PartnersScope {
  const scope = use(ScopeContext);
  // The context starts as null, so a page rendered outside the gate fails here at once instead of
  // running without an outlet.
  if (!scope) throw new Error('useGatedScope must be used under /partners');
  return scope;
}

const homeAt = (path: string) => (isInControlCentre(path) ? '/merchant/partners' : '/partners');

/** The same pages stand at a till and in the Control Centre, and lead on to those beside them. */
export const partnersHome = () => homeAt(useAddress.getState().pathname);

export function usePartnersBack() {
  const { pathname } = useRoute();
  const home = homeAt(pathname);
  const above = isInControlCentre(pathname) ? CONTROL_CENTRE_HOME_HREF : TILL_HOME_HREF;
  // At the till, /partners/abc gives /partners as the place to go back to, while /partners itself
  // gives the till home.
  return useSafeBackHandler(pathsMatch(pathname, home) ? above : home);
}

/**
 * Caller props are spread last, so a page can replace the eyebrow, width or back handler. The gate
 * also renders this outside ScopeContext, where the eyebrow is undefined.
 */
export function PartnersPage(props: PageProps) {
  return (
    <Page
      eyebrow={use(ScopeContext)?.outletName}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onBack={usePartnersBack()}
      {...props}
    />
  );
}

function PartnersAccessGate({ children }: GateProps) {
  const scope = usePartnersScope();
  const { storeId, loading, canRead } = scope;
  const isOpen = !loading && storeId !== null && canRead;
  const refusal = storeId ? (
    <Obstacle
      icon="lock-closed-outline"
      title="No access to Partners"
      reason="You need the Partners permission to view partners. Ask a manager or owner."
    />
  ) : (
    <Obstacle
      icon="storefront-outline"
      title="Choose an outlet"
      reason="Partners are managed per outlet. Pick the outlet you are working in, then open Partners again."
    />
  );
  // The key ties the kept pages to one outlet: picking another mounts them afresh, so state typed
  // for one outlet does not carry over to the next.
  return (
    <>
      {!isOpen && <PartnersPage>{loading ? <Placeholder /> : refusal}</PartnersPage>}
      {/* Hidden, not removed: rights are checked again when the network returns, and a half-filled form must survive. */}
      {storeId && (
        <Activity key={storeId} mode={isOpen ? 'visible' : 'hidden'}>
          <ScopeContext value={{ ...scope, storeId }}>{children}</ScopeContext>
        </Activity>
      )}
    </>
  );
}

export const PartnersLayout = ({ children }: { children?: ReactNode }) => (
  <GateContext value={PartnersAccessGate}>{children}</GateContext>
);

export const openPartner = (id: string, tab?: 'benefits') =>
  router.push({ pathname: `${partnersHome()}/[id]`, params: { id, ...(tab && { tab }) } });

/** An `onError` that tells of the failure in a dialog. */
export const failureDialog = (title: string, fallback: string) => (error: unknown) =>
  showInfo(title, partnerErrorMessage(error, fallback));
