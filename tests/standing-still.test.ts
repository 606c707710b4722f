// Who reaches for a button must hit that button, also when the cloud's answer comes in between.
import { expect, test } from 'vitest';
import { findMoves } from '#tests/moves.ts';
import { goTo } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

const JOURNEY = [
  '/reports',
  '/inventory',
  '/warehouse',
  '/escrow-payout-report',
  '/users',
  '/store/field-plan',
  '/promotions',
  '/merchant',
  '/merchant/price-books',
  '/merchant/bulk',
  '/merchant/classify',
  '/product/create',
  '/settings',
  '/settings/attention',
  '/products',
  '/messages',
  '/orders',
  '/quick-serve',
  '/switch-store',
  '/notifications',
  '/sync',
  '/agents',
];

/** Where a title that comes late takes a second line. */
const ON_A_PHONE = ['/merchant', '/merchant/demo-hub', '/merchant/catalog-listings'];

test.each([
  ['computer', 1366, JOURNEY],
  ['phone', 390, ON_A_PHONE],
])('on a %s no control moves by itself while the answers of a slow line come in', async (_, width, journey) => {
  const page = await shop.openAs('abena', '/home', { viewport: { width, height: 768 } });
  await shop.cloud.addRule({ when: { path: '*' }, times: 0, do: { delay_ms: 600 } });
  const moves: Record<string, string[]> = {};
  for (const path of journey) {
    await goTo(page, path);
    const moved = await findMoves(page);
    if (moved.length > 0) moves[path] = moved;
  }
  expect(moves).toEqual({});
});
