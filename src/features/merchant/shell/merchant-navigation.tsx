/*
 * Builds the side menu of the merchant area from the user's permissions, outlets and menu
 * preference. The navigation items are filtered by permission, cut down further in the simple
 * menu, grouped into sections and marked with the current page. A row to the till goes before them
 * and the menu switch after them. Choosing a row ends in select, which either opens a page or
 * flips the menu mode.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import type { DrawerOption } from '#features/shell/chrome/menu-model.ts';
import { NavigationHeader, NavigationPerson } from '#features/shell/chrome/navigation-ends.tsx';
import { SideNavigation } from '#features/shell/chrome/side-navigation.tsx';
import { router, useRoute } from '#features/shell/navigation.tsx';
import { getVersionLabel } from '#platform/version.ts';
import { chromeHintsQuery, userOutletsQuery } from '#services/merchant/queries.ts';
import { isMerchantHomeRole, OUTLET_PICKER_HREF, REGISTER_HREF } from '#services/navigation/paths.ts';
import { useOutletOfOtherTabs } from '#services/till/session/outlet-of-tabs.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Row, Text, ThemeToggle } from '#ui/index.ts';
import { useMerchantIdentity } from '../use-active-merchant.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import styles from './merchant-shell.module.css';
import {
  filterMerchantNavItemsByPermission,
  groupMerchantNavItems,
  isInSimpleMenu,
  MERCHANT_NAV_ITEMS,
  matchMerchantNavKey,
} from './nav-items.ts';
import { resolveMerchantChromeMode, useMerchantShellStore } from './preferences.ts';

/**
 * Having no href is what makes this row and the next a switch: select takes a missing href as a
 * wish to change the menu mode.
 */
const MORE: DrawerOption = { key: 'menu-mode', label: 'Full menu', icon: 'ellipsis-horizontal' };
const FEWER: DrawerOption = { key: 'menu-mode', label: 'Simple menu', icon: 'remove-outline' };
const TO_REGISTER: DrawerOption = {
  key: 'till',
  label: 'Back to the till',
  icon: 'calculator-outline',
  href: REGISTER_HREF,
};
/**
 * Shares its key with the row above, as just one of the two is shown at a time.
 */
const TO_OUTLET: DrawerOption = { ...TO_REGISTER, label: 'Go to a till', href: OUTLET_PICKER_HREF };

interface MerchantNavigationProps {
  collapsed?: boolean;
  onToggle(): void;
  onOpenProfile(): void;
  /** Before a chosen screen opens. */
  onChosen?(): void;
}

export function MerchantNavigation({ collapsed = false, onToggle, onOpenProfile, onChosen }: MerchantNavigationProps) {
  const { pathname } = useRoute();
  const { merchantId, storeId } = useMerchantOutletPicker();
  const { can, role } = usePermission(storeId);
  const name = useMerchantIdentity(merchantId) ?? 'Control Centre';
  const openOutlet = useAuthStore((state) => state.selectedStore);
  const openElsewhere = useOutletOfOtherTabs((state) => state.storeId);
  // An answer that is still on its way reads as an empty list. The home row is then shown, and
  // taken away if the answer holds no role that has a home.
  const memberships = useCloudQuery(userOutletsQuery, {}).data ?? [];
  // The outlet open in another tab comes first, provided that it is among the memberships.
  // Otherwise the outlet selected here is used, and with neither the row leads to the outlet
  // picker.
  const tillOutlet = memberships.find(({ id }) => id === openElsewhere) ?? openOutlet;
  // The home sends everybody else to the outlets where they work.
  const hasHome = memberships.length === 0 || memberships.some((outlet) => isMerchantHomeRole(outlet.role));
  // Nearly every business has an outlet, so the rows that need one do not wait for the answer.
  const outletCount = useCloudQuery(chromeHintsQuery, {}).data?.outletCount ?? 1;
  const { menuModePreference, setMenuModePreference } = useMerchantShellStore();
  const full = resolveMerchantChromeMode({ outletCount, preference: menuModePreference }).effectiveMode === 'full';

  const activeKey = matchMerchantNavKey(pathname);
  const offered = filterMerchantNavItemsByPermission(MERCHANT_NAV_ITEMS, can).filter(
    (item) => item.key !== 'home' || hasHome,
  );
  // Full mode reuses the same array, so nothing offered can be missing from it and the extra row
  // for the current page stays empty. In the simple menu, a page that the menu omits still gets an
  // active row of its own at the end.
  const listed = full ? offered : offered.filter(isInSimpleMenu);
  const withState = (item: (typeof offered)[number]) => ({ ...item, active: item.key === activeKey });
  const sections = groupMerchantNavItems(listed).map(({ title, items }) => ({ title, options: items.map(withState) }));
  // At the end, so that no other row moves.
  const current = offered.filter((item) => item.key === activeKey && !listed.includes(item));
  const toTill = tillOutlet ? { ...TO_REGISTER, hint: tillOutlet.name } : TO_OUTLET;
  // With a count of 0 the section has no options, which hides the way to the till and the menu
  // switch alike. Neither row is ever marked as active.
  const withOutlets = (option: DrawerOption) => ({ options: outletCount > 0 ? [{ ...option, active: false }] : [] });

  function select({ href }: DrawerOption) {
    // Flips the mode in effect, not the stored preference. If the menu is full without a
    // preference, the first press must store 'simple' for anything to change.
    if (!href) return setMenuModePreference(full ? 'simple' : 'full');
    // Runs before the page opens, and also when the current page is chosen again. In that case
    // nothing is pushed, so the history gets no duplicate entry.
    onChosen?.();
    if (href !== pathname) router.push(href);
  }

  return (
    <div className={collapsed ? styles.rail : styles.wide}>
      <SideNavigation
        sections={[
          withOutlets(toTill),
          ...sections,
          withOutlets(full ? FEWER : MORE),
          { options: current.map(withState) },
        ]}
        path={pathname}
        collapsed={collapsed}
        onSelect={select}
        header={<NavigationHeader name={name} collapsed={collapsed} onPress={onToggle} />}
        footer={<NavigationPerson name={name} role={role} collapsed={collapsed} onPress={onOpenProfile} />}
      >
        {!collapsed && (
          <Row justify="space-between" className={styles.about}>
            <Text variant="xs" tone="muted">
              {getVersionLabel()}
            </Text>
            <ThemeToggle />
          </Row>
        )}
      </SideNavigation>
    </div>
  );
}
