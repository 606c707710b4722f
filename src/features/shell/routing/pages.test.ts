/*
 * Checks that the entry marked for a page exists in a menu. The route files are turned into bare
 * addresses, menuEntryOf is asked about each, and the answers are looked up among the outlet
 * menu's options and the merchant items.
 */
import { expect, test } from 'vitest';
import { MERCHANT_NAV_ALL_ITEMS } from '#features/merchant/shell/nav-items.ts';
import { barePath } from '#platform/navigation.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { buildRetailDrawerSections } from '../chrome/retail-menu.ts';
import { menuEntryOf } from './pages.ts';

test('a page that stands under an entry of the menu stands under one that there is', () => {
  const outletMenu = buildRetailDrawerSections({
    inField: false,
    isBareTeamMember: false,
    canOpenMerchantHome: true,
    canSwitchStore: true,
    supportsInstitutions: true,
    can: () => true,
    attention: useAttentionStore.getState(),
  });
  const options = outletMenu.wide.flatMap((section) => section.options);
  // An option with children is represented by them, so its own href doesn't count.
  const entries = [...options.flatMap((option) => option.children ?? [option]), ...MERCHANT_NAV_ALL_ITEMS];
  const pages = Object.keys(import.meta.glob(['/app/**/*.tsx', '!**/_layout.tsx', '!**/+not-found.tsx'])).map((file) =>
    barePath(file.replace(/^\/app|(\/index)?\.tsx$/g, '')),
  );
  const lost = pages.filter((page) => {
    const entry = menuEntryOf(page);
    // A page that is its own entry passes even if no menu lists it.
    return entry !== page && !entries.some(({ href }) => href === entry);
  });
  expect(lost).toEqual([]);
});
