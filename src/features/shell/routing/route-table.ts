// The route tree, read from file names: a folder is a segment, "(group)" is none, "[name]" is a parameter,
// "index" is the folder itself and "_layout" wraps everything beside and below it.
import type { ComponentType, ReactNode } from 'react';
import { attemptSync } from '#lib/attempt.ts';
import { type Address, barePath } from '#platform/navigation.ts';

export type RouteComponent = ComponentType<{ children?: ReactNode }>;

export interface RouteCode {
  default: RouteComponent;
  /** Stands around the screen. The ways in have none. */
  Gate?: RouteComponent;
}

export type RouteLoader = () => Promise<RouteCode>;

interface RouteEntry {
  /** As in the file's name, groups included: ["(tabs)", "orders"]. */
  segments: string[];
  /** "/product/:id" */
  path: string;
  /** Outermost first. */
  layouts: RouteLoader[];
  screen: RouteLoader;
}

export interface Route extends RouteEntry, Address {
  /** Of the query and of the path. */
  params: Record<string, string | undefined>;
}

const NOT_FOUND = '+not-found';

/** "/product/create" goes before "/product/:id", and both before the catch-all. */
const looseness = (path: string) => (path === '*' ? Number.MAX_SAFE_INTEGER : path.split(':').length);

/** The values of the pattern's parameters; null when the address is another, or is garbled. */
function matchPath(wanted: readonly string[], given: readonly string[]): Route['params'] | null {
  if (wanted[0] === '*') return {};
  if (wanted.length !== given.length) return null;
  const params: Route['params'] = {};
  for (const [position, part] of wanted.entries()) {
    const text = given[position] ?? '';
    const value = part.startsWith(':') && attemptSync('[Routes] Garbled address', () => decodeURIComponent(text));
    if (value) params[part.slice(1)] = value;
    else if (part !== text) return null;
  }
  return params;
}

/** `files` are named from app/ without extension. Of two with the same address, the earlier holds. */
export function createRouteTable(files: [name: string, load: RouteLoader][]): (address: Address) => Route {
  const loaders = new Map(files);
  const entries = new Map<string, RouteEntry>();
  for (const [name, screen] of files) {
    const parts = name.split('/');
    if (parts.at(-1) === '_layout') continue;
    const segments = parts.filter((part) => part !== 'index');
    const path = name === NOT_FOUND ? '*' : barePath(`/${segments.join('/')}`).replace(/\[(\w+)\]/g, ':$1');
    const layouts = parts.flatMap((_, end) => loaders.get(`${parts.slice(0, end).join('/')}/_layout`) ?? []);
    const shape = path.replace(/:\w+/g, ':');
    if (!entries.has(shape) || name === 'index') entries.set(shape, { segments, path, layouts, screen });
  }
  const routes = [...entries.values()]
    .sort((a, b) => looseness(a.path) - looseness(b.path))
    .map((route) => ({ route, wanted: route.path.split('/') }));
  return (address) => {
    const given = address.pathname.split('/');
    for (const { route, wanted } of routes) {
      const found = matchPath(wanted, given);
      if (!found) continue;
      return { ...route, ...address, params: { ...Object.fromEntries(new URLSearchParams(address.search)), ...found } };
    }
    throw new Error(`The route tree has no ${NOT_FOUND} file`);
  };
}

export const isTabRoute = ({ segments }: Pick<Route, 'segments'>): boolean => segments[0] === '(tabs)';

export const isAuthRoute = ({ segments }: Pick<Route, 'segments'>): boolean =>
  segments[0] === 'auth' || segments[0] === '(auth)';
