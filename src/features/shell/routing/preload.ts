// Has the code of a screen ready before somebody asks for the screen.
import { useEffect } from 'react';
import { whenDatabaseRests } from '#db/rest.ts';
import { sleep } from '#lib/async.ts';
import type { Path } from '#platform/navigation.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { isRouteLoaded, loadRoute, matchHref } from './routes.ts';

declare global {
  /** From the splash script: the service worker has fetched every file of the app. */
  var __POS_BUILD_HELD__: boolean | undefined;
}

/** Running a screen's code takes a slow till as long as it takes to press the next key. */
const HANDS_OFF_MS = 3000;

let touchedAt = 0;
// A list goes on scrolling long after the finger came, and a phone's keyboard may send text without keys.
for (const type of ['keydown', 'input', 'pointerdown', 'wheel', 'scroll'])
  globalThis.window?.addEventListener(type, () => (touchedAt = performance.now()), { capture: true, passive: true });

/** Until every file of the app is on the device, the line belongs to the till. */
const buildIsHeld = new Promise<void>((resolve) => {
  if (!globalThis.window || isDesktopHost() || globalThis.__POS_BUILD_HELD__) return resolve();
  window.addEventListener('build-held', () => resolve(), { once: true });
});

async function tillRests(): Promise<void> {
  do {
    await sleep(Math.max(0, touchedAt + HANDS_OFF_MS - performance.now()));
    await new Promise<void>((resolve) => whenDatabaseRests(resolve));
  } while (performance.now() - touchedAt < HANDS_OFF_MS);
}

const wanted = new Set<Path>();
let isLoading = false;

async function loadInTurn(): Promise<void> {
  if (isLoading) return;
  isLoading = true;
  await buildIsHeld;
  for (const href of wanted) {
    const route = matchHref(href);
    if (isRouteLoaded(route)) continue;
    await tillRests();
    // A failure recurs, and is shown, when the screen opens.
    await loadRoute(route).catch(() => {});
  }
  isLoading = false;
}

/** Loads the screens that a menu leads to, one by one, whenever the till rests. */
export function useScreensAtHand(hrefs: readonly Path[]): void {
  const list = hrefs.join(' ');
  // biome-ignore lint/correctness/useExhaustiveDependencies: menus are built anew at each drawing
  useEffect(() => {
    for (const href of hrefs) wanted.add(href);
    void loadInTurn();
  }, [list]);
}
