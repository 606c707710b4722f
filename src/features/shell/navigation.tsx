// What a screen needs to know where it is and to go elsewhere.
import { createContext, use, useCallback, useEffect } from 'react';
import { type Href, type Path, pathOf, router, useAddress } from '#platform/navigation.ts';
import { safeGoBack } from '#services/navigation/safe-back.ts';
import type { Route } from './routing/route-table.ts';

export { type Href, type Path, pathOf, router } from '#platform/navigation.ts';

export const RouteContext = createContext<Route | null>(null);

/** The screen's own route: a hidden, still mounted screen keeps the route it was last shown with. */
export function useRoute(): Route {
  const route = use(RouteContext);
  if (!route) throw new Error('useRoute must be used within a screen; elsewhere there is useAddress');
  return route;
}

/** The parameters of the path and of the query. */
export const useRouteParams = (): Route['params'] => useRoute().params;

/** What is asked only for a Back is no part of the script that the sign-in page waits for. */
async function pageAboveThis(): Promise<Path | undefined> {
  const { pageAbove } = await import('./routing/pages.ts');
  return pageAbove(useAddress.getState().pathname);
}

/** Back; where there is nothing to go back to, to `fallback`, to the page above or else to the workspace's home. */
export const useSafeBackHandler = (fallback?: Path): (() => void) =>
  useCallback(
    async () => safeGoBack({ fallback: fallback ?? (await pageAboveThis().catch(() => undefined)) }),
    [fallback],
  );

export function Redirect({ href }: { href: Href }): null {
  const path = pathOf(href);
  useEffect(() => router.replace(path), [path]);
  return null;
}
