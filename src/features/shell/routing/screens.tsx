import { Activity, Fragment, memo, useEffect, useMemo, useRef, useState } from 'react';
import { useAddress } from '#platform/navigation.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnShown } from '#ui/index.ts';
import { ErrorBoundary, ErrorPage } from '../error-page.tsx';
import { RouteContext } from '../navigation.tsx';
import { WaitingPage } from '../waiting-page.tsx';
import { awaitsConsole, mayShow } from './guard-rules.ts';
import { keepScreens, screenKey } from './kept-screens.ts';
import type { Route } from './route-table.ts';
import { codeOf, isRouteLoaded, loadRoute, matchAddress } from './routes.ts';
import styles from './screens.module.css';

/** The control that led here often leaves with its screen. Tab then goes on from the start of this one. */
function ScreenStart() {
  const start = useRef<HTMLSpanElement>(null);
  useOnShown(() => {
    const focused = document.activeElement;
    if (focused === document.body || !focused?.checkVisibility()) start.current?.focus({ preventScroll: true });
  });
  return <span ref={start} tabIndex={-1} className={styles.start} />;
}

interface BranchProps {
  routes: Route[];
  shown: Route | undefined;
  /** The next screen's code is on its way. */
  leaving: boolean;
  level: number;
}

const isSameList = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((item, index) => item === b[index]);

/**
 * Dozens of screens are kept, and each step would draw them all anew. One that is hidden is drawn when it shows again, and
 * the one in view is not drawn once more only because the next one's code is on its way.
 */
const Kept = memo(
  function Kept({ routes, ...branch }: BranchProps) {
    const route = routes.at(-1);
    const layout = route?.layouts[branch.level];
    const code = route && codeOf(layout ?? route.screen);
    if (!code) return null;
    const { default: Component, Gate = Fragment } = code;
    return (
      <RouteContext value={route}>
        <ErrorBoundary resetKey={route}>
          {layout ? (
            <Component>
              <Branch {...branch} routes={routes} level={branch.level + 1} />
            </Component>
          ) : (
            <>
              <ScreenStart />
              <Gate>
                <Component />
              </Gate>
            </>
          )}
        </ErrorBoundary>
      </RouteContext>
    );
  },
  (before, { routes, shown, leaving, level }) => {
    const route = routes.at(-1);
    const isSame = before.shown === shown && (before.leaving === leaving || !route?.layouts[level]);
    return (route !== shown || isSame) && isSameList(before.routes, routes);
  },
);

/** One level of the tree: its screens, and its layouts, each around the screens it has. */
function Branch({ routes, shown, leaving, level }: BranchProps) {
  const keyOf = (route: Route) =>
    route.layouts[level] ? `layout:${route.segments.slice(0, level + 1).join('/')}` : screenKey(route);
  // In a fixed order, since moving an element resets its scrolling.
  const groups = [...Map.groupBy(routes, keyOf)].sort(([a], [b]) => a.localeCompare(b));
  return groups.map(([key, members]) => {
    const isShown = members.at(-1) === shown;
    // A workspace's layout has a menu beside its main part.
    const Tag = level === 0 && !members[0]?.layouts.length ? 'main' : 'div';
    return (
      <Tag key={key} className={styles.screen} hidden={!isShown} aria-busy={leaving || undefined}>
        <Activity mode={isShown ? 'visible' : 'hidden'}>
          <Kept routes={members} shown={shown} leaving={leaving} level={level} />
        </Activity>
      </Tag>
    );
  });
}

function useRouteCode(route: Route) {
  const [outcome, setOutcome] = useState<{ route: Route; failed: boolean }>();
  const ready = isRouteLoaded(route);
  useEffect(() => {
    if (ready) return;
    loadRoute(route).then(
      () => setOutcome({ route, failed: false }),
      (error) => {
        console.error('[RootLayoutNav] Could not load the screen', error);
        setOutcome({ route, failed: true });
      },
    );
  }, [route, ready]);
  return { ready, failed: outcome?.route === route && outcome.failed };
}

/** Shows the screen of the address. The one before stays in view until the next one's code is here. */
export function Screens() {
  const address = useAddress();
  const route = useMemo(() => matchAddress(address), [address]);
  const { ready, failed } = useRouteCode(route);
  const auth = useAuthStore();
  const session = `${auth.user?.id}:${auth.selectedStore?.id}`;
  const [kept, setKept] = useState({ session, routes: [] as Route[] });

  // Screens remount for each user and outlet, so that half-typed input never carries over.
  if (kept.session !== session) setKept({ session, routes: kept.routes.slice(-1) });
  else if (ready && mayShow(route, auth) && kept.routes.at(-1) !== route) {
    const routes = route.gaveUp ? kept.routes.slice(0, -1) : kept.routes;
    setKept({ session, routes: keepScreens(routes, route) });
  }

  const routes = kept.routes.filter((candidate) => mayShow(candidate, auth));
  const shown = failed ? undefined : routes.find((candidate) => candidate === kept.routes.at(-1));
  return (
    <>
      <Branch routes={routes} shown={shown} leaving={!ready} level={0} />
      {!shown && (
        <main className={styles.screen}>
          {failed ? (
            <ErrorPage isMissing />
          ) : (
            <WaitingPage message={awaitsConsole() ? 'Waiting for Overdeck…' : undefined} />
          )}
        </main>
      )}
    </>
  );
}
