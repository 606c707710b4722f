import { type Href, parseHref, useAddress } from '#platform/navigation.ts';
import { createRouteTable, type Route, type RouteCode, type RouteLoader } from './route-table.ts';

const wayIn = import.meta.glob<RouteCode>(['/app/index.tsx', '/app/auth/*.tsx']);

// Every screen's files, rights and most icons would be a fifth of the sign-in's script, so they come with the first other
// screen.
const loaderOf = (file: string): RouteLoader =>
  wayIn[file] ?? (() => import('./screen-files.ts').then(({ loadScreen }) => loadScreen(file)));

export const matchAddress = createRouteTable(
  Object.keys(import.meta.glob(['/app/**/*.tsx', '!/app/_layout.tsx'])).map((file): [string, RouteLoader] => [
    file.slice('/app/'.length, -'.tsx'.length),
    loaderOf(file),
  ]),
);

export const matchHref = (href: Href): Route => matchAddress({ ...parseHref(href), depth: 0 });

export const currentRoute = (): Route => matchAddress(useAddress.getState());

const loaded = new Map<RouteLoader, RouteCode>();

export const codeOf = (loader: RouteLoader): RouteCode | undefined => loaded.get(loader);

export const isRouteLoaded = (route: Route): boolean => [...route.layouts, route.screen].every(codeOf);

export async function loadRoute(route: Route): Promise<void> {
  await Promise.all([...route.layouts, route.screen].map(async (load) => loaded.set(load, await load())));
}

/** Preloads a screen's code. A failure is ignored here: it recurs, and is shown, when the screen opens. */
export const preloadRoute = (href: Href): void => void loadRoute(matchHref(href)).catch(() => {});
