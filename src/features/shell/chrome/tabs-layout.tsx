/*
 * Puts the outlet's pages into their frame: a side menu on a desktop, a bar of tabs on smaller
 * screens, and the drawer and profile layers above. TabsLayout serves the tabs, brings the
 * workspace mode into line with the member's job and redirects from pages the member may not see.
 * RailLayout serves the outlet's other pages with the menu alone. Both draw through OutletFrame,
 * so the menu's width and scroll position carry over from one to the other.
 */
import { Fragment, type ReactNode, useEffect, useMemo, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useFulfilmentModeRouteGuard } from '#features/orders/use-fulfillment-mode.ts';
import { canEnterFieldWorkspace } from '#services/auth/permissions/field-grants.ts';
import { isBareTeamMemberRole } from '#services/auth/permissions/jobs.ts';
import { TILL_HOME_HREF } from '#services/navigation/paths.ts';
import { tabsWorkspaceRestoreAction } from '#services/navigation/workspace-mode.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { cx, MenuWidth, PageMenuContext, useHasFooter, useResponsive } from '#ui/index.ts';
import { later, useIsAtWork } from '#ui/later.tsx';
import { useAnnounceWorkspace } from '../boot/page-ready.ts';
import { Redirect, useRoute } from '../navigation.tsx';
import { mayOpen } from '../routing/pages.ts';
import { SessionNotice } from '../status/session-notice.tsx';
import { SyncTroubleBanner } from '../status/sync-trouble-banner.tsx';
import { DrawerButton, DrawerProvider } from './drawer-context.tsx';
import { type MenuLayer, MenuLayers, ProfileModal } from './menu-layers.tsx';
import { OutletNavigation } from './outlet-navigation.tsx';
import { restingPlace, useRestingMenu } from './resting-menu.ts';
import { bareTeamMemberMustLeavePath } from './retail-menu.ts';
import { CustomTabBar } from './tab-bar.tsx';
import styles from './tabs-layout.module.css';
import { WorkspaceFrame, type WorkspaceFrameProps } from './workspace-frame.tsx';

const MenuCounts = later(async () => (await import('./menu-counts.tsx')).MenuCounts);

const SyncAnomalyBanner = later(async () => (await import('../status/sync-anomaly-banner.tsx')).SyncAnomalyBanner);

/**
 * One element for good, so the context that carries it gets the same value at each drawing.
 */
const DRAWER_BUTTON = <DrawerButton />;

/** Switches to the workspace mode of the member's job, once the job is known. */
function useWorkspaceOfJob(userId?: string, storeId?: string): void {
  const { role, can, loading, unresolved } = usePermission();
  // Without this wait a role that is still loading could switch the workspace for a moment. While
  // it is false, `action` is false too and the effect does nothing.
  const known = role !== null && !loading && !unresolved;
  const action =
    known && tabsWorkspaceRestoreAction({ memberRole: role, canEnterFieldWorkspace: canEnterFieldWorkspace(can) });
  // The user and the store are dependencies as well: another outlet with the same action must have
  // the mode set for itself. The two setters are read with getState, as nothing here needs to be
  // drawn again when the mode changes.
  useEffect(() => {
    const { enterField, leaveField } = useWorkspaceModeStore.getState();
    if (action) (action === 'enter-field' ? enterField : leaveField)(userId, storeId);
  }, [action, userId, storeId]);
}

interface OutletFrameProps extends Omit<WorkspaceFrameProps, 'menu'> {
  hasMenu: boolean;
  onOpenProfile(): void;
}

/** What the open menu is wider than its rail. */
const OPEN_MENU_PX = 176;

function OutletFrame({ hasMenu, onOpenProfile, ...frame }: OutletFrameProps) {
  // Whether the menu is wide is asked here and not in the layouts, so that both follow the same
  // choice.
  const { wide, toggleWide } = useRestingMenu();
  const menu = hasMenu && (
    <OutletNavigation collapsed={!wide} place={restingPlace} onToggle={toggleWide} onOpenProfile={onOpenProfile} />
  );
  return (
    <MenuWidth value={hasMenu && wide ? OPEN_MENU_PX : 0}>
      <WorkspaceFrame {...frame} menu={menu} />
    </MenuWidth>
  );
}

/** For the outlet's pages outside the tabs: where there is a rail, it stays. */
export function RailLayout({ children }: { children?: ReactNode }) {
  // Reduced to a boolean, so a change from one outlet to another does not by itself draw this
  // layout again.
  const hasOutlet = useAuthStore((state) => state.selectedStore !== null);
  // A master is the business's, and has nothing to do with the open outlet's menu.
  const isMaster = useRoute().params.mode === 'master';
  const hasRail = useResponsive().isDesktop && hasOutlet && !isMaster;
  const [showsProfile, setShowsProfile] = useState(false);
  const isAtWork = useIsAtWork();
  return (
    <>
      {hasRail && isAtWork && <MenuCounts />}
      <OutletFrame hasMenu={hasRail} onOpenProfile={() => setShowsProfile(true)}>
        {children}
      </OutletFrame>
      <ProfileModal visible={showsProfile} onClose={() => setShowsProfile(false)} />
    </>
  );
}

export function TabsLayout({ children }: { children?: ReactNode }) {
  useAnnounceWorkspace();
  const isAtWork = useIsAtWork();
  const route = useRoute();
  const userId = useAuthStore((state) => state.user?.id);
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  // A tablet keeps the tabs even when the page has a footer. A phone has them only without a
  // footer, and a desktop has the side menu in their place.
  const { isTablet, isDesktop: hasSideNavigation } = useResponsive();
  const hasFooter = useHasFooter();
  // On a phone the next step of a form takes their place.
  const hasTabs = isTablet || (!hasSideNavigation && !hasFooter);
  const { role, can, loading, unresolved } = usePermission();
  const withoutTill = isBareTeamMemberRole(role);
  // All ways into an outlet lead to the register, and not everybody sells.
  const isAstray = route.pathname === '/store' && !loading && !unresolved && !mayOpen('/store', can);
  // Like all hooks here it stands above the early return for the redirect, because React needs the
  // same hooks in the same order at each drawing.
  useWorkspaceOfJob(userId, storeId);
  useFulfilmentModeRouteGuard();

  // One layer at a time, or null for none. The effect below closes it from its cleanup, so nothing
  // happens at the first drawing, only when the route changes or the layout goes.
  const [open, setOpen] = useState<MenuLayer>(null);
  const openProfile = () => setOpen('profile');
  // Opening a layer draws this component again; the memo keeps the context value the same, so its
  // readers are left alone.
  const drawer = useMemo(() => ({ openDrawer: () => setOpen('drawer'), hasSideNavigation }), [hasSideNavigation]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever leads elsewhere closes the drawer
  useEffect(() => () => setOpen(null), [route]);

  // The page it leads to must pass both tests itself, or nothing but the redirect would be drawn.
  // A role without the till is sent away at once, while `isAstray` waits for the rights.
  if (isAstray || (withoutTill && bareTeamMemberMustLeavePath(route.pathname)))
    return <Redirect href={TILL_HOME_HREF} />;
  // The key on the Fragment joins user and store, so a change of either mounts the banners and the
  // page anew and no state of one outlet shows up in the next. The frame and its menu are outside
  // it and stay.
  return (
    <DrawerProvider value={drawer}>
      <OutletFrame
        className={cx(hasTabs && (isTablet ? styles.aboveBar : styles.underBar), hasFooter && styles.withFooter)}
        hasMenu={hasSideNavigation}
        onOpenProfile={openProfile}
        bar={hasTabs && <CustomTabBar withoutTill={withoutTill} docked={isTablet} />}
      >
        <Fragment key={`${userId}:${storeId}`}>
          <SessionNotice />
          <SyncTroubleBanner />
          {isAtWork && <MenuCounts />}
          {isAtWork && <SyncAnomalyBanner />}
          <PageMenuContext value={DRAWER_BUTTON}>{children}</PageMenuContext>
        </Fragment>
      </OutletFrame>
      <MenuLayers open={open} onOpen={setOpen} navigation={OutletNavigation} />
    </DrawerProvider>
  );
}
