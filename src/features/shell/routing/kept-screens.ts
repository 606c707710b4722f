import { isTabRoute, type Route } from './route-table.ts';

/** Forms and lists under the screen in view; more than these are built anew on the way back. */
const MAX_STACKED = 6;

export const screenKey = (route: Route): string =>
  isTabRoute(route) ? route.pathname : `${route.depth}:${route.pathname}`;

/** The screens that stay mounted once `next` is shown, `next` last: every tab visited, and what Back returns to. */
export function keepScreens(kept: Route[], next: Route): Route[] {
  const tabs = kept.filter((route) => isTabRoute(route) && route.path !== next.path);
  const stacked = isTabRoute(next) ? [] : kept.filter((route) => !isTabRoute(route) && route.depth < next.depth);
  return [...tabs, ...stacked.slice(-MAX_STACKED), next];
}
