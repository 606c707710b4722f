import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoUnitId, useTestCloud } from '#tests/cloud.ts';
import { RICE } from '../testing/operations.ts';

const cloud = useTestCloud();
const { tafo } = DEMO_OUTLETS;
const business = `/merchants/${DEMO_BUSINESS.id}`;

test('an outlet reads what it sells, at its own prices, until it takes a product off its list', async () => {
  const till = await cloud.signIn('kwabena', 'tafo');
  expect((await till.succeed('GET', `/products/${RICE}/sell-options`)).default_sell_option).toMatchObject({
    uom_name: 'Bag',
    sell_price_cents: 3400,
  });
  await till.succeed('DELETE', `/products/${RICE}?store_id=${tafo.id}`);
  expect(await till.succeed('GET', '/products')).toHaveLength(13);
  expect(await (await cloud.signIn()).succeed('GET', '/products')).toHaveLength(61);
});

test('a new stack of units replaces the old one, and its base unit counts 1', async () => {
  const till = await cloud.signIn('kwabena');
  const stack = [
    { uom_id: demoUnitId('Bag'), conversion_factor: 5 },
    { uom_id: demoUnitId('Sack'), conversion_factor: 50, display_order: 1 },
  ];
  await till.succeed('POST', `/products/${RICE}/uom-stack`, { stack });
  expect(await till.succeed('GET', `/products/${RICE}/uom-stack`)).toMatchObject([
    { uom_name: 'Bag', conversion_factor: 1 },
    { uom_name: 'Sack', conversion_factor: 50 },
  ]);
});

test.each([
  { path: '/catalog?search=RICE&limit=3&offset=2', total: 4, shown: 2 },
  { path: '/catalog?search=%25', total: 0, shown: 0 },
  { path: `/catalogs/${DEMO_BUSINESS.catalogId}/detail/products?sold_at_store_id=${tafo.id}`, total: 14, shown: 14 },
  { path: `/catalogs/${DEMO_BUSINESS.catalogId}/detail/products?not_sold=1`, total: 0, shown: 0 },
  { path: `/outlets/${tafo.id}/catalog-listings`, total: 61, shown: 50 },
  { path: '/price-grid?search=np-105', total: 3, shown: 3 },
])('the back office pages through $path', async ({ path, total, shown }) => {
  const answer = await (await cloud.signIn('abena')).succeed('GET', business + path);
  expect([answer.total, (answer.products ?? answer.rows).length]).toEqual([total, shown]);
});
