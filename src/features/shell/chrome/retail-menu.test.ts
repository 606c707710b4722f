/*
 * Holds the outlet's menu against the app's routes and page permissions: entries must lead to
 * screens with a layout, the right one must be marked for a path, and nobody may be offered a page
 * that refuses them. `optionsFor` returns the wide menu's options as one list in which groups
 * still hold their children, and tests about single pages unfold those once more.
 */
import { expect, test } from 'vitest';
import { type PermissionCheck, roleCan } from '#services/auth/permissions/role-table.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { mayOpen } from '../routing/pages.ts';
import { matchHref } from '../routing/routes.ts';
import { type DrawerOption, isOptionActive } from './menu-model.ts';
import { buildRetailDrawerSections, type MenuContext } from './retail-menu.ts';

function optionsFor(context: Partial<MenuContext> = {}): DrawerOption[] {
  // Everything is allowed unless a test takes it away; `context` is spread last and wins.
  const everything = { canOpenMerchantHome: true, canSwitchStore: true, supportsInstitutions: true, can: () => true };
  const menu = buildRetailDrawerSections({
    inField: false,
    isBareTeamMember: false,
    attention: useAttentionStore.getState(),
    ...everything,
    ...context,
  });
  return menu.wide.flatMap((section) => section.options);
}

test.each([false, true])(
  'has no nameless entry, and each leads to a screen beside the menu (field workspace: %s)',
  (inField) => {
    // A group gives way to its children, since it has no `href` and would fail the check below.
    const options = optionsFor({ inField }).flatMap((option) => option.children ?? [option]);
    // Only a layout draws the menu around a screen.
    expect(options.filter(({ href, label }) => !label || !href || matchHref(href).layouts.length === 0)).toEqual([]);
  },
);

// The keys are those of top entries, so a child's page marks its group: `/partners/sales` marks
// `partners`. With every permission granted, Reports is a group as well, hence `reports-menu`.
test.each([
  ['/(tabs)/store', 'store'],
  ['/(tabs)/warehouse/inventory', 'warehouse'],
  ['/(tabs)/warehouse/suppliers', 'inventory'],
  ['/(tabs)/inventory-reports', 'inventory'],
  ['/(tabs)/payment-follow-up-report', 'collections'],
  ['/(tabs)/agent-map', 'field-plan'],
  ['/store/cover-customers', 'field-plan'],
  ['/partners/sales', 'partners'],
  ['/(tabs)/sales', 'sales'],
  ['/(tabs)/sales-by-hour', 'reports-menu'],
  ['/(tabs)/stock-on-hand', 'reports-menu'],
  ['/product/7/units', 'inventory'],
  ['/(tabs)/field-visit-collections', 'field-plan'],
  ['/printer-settings', 'printers'],
])('on %s marks %s alone', (path, key) => {
  // Comparing the whole list also catches a second entry marked by mistake.
  expect(
    optionsFor()
      .filter((option) => isOptionActive(option, path))
      .map((option) => option.key),
  ).toEqual([key]);
});

test('marks each option on its own screen', () => {
  const options = optionsFor().flatMap((option) => option.children ?? [option]);
  // The `!` holds because the first test has checked that each of these options has an `href`.
  const unmarked = options.filter((option) => !isOptionActive(option, option.href!));
  expect(unmarked.map((option) => option.key)).toEqual([]);
});

test.each(['cashier', 'storekeeper', 'agent'])('offers a %s no screen that would refuse them', (role) => {
  const can: PermissionCheck = (resource, action) => roleCan(role, resource, action);
  // Just the agent gets the field workspace's menu; the other two roles get that of the till.
  const offered = optionsFor({ inField: role === 'agent', canOpenMerchantHome: false, can });
  const refused = offered
    .flatMap((option) => option.children ?? [option])
    .filter(({ href }) => href && !mayOpen(href, can));
  expect(refused.map((option) => option.key)).toEqual([]);
});

// `store` and `warehouse` have no condition in the menu's lists. They are gone here because
// `openTo` asks `can`, which refuses everything.
test('offers a member without a job nothing of the till', () => {
  const options = optionsFor({ isBareTeamMember: true, canOpenMerchantHome: false, can: () => false });
  expect(options.map((option) => option.key)).toEqual(['select-outlet', 'home', 'messages', 'notifications', 'help']);
});

// The key also tells the shape: a plain link is `reports-home`, a group would be `reports-menu`.
test('offers the reports to somebody who may read only those of stock', () => {
  const options = optionsFor({ can: (resource, action) => resource === 'reports' && action === 'view_inventory' });
  expect(options.map((option) => option.key)).toContain('reports-home');
});
