// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useAddress } from '#platform/navigation.ts';
import type { RouteCode, RouteLoader } from './route-table.ts';
import { Screens } from './screens.tsx';

// Without this flag React warns that the environment does not support `act`.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Mock factories run before the imports, so what they reach for has to be hoisted as well.
 */
const drawn: string[] = vi.hoisted(() => []);
const nextCode = vi.hoisted(() => ({ isHere: true, arrival: Promise.withResolvers<void>() }));

/** Counts what is typed into it. */
function Screen({ name }: { name: string }) {
  // The count lives in the component's state: a screen that was kept shows its old number, one
  // mounted anew shows 0.
  const [typed, setTyped] = useState(0);
  drawn.push(name);
  return (
    <button type="button" onClick={() => setTyped(typed + 1)}>
      {name} {typed}
    </button>
  );
}

// Lets every route through, so that only the keeping and drawing of screens is tested.
vi.mock('./guard-rules.ts', () => ({ mayShow: () => true, awaitsConsole: () => false }));
vi.mock('./routes.ts', async () => {
  const { createRouteTable } = await import('./route-table.ts');
  const codes = new Map<RouteLoader, RouteCode>();
  // Registers the code at once under its loader, the same function that the route table hands back
  // in a route. `codeOf` therefore finds it without loading; only `isHere` makes a screen wait.
  const file = (name: string, code: RouteCode): [string, RouteLoader] => {
    const load = async () => code;
    codes.set(load, code);
    return [name, load];
  };
  const layout: RouteCode = { default: ({ children }) => <main>{children}</main> };
  return {
    matchAddress: createRouteTable([
      file('(tabs)/_layout', layout),
      file('(tabs)/orders', { default: () => <Screen name="Orders" /> }),
      file('(tabs)/store', { default: () => <Screen name="Store" /> }),
      file('(tabs)/product/create', { default: () => <Screen name="New product" /> }),
      file('merchant/_layout', layout),
      file('merchant/index', { default: () => <Screen name="Business" /> }),
    ]),
    codeOf: (load: RouteLoader) => codes.get(load),
    isRouteLoaded: () => nextCode.isHere,
    loadRoute: () => nextCode.arrival.promise,
  };
});

test('a step draws only the screen that it leads to, as it was left; a form that was left starts empty', async () => {
  const page = document.body.appendChild(document.createElement('div'));
  // Kept screens stay in the page under a `hidden` element, so the first button found may not be
  // the one in view.
  const shown = () => [...page.querySelectorAll('button')].find((button) => !button.closest('[hidden]'));
  const goTo = async (pathname: string, depth: number) => {
    // Emptied before the step, so the result names only what this step drew. The set folds
    // repeated draws of one screen into one.
    drawn.length = 0;
    await act(async () => useAddress.setState({ pathname, depth }));
    return [...new Set(drawn)];
  };
  const type = () => act(async () => shown()?.click());

  useAddress.setState({ pathname: '/orders', depth: 0 });
  await act(async () => createRoot(page).render(<Screens />));
  await type();

  // While the code of Store is on its way nothing is drawn, and Orders stays in view with its
  // count.
  nextCode.isHere = false;
  expect(await goTo('/store', 1)).toEqual([]);
  expect(shown()?.textContent).toBe('Orders 1');
  // Must come before the promise resolves, since the draw that follows asks `isRouteLoaded` again.
  nextCode.isHere = true;
  await act(async () => nextCode.arrival.resolve());
  expect([...new Set(drawn)]).toEqual(['Store']);

  expect(await goTo('/merchant', 2)).toEqual(['Business']);
  expect(await goTo('/product/create', 3)).toEqual(['New product']);
  await type();
  expect(shown()?.textContent).toBe('New product 1');

  // Stepping back to depth 2 leaves the form, so opening it again mounts a new one, while the tab
  // below still holds its 1.
  await goTo('/merchant', 2);
  await goTo('/product/create', 3);
  expect(shown()?.textContent).toBe('New product 0');
  expect(await goTo('/orders', 4)).toEqual(['Orders']);
  expect(shown()?.textContent).toBe('Orders 1');
});
