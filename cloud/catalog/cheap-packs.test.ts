/*
 * Changes the price or cost of one product's packs over the API, lets time pass with a push after
 * each stretch, and checks what news people can then read. The order matters: a pack is noted by
 * the request that prices it, but whether it is too cheap is judged later, with the prices and
 * costs that stand when the news is told. So the tests make their changes first, go through three
 * rounds of waiting, and read only at the end.
 */
import { expect, test } from 'vitest';
import { cloud, manager, pass, readBy } from '#tests/adum.ts';
import { RICE } from '../testing/operations.ts';

test.each([
  ['below what its goods have cost', { sell_price_cents: 38_000 }, true],
  ['below that by an offer', { sell_price_cents: 64_000, discount_price_cents: 38_000 }, true],
  ['a little below that of single bags', { sell_price_cents: 61_000 }, false],
])('a new pack whose price stays %s is read about', async (_, prices, isTold) => {
  const path = `/products/${RICE}/uom-stack`;
  const stack = await manager.succeed('GET', path);
  const units = await manager.succeed('GET', '/global-units');
  // The pack needs a unit that the product's stack does not hold yet, so that it is a new row
  // beside the existing ones.
  const { id: uom_id } = units.find(
    ({ id }: { id: string }) => !stack.some((row: { uom_id: string }) => row.uom_id === id),
  );
  const pack = { uom_id, conversion_factor: 20, ...prices, allow_selling: true, pos_enabled: true };
  await manager.succeed('POST', path, { stack: [...stack, pack] });
  for (const _ of [1, 2, 3]) {
    await pass(24);
    await manager.push();
  }
  const owner = await cloud.signIn('abena');
  // Both are asked because the news also goes to whoever set the price, here the manager.
  for (const reader of [owner, manager]) expect((await readBy(reader)).some((text) => /rice/i.test(text))).toBe(isTold);
});

test.each([
  ['much cheaper than its single units', 38_000, 1],
  ['a little cheaper', 60_000, 0],
])('where nobody knows what goods have cost, a pack that is %s is read about', async (_, sell_price_cents, count) => {
  // Without a cost, the pack is held against 0.75 of what its units sell for one by one.
  await manager.succeed('PUT', `/products/${RICE}`, { cost_cents: null });
  const path = `/products/${RICE}/uom-stack`;
  const stack: { conversion_factor: number }[] = await manager.succeed('GET', path);
  const changed = stack.map((row) => (row.conversion_factor === 20 ? { ...row, sell_price_cents } : row));
  await manager.succeed('POST', path, { stack: changed });
  for (const _ of [1, 2, 3]) {
    await pass(24);
    await manager.push();
  }
  expect(await readBy(await cloud.signIn('abena'), 'cheap_packs')).toHaveLength(count);
});

test.each([
  ['what single bags have cost, once that is put back', 2750, 1],
  ['a cost that has fallen', 1500, 0],
])('packs are compared with %s', async (_, cost_cents, count) => {
  await manager.succeed('PUT', `/products/${RICE}`, { cost_cents: 1500 });
  const path = `/products/${RICE}/uom-stack`;
  const stack: { conversion_factor: number }[] = await manager.succeed('GET', path);
  const changed = stack.map((row) => (row.conversion_factor === 20 ? { ...row, sell_price_cents: 38_000 } : row));
  await manager.succeed('POST', path, { stack: changed });
  // Costs change after each push, so the third push is the first to see the second cost. At 1500,
  // twenty bags cost 30,000 and a pack at 38,000 is fine; at 2750 they cost 55,000 and the pack is
  // told of. It must therefore stay noted through the rounds that found nothing to tell.
  for (const cost of [1500, cost_cents, cost_cents]) {
    await pass(24);
    await manager.push();
    await manager.succeed('PUT', `/products/${RICE}`, { cost_cents: cost });
  }
  expect(await readBy(manager, 'cheap_packs')).toHaveLength(count);
});
