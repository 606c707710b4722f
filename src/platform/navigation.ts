// The page's address and the ways to change it. Without a window the address lives in memory.
import { create } from 'zustand';
import { type Href, type Path, type RouteParams, uncheckedPath } from './href.ts';

export { type Href, type Path, type RouteParams, uncheckedPath };

export interface Address {
  pathname: string;
  search: string;
  /** How many steps Back can take inside the app. */
  depth: number;
  /** What was typed on the page before is not wanted any more. */
  gaveUp?: boolean;
  /** Reached by the browser's Back or Forward. */
  isReturn?: boolean;
}

const GROUP = /\/\([^/)]*\)/g;

/** The path alone: no query, fragment, group or trailing slash. The desktop host starts on "/index.html". */
export function barePath(path: string): string {
  const bare = (path.split(/[?#]/)[0] ?? '').replace(GROUP, '').replace(/\/+$/, '');
  return bare === '' || bare === '/index.html' ? '/' : bare;
}

function withParams(search: string, params: RouteParams): string {
  const query = new URLSearchParams(search);
  for (const [name, value] of Object.entries(params)) {
    if (value == null) query.delete(name);
    else query.set(name, String(value));
  }
  return query.size ? `?${query}` : '';
}

export function parseHref(
  href: string | { pathname: string; params?: RouteParams },
): Pick<Address, 'pathname' | 'search'> {
  const { pathname: text, params = {} } = typeof href === 'string' ? { pathname: href } : href;
  const rest = { ...params };
  const path = barePath(text).replace(/\[(\w+)\]/g, (_, name: string) => {
    rest[name] = undefined;
    return encodeURIComponent(params[name] ?? '');
  });
  // One leading slash, so that no address can name another site.
  return { pathname: path.replace(/^[/\\]*/, '/'), search: withParams(/\?[^#]*/.exec(text)?.[0] ?? '', rest) };
}

export function pathOf(href: Href): Path {
  const { pathname, search } = parseHref(href);
  return uncheckedPath(pathname + search);
}

const page = globalThis.window?.history ? window : null;

const readAddress = (): Address => ({
  pathname: barePath(page?.location.pathname ?? '/'),
  search: page?.location.search ?? '',
  depth: page?.history.state?.depth ?? 0,
});

export const useAddress = create<Address>(readAddress);

let givesUp = false;

/** The page that is about to be left forgets what was typed on it, although it may stay mounted for the way back. */
export function giveUpPage(): void {
  givesUp = true;
}

function arrive(address: Address): void {
  useAddress.setState({ isReturn: false, ...address, gaveUp: givesUp });
  givesUp = false;
}

function go(href: Href, steps: 0 | 1): void {
  const current = useAddress.getState();
  const { pathname, search } = parseHref(href);
  if (pathname === current.pathname && search === current.search) return;
  const depth = current.depth + steps;
  if (steps) page?.history.pushState({ depth }, '', pathname + search);
  else page?.history.replaceState({ ...page.history.state, depth }, '', pathname + search);
  arrive({ pathname, search, depth });
}

let guard: ((leave: () => unknown, mayStay?: boolean) => Promise<void>) | undefined;

/** Has `ask` decide whenever somebody wants to leave the page. */
export function guardPage(ask: typeof guard): void {
  guard = ask;
}

/** For every way out that somebody chooses. What the app does by itself, such as a sign-out, asks nobody. */
export function leavePage(leave: () => void): void {
  if (guard) void guard(leave);
  else leave();
}

/** The same for `work` that ends on another page unless it fails. */
export const leavePageFor = (work: () => Promise<void>): Promise<void> => (guard ? guard(work, true) : work());

let isReloading = false;

export const isReloadingByItself = (): boolean => isReloading;

/** For a page that must not go on as it is, whatever is half typed on it. */
export function reloadAtOnce(): void {
  isReloading = true;
  location.reload();
}

/** False while something typed on the page would be missed. */
export const mayReload = (): boolean => dispatchEvent(new Event('may-reload', { cancelable: true }));

export const router = {
  push(href: Href): void {
    if (parseHref(href).pathname === useAddress.getState().pathname) go(href, 1);
    else leavePage(() => go(href, 1));
  },
  replace: (href: Href): void => go(href, 0),
  /** Screens use `safeGoBack`, which also works where there is nothing to go back to. */
  back: (): void => page?.history.back(),
  canGoBack: (): boolean => useAddress.getState().depth > 0,
  /** Changes the query in place; null or undefined removes a parameter. */
  setParams(params: RouteParams): void {
    const { pathname, search } = useAddress.getState();
    go(uncheckedPath(pathname + withParams(search, params)), 0);
  },
};

/** Starts following the browser's Back and Forward. */
export function followHistory(): void {
  const address = readAddress();
  if (page && page.location.pathname !== address.pathname) {
    page.history.replaceState(page.history.state, '', parseHref(address.pathname).pathname + address.search);
  }
  useAddress.setState(readAddress());
  page?.addEventListener('popstate', () => arrive({ ...readAddress(), isReturn: true }));
}
