/*
 * Checks how an address finds its screen, where the guard sends a visitor, and which screens stay
 * mounted. One route table is built from a short list of file names, and `at` turns an address
 * into a route of that table. The guard and the kept screens are then tested with these routes, so
 * a mistake in matching can fail their tests too.
 */
import { describe, expect, test } from 'vitest';
import { parseHref } from '#platform/navigation.ts';
import { landingFor } from './guard-rules.ts';
import { keepScreens } from './kept-screens.ts';
import { createRouteTable, type Route, type RouteLoader } from './route-table.ts';

/**
 * Taken from `parseHref` itself, so the rows below may be strings as well as objects with a
 * pathname and params.
 */
type AnyHref = Parameters<typeof parseHref>[0];

/**
 * The order matters. `(auth)/index` and `index` share the address "/", and the plain `index` must
 * win although it comes later. `product/[id]` stands before `product/create`, so only the table's
 * sorting lets the fixed name go first.
 */
const FILES =
  `(auth)/index index +not-found (tabs)/_layout (tabs)/store (tabs)/orders (tabs)/bayloft/_layout (tabs)/bayloft/index
  (tabs)/transfers/new store/_layout store/team product/[id] product/create checkout merchant/index auth/login auth/welcome auth/signup
  (rail)/_layout (rail)/switch-store
  (auth)/waiting-room (auth)/store-selection (auth)/store-confirmation`.split(/\s+/);
/**
 * Matching reads only the names and never calls a loader, so the code behind each one can be a
 * stub.
 */
const match = createRouteTable(
  FILES.map((name): [string, RouteLoader] => [name, async () => ({ default: () => name })]),
);
const at = (href: AnyHref, depth = 0) => match({ ...parseHref(href), depth });

describe('the route table', () => {
  // The columns are the address, the file, the number of layouts and the params. "/bayloft" has
  // two layouts, from `(tabs)` and from its own folder. In "/product/7?id=8" the path's 7 beats
  // the query's 8, and "%E0" can't be decoded, so it falls through to the catch-all.
  test.each<[AnyHref, string, number, Route['params']]>([
    ['/index.html', '', 0, {}],
    ['/(tabs)/orders/?stage=new#top', '(tabs)/orders', 1, { stage: 'new' }],
    ['/store', '(tabs)/store', 1, {}],
    ['/store/team', 'store/team', 1, {}],
    ['/bayloft', '(tabs)/bayloft', 2, {}],
    ['/product/create', 'product/create', 0, {}],
    [
      { pathname: '/product/[id]', params: { id: 'a/b c', tab: 2, none: null } },
      'product/[id]',
      0,
      { id: 'a/b c', tab: '2' },
    ],
    ['/product/7?id=8', 'product/[id]', 0, { id: '7' }],
    ['/product/%E0', '+not-found', 0, {}],
    ['//elsewhere.example/orders', '+not-found', 0, {}],
  ])('%j is %j', (href, file, layouts, params) => {
    const route = at(href);
    expect([route.segments.join('/'), route.layouts.length, route.params]).toEqual([file, layouts, params]);
  });
});

describe('the guard', () => {
  // The order is that of the three landing columns below: signed out with an outlet still
  // remembered, signed in without one, signed in with one.
  const visitors = [
    { isAuthenticated: false, selectedStore: { id: 'remembered' } },
    { isAuthenticated: true, selectedStore: null },
    { isAuthenticated: true, selectedStore: { id: 'adum' } },
  ];

  // Null means that the visitor stays on the page. A new visitor above needs one more column in
  // each row.
  test.each([
    ['/orders', 'signed-out', 'no-outlet', null],
    ['/merchant', 'signed-out', null, null],
    ['/auth/login', null, 'no-outlet', 'workspace'],
    ['/auth/welcome', null, null, 'workspace'],
    ['/auth/signup', null, 'no-outlet', 'no-outlet'],
    ['/store-selection', null, null, null],
    ['/waiting-room', null, null, null],
    ['/store-confirmation', 'signed-out', null, null],
  ])('on %s: signed out %s, without an outlet %s, in one %s', (path, ...landings) => {
    expect(visitors.map((visitor) => landingFor(at(path), visitor))).toEqual(landings);
  });

  test('leaves who is blocked at the open outlet a way to another', () => {
    const device = {
      storeId: 'adum',
      status: 'blocked',
      isAuthorized: false,
      requiresCode: false,
      requiresReclaim: false,
    };
    // The blocked device belongs to the selected outlet, so this visitor passes every other
    // condition tested above.
    const blocked = { isAuthenticated: true, selectedStore: { id: 'adum' }, deviceAuthStatus: device };
    expect(['/orders', '/switch-store', '/merchant'].map((path) => landingFor(at(path), blocked))).toEqual([
      'device-wall',
      null,
      null,
    ]);
  });
});

describe('the screens kept mounted', () => {
  // Feeds the visits one after another into `keepScreens`, each with the list that the one before
  // left behind.
  const keptAfter = (...visits: Route[]) => visits.reduce(keepScreens, []).map((route) => route.pathname);

  test('are the tabs visited and what Back returns to', () => {
    expect(keptAfter(at('/store'), at('/orders', 1), at('/merchant', 2), at('/product/7', 3))).toEqual([
      '/store',
      '/orders',
      '/merchant',
      '/product/7',
    ]);
  });

  test('never include a form that was left, so that the next one starts empty', () => {
    // Going on to "/store" at depth 2 drops the form just as going back does, and the tab is
    // listed once. In the next line the second "/merchant" has depth 0 again, which is a step
    // back.
    expect(keptAfter(at('/store'), at('/checkout', 1), at('/store', 2))).toEqual(['/store']);
    expect(keptAfter(at('/merchant'), at('/product/7', 1), at('/merchant'))).toEqual(['/merchant']);
    expect(keptAfter(at('/store'), at('/transfers/new', 1), at('/orders', 2))).toEqual(['/store', '/orders']);
    expect(keptAfter(at('/auth/login'), at('/merchant'))).toEqual(['/merchant']);
  });
});
