/*
 * Draws the frame of the merchant workspace and decides how its screens are let in. A wide window
 * gets the navigation beside the page, a narrower one gets a button that opens the same navigation
 * as a drawer. A screen hands its header up through the shell context, and the frame draws it
 * above the screen. The gate handed down by context picks an outlet first, then leaves the
 * question of rights to the permission gate.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { PermissionGate } from '#features/shared/permission-gate.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useAnnounceWorkspace } from '#features/shell/boot/page-ready.ts';
import { type MenuLayer, MenuLayers } from '#features/shell/chrome/menu-layers.tsx';
import frame from '#features/shell/chrome/tabs-layout.module.css';
import { WorkspaceFrame } from '#features/shell/chrome/workspace-frame.tsx';
import { GateContext, type GateProps } from '#features/shell/routing/route-gate.tsx';
import { userOutletsQuery } from '#services/merchant/queries.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { IconButton, LoadState, PageMenuContext, Placeholder, useMinWidth } from '#ui/index.ts';
import { MerchantPage } from '../kit/merchant-page.tsx';
import { MerchantPageHeader, type MerchantPageHeaderProps } from '../kit/pieces.tsx';
import { useMerchantButtons } from '../kit/theme.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import { MerchantNavigation } from './merchant-navigation.tsx';
import styles from './merchant-shell.module.css';
import { MERCHANT_SHELL_WIDE_BREAKPOINT } from './nav-items.ts';
import { useMerchantShellStore } from './preferences.ts';
import { MerchantShellProvider } from './shell-context.ts';

/**
 * Puts a waiting or failed state inside the normal page. PermissionGate gets it as its frame too,
 * so its states look the same as the ones drawn here.
 */
const inPage = (state: ReactNode) => <MerchantPage>{state}</MerchantPage>;

/** Asks at the same outlet as the menu. Rights belong to outlets, so for a user without any only the cloud can refuse. */
function BusinessGate(props: GateProps) {
  const picker = useMerchantOutletPicker();
  const openStoreId = useAuthStore(activeStoreId);
  // The picker's outlet wins. The open store counts only when the picker has none, so the question
  // of rights follows the outlet picked in the menu.
  const storeId = picker.storeId ?? openStoreId;
  // Read here only for its failure; the outlet itself comes from the picker or the auth store.
  const outlets = useCloudQuery(userOutletsQuery, {});
  // Tests the picker's own id, not the fallback. While the picker loads, the open store is not
  // asked about, which avoids an answer for one outlet followed by another.
  if (picker.loading && !picker.storeId) return inPage(<Placeholder />);
  // A refresh that fails later leaves the page, and what is typed there, as it is.
  if (outlets.error && !outlets.data && !storeId) return inPage(<LoadState of={outlets}>{() => null}</LoadState>);
  return storeId ? <PermissionGate {...props} storeId={storeId} frame={inPage} /> : props.children;
}

/** The frame around every screen under /merchant. */
export function MerchantShell({ children }: { children?: ReactNode }) {
  useAnnounceWorkspace();
  useMerchantButtons();
  // One flag rules both the rail and the drawer button, so a window shows one of them and not
  // both.
  const wide = useMinWidth(MERCHANT_SHELL_WIDE_BREAKPOINT);
  const { railCollapsed, toggleRailCollapsed } = useMerchantShellStore();
  const [header, setPageHeader] = useState<MerchantPageHeaderProps | null>(null);
  // The state setter is stable, so this object can be too. A new one on each render would redraw
  // every reader of the context each time a page sets its header.
  const shell = useMemo(() => ({ setPageHeader }), []);
  // One value for all layers: opening the profile replaces the drawer, and null means that none is
  // open.
  const [open, setOpen] = useState<MenuLayer>(null);
  const openProfile = () => setOpen('profile');

  // Gives false on a wide window, which React draws as nothing. It is rebuilt only when the width
  // crosses the breakpoint, so the page menu context keeps its value through other renders.
  const drawerButton = useMemo(
    () =>
      !wide && (
        <span className={frame.drawerButton}>
          <IconButton icon="menu-outline" iconSize={24} label="Open app drawer" onPress={() => setOpen('drawer')} />
        </span>
      ),
    [wide],
  );

  // BusinessGate goes into the context as a component, not as an element, so that whoever reads
  // the context can render it with its own GateProps.
  return (
    <MerchantShellProvider value={shell}>
      <WorkspaceFrame
        menu={
          wide && (
            <MerchantNavigation collapsed={railCollapsed} onToggle={toggleRailCollapsed} onOpenProfile={openProfile} />
          )
        }
      >
        <PageMenuContext value={drawerButton}>
          {header && (
            <div className={styles.header}>
              <MerchantPageHeader {...header} />
            </div>
          )}
          <GateContext value={BusinessGate}>{children}</GateContext>
        </PageMenuContext>
      </WorkspaceFrame>
      <MenuLayers open={open} onOpen={setOpen} navigation={MerchantNavigation} />
    </MerchantShellProvider>
  );
}
