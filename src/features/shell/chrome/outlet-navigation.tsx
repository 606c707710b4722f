/*
 * Draws the menu of the selected outlet and connects its presses. Permissions, workspace mode,
 * outlet and attention counts go into `buildRetailDrawerSections`, and its `rail` or `wide` list
 * goes to `SideNavigation` with the path in view. A chosen entry is reported through `onChosen`
 * and then opened, while folding and the profile are left to the caller.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { isBareTeamMemberRole } from '#services/auth/permissions/jobs.ts';
import { isOwnerLikeRole } from '#services/auth/permissions/roles.ts';
import { peekCachedUserStores } from '#services/auth/user-stores.ts';
import { pullNow } from '#services/sync/engine/pull-now.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { Icon, Tooltip } from '#ui/index.ts';
import { type Path, router, useRoute } from '../navigation.tsx';
import { NavAttentionBanner } from '../status/nav-attention-banner.tsx';
import { WorkspaceStatusGlyph } from '../status/workspace-status-glyph.tsx';
import { NavigationHeader, NavigationPerson } from './navigation-ends.tsx';
import { buildRetailDrawerSections } from './retail-menu.ts';
import styles from './side-navigation.module.css';
import { SideNavigation, type SideNavigationProps } from './side-navigation.tsx';

/**
 * Builds the menu anew at each render. `useAttentionStore()` has no selector here, so a change of
 * any count redraws the menu.
 */
function useMenu() {
  const { role, can } = usePermission();
  // With no outlet selected this is undefined, and the menu leaves out Institutions.
  const target = useAuthStore((state) => state.selectedStore?.target);
  return buildRetailDrawerSections({
    inField: useWorkspaceModeStore(isFieldWorkspace),
    isBareTeamMember: isBareTeamMemberRole(role),
    canOpenMerchantHome: isOwnerLikeRole(role),
    // Shown unless we know there is no other outlet: the list of outlets is not always loaded.
    canSwitchStore: peekCachedUserStores()?.length !== 1,
    supportsInstitutions: target?.includes('b2b') ?? false,
    can,
    attention: useAttentionStore(),
  });
}

/**
 * `||` and not `??`, because a name of spaces trims to an empty string and must become `Outlet`
 * too.
 */
const useOutletName = () => useAuthStore((state) => state.selectedStore?.name.trim() || 'Outlet');

interface OutletNavigationProps extends Pick<SideNavigationProps, 'collapsed' | 'place'> {
  onToggle(): void;
  onOpenProfile(): void;
  /** Before a chosen screen opens. */
  onChosen?(): void;
}

/** The menu of the open outlet: a rail, a column or the drawer's content. */
export function OutletNavigation(props: OutletNavigationProps) {
  // `collapsed` decides more than the width: it picks the rail's sections, hides the banner and
  // puts More, which unfolds the menu, where Sync stands otherwise.
  const { collapsed = false, place, onToggle, onOpenProfile, onChosen } = props;
  const menu = useMenu();
  const name = useOutletName();
  const { role } = usePermission();
  const { pathname } = useRoute();
  // The first task alone gets a banner. An empty list gives undefined, and then there is none.
  const task = useAttentionStore((state) => state.setupTasks[0]);

  // Menu options and the banner's task both come through here, so a drawer closes for either. An
  // option without an `href` is stopped in `onSelect`.
  function open(href: Path) {
    onChosen?.();
    router.push(href);
  }

  return (
    <SideNavigation
      sections={collapsed ? menu.rail : menu.wide}
      path={pathname}
      collapsed={collapsed}
      place={place}
      onSelect={({ href }) => href && open(href)}
      header={
        <>
          <NavigationHeader name={name} collapsed={collapsed} onPress={onToggle} />
          {task && !collapsed && <NavAttentionBanner task={task} onPress={() => open(task.route)} />}
        </>
      }
      footer={
        <>
          <WorkspaceStatusGlyph />
          <NavigationPerson name={name} role={role} collapsed={collapsed} onPress={onOpenProfile} />
        </>
      }
    >
      {collapsed ? (
        <Tooltip text="More" side="right" showOnHold>
          <button type="button" aria-label="More" className={styles.item} onClick={onToggle}>
            <Icon name="ellipsis-horizontal" />
          </button>
        </Tooltip>
      ) : (
        <button type="button" className={styles.item} onClick={pullNow}>
          <Icon name="sync-outline" />
          Sync
        </button>
      )}
    </SideNavigation>
  );
}
