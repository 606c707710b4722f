/*
 * Walks the owner through a fixed list of pages on a phone-sized window with the largest text, and
 * gathers what `findMisfits` reports on each. The look is chosen once and has to last through the
 * moves between pages.
 */
import { expect, test } from 'vitest';
import { watchActivity } from '#tests/activity.ts';
import { chooseLook } from '#tests/looks.ts';
import { findMisfits } from '#tests/misfits.ts';
import { goTo } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

/** Each kind of page once. For all of them: npm run look -- --only largest "/*" */
const PAGES = [
  '/store',
  '/orders',
  '/customers',
  '/inventory',
  '/users',
  '/settings',
  '/settings/keyboard-shortcuts',
  '/bayloft/count',
  '/warehouse/suppliers',
  '/warehouse/transfers',
  '/store/field-ledger',
  '/field-target-report',
  '/escrow-activity-report',
  '/merchant/classify',
  '/merchant/price-update',
  '/merchant/suppliers',
];

test('on a phone nothing is cut off, covered or broken in the largest text', async () => {
  const page = await shop.openAs('abena', '/home', { viewport: { width: 390, height: 768 } });
  const comesToRest = watchActivity(page);
  await chooseLook(page, 'largest', 'abena');
  const misfits: Record<string, string[]> = {};
  for (const path of PAGES) {
    await goTo(page, path);
    // Measured only after the page has come to rest, since content that arrives later could still
    // shift the layout.
    await comesToRest();
    const found = await page.evaluate(findMisfits);
    // Only paths with findings are kept, so the final comparison names every bad page at once.
    if (found.length > 0) misfits[path] = found;
  }
  expect(misfits).toEqual({});
});
