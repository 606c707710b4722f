/*
 * Tests the rules of the merchant menu: which mode is shown, what becomes of a saved preference,
 * which item a path marks, and what a role gets to see. The last test compares the route files
 * themselves with the rights of a cashier, so a new screen is covered without being listed here.
 */
import { expect, test } from 'vitest';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { uncheckedPath } from '#platform/navigation.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { roleCan } from '#services/auth/permissions/role-table.ts';
import { filterMerchantNavItemsByPermission, MERCHANT_NAV_ITEMS, matchMerchantNavKey } from './nav-items.ts';
import { resolveMerchantChromeMode, useMerchantShellStore } from './preferences.ts';

// The limit is one whole outlet, so 0.7 and -2 both count as none. Only a wish for 'full' can be
// reported as forced.
test.each([
  [3, 'full', 'full', false],
  [3, null, 'simple', false],
  [0.7, 'full', 'simple', true],
  [-2, 'simple', 'simple', false],
])('%s outlets and the preference %s: a %s menu', (outletCount, preference, effectiveMode, forcedSimpleByEmpty) => {
  expect(resolveMerchantChromeMode({ outletCount, preference })).toMatchObject({ effectiveMode, forcedSimpleByEmpty });
});

test.each([
  [0, 'simple'],
  [1, 'full'],
])('a full menu stored by version %s comes back %s', async (version, menuModePreference) => {
  // The name must be the one the store saves under, or rehydrate would not find this entry.
  keyValueStorage.setJson('merchant-shell-nav', {
    state: { railCollapsed: true, menuModePreference: 'full' },
    version,
  });
  // The store was created on import, before this entry was written, so it has to read the storage
  // again.
  await useMerchantShellStore.persist.rehydrate();
  expect(useMerchantShellStore.getState()).toMatchObject({ railCollapsed: true, menuModePreference });
});

test('a nested screen marks its item, and only that', () => {
  // The last path has no menu entry and must give null, not fall back to 'home'.
  const paths = ['/merchant', '/merchant/price-books/7', '/merchant/catalog-listings', '/merchant/profile'];
  expect(paths.map(matchMerchantNavKey)).toEqual(['home', 'price-books', 'catalog-listings', null]);
});

test('the menu leaves out what the gate would refuse', () => {
  const keysOf = (role: string) =>
    filterMerchantNavItemsByPermission(MERCHANT_NAV_ITEMS, (resource, action) => roleCan(role, resource, action)).map(
      ({ key }) => key,
    );
  expect(keysOf('manager')).toContain('devices');
  expect(keysOf('cashier')).not.toContain('devices');
});

test('a cashier opens no address of the workspace but the home, which sends her on, and device help', () => {
  // The glob's keys are file paths, and the modules are not loaded. '/app/merchant/index.tsx'
  // becomes '/merchant', and '/app/merchant/roles.tsx' becomes '/merchant/roles'. The g flag is
  // needed because both ends of the path are cut.
  const addresses = Object.keys(import.meta.glob(['/app/merchant/**/*.tsx', '!**/_layout.tsx'])).map((file) =>
    file.replace(/^\/app|(\/index)?\.tsx$/g, ''),
  );
  expect(
    addresses
      .filter((path) => mayOpen(uncheckedPath(path), (resource, action) => roleCan('cashier', resource, action)))
      .sort(),
  ).toEqual(['/merchant', '/merchant/device-support']);
});
