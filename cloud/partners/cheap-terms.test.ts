/*
 * Tests when cheap terms for partners lead to a message. Each test sets up a price book or a
 * coupon through the same calls that clients use, lets days pass with an empty push after each,
 * and then reads what the manager or the owner has been told.
 */
import { expect, test } from 'vitest';
import { cloud, manager, pass, readBy } from '#tests/adum.ts';
import { AKUA, RICE } from '../testing/operations.ts';

test.each([
  ['below what they have cost', 1700, true],
  ['a little below the public price', 3000, false],
])('prices for a partner that stay are read about once they are %s', async (_, sell_price_cents, isTold) => {
  const outlet = `/stores/${manager.storeId}`;
  // Prices in a book belong to a unit of the product, so the grid needs the id of the base unit
  // too.
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  const { data: book } = await manager.succeed('POST', `${outlet}/price-books`, { name: 'Teachers' });
  const changes = [{ product_id: RICE, uom_id, sell_price_cents }];
  await manager.succeed('PATCH', `${outlet}/price-books/${book.id}/grid`, { changes });
  const group = { name: 'Asafo Teachers', kind: 'school', price_book_id: book.id };
  const { data: partner } = await manager.succeed('POST', `${outlet}/partners`, group);
  await manager.succeed('POST', `${outlet}/partners/${partner.id}/members`, AKUA);
  for (const _ of [1, 2, 3]) {
    await pass(24);
    await manager.push();
  }
  const owner = await cloud.signIn('abena');
  expect((await readBy(owner)).some((text) => /rice/i.test(text))).toBe(isTold);
});

test.each([
  [45, 1],
  [5, 0],
])(
  'a coupon that takes off %i percent is read about %i times, whatever one product brings',
  async (percent_off, count) => {
    // One product with a huge price would outweigh the others if the money were added up. Goods
    // are counted instead, so it has one vote like the rest and neither case changes.
    await manager.succeed('PUT', `/products/${RICE}`, { price_cents: 10_000_000_000 });
    const partners = `/stores/${manager.storeId}/partners`;
    const { data: partner } = await manager.succeed('POST', partners, { name: 'Asafo Teachers', kind: 'school' });
    await manager.succeed('POST', `${partners}/${partner.id}/benefits/coupons`, { code: 'TEACH', percent_off });
    await pass(24);
    await manager.push();
    expect(await readBy(manager)).toHaveLength(count);
  },
);

// The price stays at 1700 throughout. Against a cost of 1500 it is fine, and against 2750 it is
// below cost, so only the first two cases bring a message.
test.each([
  ['what they have cost again a minute later', 2750, 0, 1],
  ['what they have cost again days later', 2750, 2, 1],
  ['a cost that stays lower', 1500, 0, 0],
])('prices for a partner are compared with %s', async (_, cost_cents, days, count) => {
  const outlet = `/stores/${manager.storeId}`;
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  // Lowered before the price is set, so that the terms look sound when they are noted.
  await manager.succeed('PUT', `/products/${RICE}`, { cost_cents: 1500 });
  const { data: book } = await manager.succeed('POST', `${outlet}/price-books`, { name: 'Teachers' });
  const changes = [{ product_id: RICE, uom_id, sell_price_cents: 1700 }];
  await manager.succeed('PATCH', `${outlet}/price-books/${book.id}/grid`, { changes });
  for (let day = 0; day < 5; day++) {
    // Day 0 comes before the clock has moved at all, and day 2 after 48 hours.
    if (day === days) await manager.succeed('PUT', `/products/${RICE}`, { cost_cents });
    await pass(24);
    await manager.push();
  }
  expect(await readBy(manager, 'cheap_terms')).toHaveLength(count);
});
