import { isTabRoute, type Route } from './route-table.ts';

/** Forms and lists under the screen in view; more than these are built anew on the way back. */
const MAX_STACKED = 6;

/** A new paper starts empty, on the day on which it is begun. */
const isNewPaper = ({ path }: Route) => /\/(new|create)$/.test(path);

const isKeptTab = (route: Route) => isTabRoute(route) && !isNewPaper(route);

export const screenKey = (route: Route): string =>
  isKeptTab(route) ? route.pathname : `${route.depth}:${route.pathname}`;

/** The screens that stay mounted once `next` is shown, `next` last: every tab visited, and what Back returns to. */
export function keepScreens(kept: Route[], next: Route): Route[] {
  const tabs = kept.filter((route) => isKeptTab(route) && route.path !== next.path);
  const stacked = isKeptTab(next) ? [] : kept.filter((route) => !isKeptTab(route) && route.depth < next.depth);
  return [...tabs, ...stacked.slice(-MAX_STACKED), next];
}
