import { type Href, parseHref, useAddress } from '#platform/navigation.ts';
import { PLANNED_SCREENS } from './planned-screens.ts';
import { createRouteTable, type Route, type RouteComponent, type RouteLoader } from './route-table.ts';

const files = import.meta.glob<{ default: RouteComponent }>(['/app/**/*.tsx', '!/app/_layout.tsx']);
const plannedScreen: RouteLoader = () => import('./planned-screen.tsx');

export const matchAddress = createRouteTable([
  ...Object.entries(files).map(([file, load]): [string, RouteLoader] => [
    file.slice('/app/'.length, -'.tsx'.length),
    load,
  ]),
  ...PLANNED_SCREENS.map((name): [string, RouteLoader] => [name, plannedScreen]),
]);

export const matchHref = (href: Href): Route => matchAddress({ ...parseHref(href), depth: 0 });

export const currentRoute = (): Route => matchAddress(useAddress.getState());

const loaded = new Map<RouteLoader, RouteComponent>();

export const componentOf = (loader: RouteLoader): RouteComponent | undefined => loaded.get(loader);

export const isRouteLoaded = (route: Route): boolean => [...route.layouts, route.screen].every(componentOf);

export async function loadRoute(route: Route): Promise<void> {
  await Promise.all([...route.layouts, route.screen].map(async (load) => loaded.set(load, (await load()).default)));
}

/** Preloads a screen's code. A failure is ignored here: it recurs, and is shown, when the screen opens. */
export const preloadRoute = (href: Href): void => void loadRoute(matchHref(href)).catch(() => {});
