/*
 * Draws the main tabs at the foot of the screen. CustomTabBar picks one of three lists by
 * workspace mode and rights, drops the tabs the member may not open, and preloads the screens of
 * the rest. TabButton decides at the press where a tab leads, since an active stop can take the
 * place of the tab's own page. A swipe to the right anywhere along the bar opens the drawer.
 */
import { type PointerEvent, useRef } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useSync } from '#features/sync/use-sync.ts';
import { leavePage, type Path } from '#platform/navigation.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { navigationHooks } from '#services/navigation/hooks.ts';
import { pullNow } from '#services/sync/engine/pull-now.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { CountBadge, cx, useLongPress } from '#ui/index.ts';
import { router, useRoute } from '../navigation.tsx';
import { mayOpen, titleOf } from '../routing/pages.ts';
import { useScreensAtHand } from '../routing/preload.ts';
import { preloadRoute } from '../routing/routes.ts';
import { useDrawer } from './drawer-context.tsx';
import { NavIcon, type NavIconName } from './nav-icons.tsx';
import { bareTeamMemberMustLeavePath } from './retail-menu.ts';
import styles from './tab-bar.module.css';

const SWIPE_TRIGGER_DISTANCE = 50;
/**
 * In pixels up or down from where the press began; beyond it the movement no longer counts as a
 * swipe.
 */
const SWIPE_MAX_DRIFT = 30;

interface Tab {
  path: Path;
  /** Shorter than the page's title. */
  label?: string;
  icon: NavIconName;
  prominent?: boolean;
  /** During a visit it leads to the stop hub. */
  leadsToStop?: boolean;
}

/**
 * TabButton recognises ORDERS and REGISTER by identity, so the lists must hold these very objects.
 * HOME and CUSTOMERS are compared nowhere, which is why FIELD_TABS may spread them into copies.
 */
const HOME: Tab = { path: '/home', icon: 'home-outline' };
const ORDERS: Tab = { path: '/orders', icon: 'reader-outline' };
const REGISTER: Tab = { path: '/store', icon: 'storefront', prominent: true };
const SALES: Tab = { path: '/sales', icon: 'nav-sales' };
const CUSTOMERS: Tab = { path: '/customers', icon: 'people-outline' };

const TILL_TABS = [HOME, ORDERS, REGISTER, SALES, CUSTOMERS];

/** For those who keep the stock and don't sell. */
const STOCK_TABS: Tab[] = [
  HOME,
  { path: '/inventory', icon: 'nav-inventory' },
  { path: '/bayloft/receive', label: 'Receive', icon: 'archive-outline', prominent: true },
  { path: '/bayloft/count', label: 'Count', icon: 'clipboard-outline' },
  { path: '/bayloft/transfer', label: 'Transfer', icon: 'swap-horizontal-outline' },
];

const FIELD_TABS: Tab[] = [
  { ...HOME, leadsToStop: true },
  SALES,
  { ...CUSTOMERS, prominent: true, leadsToStop: true },
  { path: '/field-stock', label: 'Van', icon: 'nav-van' },
  ORDERS,
];

function TabButton({ tab }: { tab: Tab }) {
  const { label = titleOf(tab.path) } = tab;
  const focused = useRoute().pathname === tab.path;
  // The other tabs select a constant 0, so a new order does not change what they read.
  const count = useAttentionStore((attention) => (tab === ORDERS ? attention.newOrders : 0));
  // Spread last on the button, so a handler from here would win over one of the same name above
  // it.
  const longPress = useLongPress(tab === REGISTER ? pullNow : undefined);

  function open() {
    // Asked at the press and not while drawing, so it is the stop of that moment. It comes before
    // the check for focus: a tab that is already in view still leads to the stop.
    const stop = tab.leadsToStop && navigationHooks.activeStopHref();
    if (stop) leavePage(() => router.replace(stop));
    else if (!focused) router.push(tab.path);
  }

  return (
    <button
      type="button"
      aria-label={label}
      aria-description={count > 0 ? String(count) : undefined}
      aria-current={focused && 'page'}
      className={cx(styles.tab, tab.prominent && styles.prominent)}
      onPointerDownCapture={() => preloadRoute(tab.path)}
      onClick={open}
      {...longPress}
    >
      <span className={styles.circle}>
        <NavIcon name={tab.icon} size={tab.prominent ? 26 : 20} focused={focused} />
        <CountBadge count={count} max={9} corner="calm" className={styles.count} />
      </span>
      {tab !== REGISTER && <span className={styles.label}>{label}</span>}
    </button>
  );
}

function useSwipeRight(onSwipe: () => void) {
  // Null while no press is being followed.
  const start = useRef<{ x: number; y: number }>(null);
  return {
    onPointerDown(event: PointerEvent) {
      start.current = { x: event.clientX, y: event.clientY };
    },
    onPointerMove(event: PointerEvent) {
      if (!start.current) return;
      // No button is held when the pointer was let go without this hook hearing of it; the next
      // move then drops the old start. From (100, 700), a move to (155, 710) is 55 across with a
      // drift of 10 and counts as a swipe, while (155, 735) drifts 35 and is abandoned.
      const abandoned = event.buttons === 0 || Math.abs(event.clientY - start.current.y) > SWIPE_MAX_DRIFT;
      const swiped = !abandoned && event.clientX - start.current.x > SWIPE_TRIGGER_DISTANCE;
      // Cleared before the call, so one press opens the drawer at most once.
      if (abandoned || swiped) start.current = null;
      if (swiped) onSwipe();
    },
  };
}

interface TabBarProps {
  withoutTill: boolean;
  /** On a ground of its own instead of floating as a pill. */
  docked: boolean;
}

/** It glows while a sync runs, and a swipe along it opens the drawer. */
export function CustomTabBar({ withoutTill, docked }: TabBarProps) {
  const inField = useWorkspaceModeStore(isFieldWorkspace);
  const { isSyncing } = useSync();
  const { isOnline } = useNetworkStatus();
  const swipe = useSwipeRight(useDrawer().openDrawer);
  const { can, loading, unresolved } = usePermission();
  // Until the rights are known the till's tabs stand and none is dropped for lack of a right. The
  // test for withoutTill does not wait for them.
  const rightsKnown = !loading && !unresolved;
  const tabsOfJob = rightsKnown && !mayOpen('/store', can) ? STOCK_TABS : TILL_TABS;
  const tabs = (inField ? FIELD_TABS : tabsOfJob).filter(
    ({ path }) => !(withoutTill && bareTeamMemberMustLeavePath(path)) && (!rightsKnown || mayOpen(path, can)),
  );
  useScreensAtHand(tabs.map(({ path }) => path));
  return (
    <nav
      data-foot
      aria-label="Main"
      className={cx(
        styles.bar,
        docked ? styles.docked : styles.pill,
        inField && styles.field,
        isSyncing && styles.syncing,
        !isOnline && styles.offline,
      )}
      {...swipe}
    >
      {tabs.map((tab) => (
        <TabButton key={tab.path} tab={tab} />
      ))}
    </nav>
  );
}
