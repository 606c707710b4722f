import { expect, test } from 'vitest';
import { useAttentionStore } from '#stores/attention-store.ts';
import { matchHref } from '../routing/routes.ts';
import { type DrawerOption, isOptionActive } from './menu-model.ts';
import { buildRetailDrawerSections, type MenuContext } from './retail-menu.ts';

function optionsFor(context: Partial<MenuContext> = {}): DrawerOption[] {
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

test.each([false, true])('leads to no address without a screen (field workspace: %s)', (inField) => {
  const hrefs = optionsFor({ inField })
    .flatMap((option) => option.children ?? [option])
    .map((option) => option.href);
  expect(hrefs.filter((href) => !href || matchHref(href).path === '*')).toEqual([]);
});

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
])('on %s marks %s alone', (path, key) => {
  expect(
    optionsFor()
      .filter((option) => isOptionActive(option, path))
      .map((option) => option.key),
  ).toEqual([key]);
});

test('offers a member without a job nothing of the till', () => {
  const options = optionsFor({ isBareTeamMember: true, canOpenMerchantHome: false, can: () => false });
  expect(options.map((option) => option.key)).toEqual(['select-outlet', 'home', 'messages', 'notifications', 'help']);
});

test('offers the reports to somebody who may read only those of stock', () => {
  const options = optionsFor({ can: (resource, action) => resource === 'reports' && action === 'view_inventory' });
  expect(options.map((option) => option.key)).toContain('reports-home');
});
