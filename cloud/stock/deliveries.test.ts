/*
 * Checks what receiving consignments and transfers does to stock, to a product's cost and to the
 * messages that the manager reads. Each case calls the cloud's endpoints or pushes rows, and then
 * reads stock, product rows or messages back. Many of the cases turn on the order in which a
 * paper, a count and a receipt come, and on the hours between them, because that decides whether
 * received goods add to what a count found or are already part of it. Stock is compared with what
 * was held at the start, so the demo outlet's own figures do not matter.
 */
import { expect, test } from 'vitest';
import { HOUR_MS, toIso } from '#lib/time.ts';
import { ago, cloud, edit, lost, manager, pass, readBy, signInKeeper, stock } from '#tests/adum.ts';
import { DEMO_OUTLETS, demoUnitId } from '#tests/cloud.ts';
import { movement, operation, RICE } from '../testing/operations.ts';

test('what goods cost stays as it is with a delivery by somebody who may not see it, however little was delivered', async () => {
  const keeper = await signInKeeper();
  const costs = async () => (await cloud.row('products', RICE)).cost_cents;
  const before = await costs();
  // The two smallest quantities lie on either side of half a millionth, so rounding to six places
  // would make 0.000001 of the one and 0 of the other.
  for (const quantity_ordered of [50, 0.5, 0.000_000_6, 0.000_000_4]) {
    const items = [{ product_id: RICE, quantity_ordered, cost_per_unit: 1 }];
    const { status, body } = await keeper.call('POST', '/consignments', { items });
    // An order that is turned down has no id to receive, and the cost must be the same after it as
    // well.
    if (status === 200) await keeper.call('POST', `/consignments/${body.id}/receive`);
    // The quantity stands on both sides so that a failure shows which delivery has changed the
    // cost.
    expect([quantity_ordered, await costs()]).toEqual([quantity_ordered, before]);
  }
});

test.each([
  ['a storekeeper has ordered leaves what goods have cost since', true, 3100],
  ['the manager has ordered at a lower cost changes it', false, 2500],
])('a delivery that %s', async (_, isKeepers, expected) => {
  const till = isKeepers ? await signInKeeper() : manager;
  const items = [{ product_id: RICE, quantity_ordered: 5, cost_per_unit: 2500 }];
  const { id } = await till.succeed('POST', '/consignments', { items });
  // The edit falls between order and receipt, which tells the outcomes apart: 3100 means that the
  // edit has lasted, 2500 that the receipt has written the order's cost.
  await edit(manager, 'products', RICE, { cost_cents: 3100 });
  await till.succeed('POST', `/consignments/${id}/receive`);
  expect((await cloud.row('products', RICE)).cost_cents).toBe(expected);
});

test.each([
  ['holds more', { conversion_factor: 48 }, '480 by the pack as it is now'],
  ['was taken away', { deleted_at: toIso(0) }, 'and it comes in no such packs any more'],
])('those who run the outlet read of a delivery whose pack %s since the order', async (_, changed, told) => {
  const [bag, bale] = [demoUnitId('Bag'), demoUnitId('Bale')];
  const pack = { id: 'sugar-bale', product_id: 'sugar', uom_id: bale, sell_price_cents: 70_000 };
  await manager.push(
    operation('products', { id: 'sugar', name: 'Sugar', sku: 'SUG', price_cents: 3200, base_uom_id: bag }),
    operation('product_uom_stacks', { ...pack, conversion_factor: 24 }),
  );
  const items = [{ product_id: 'sugar', uom_id: bale, quantity_ordered: 10 }];
  const order = () => manager.succeed('POST', '/consignments', { items });
  // Both orders are made while the bale holds 24. The first is received before the pack changes,
  // the second after it.
  const [first, second] = [await order(), await order()];
  await manager.succeed('POST', `/consignments/${first.id}/receive`);
  await cloud.advanceClock(HOUR_MS);
  await edit(manager, 'product_uom_stacks', pack.id, changed);
  await manager.succeed('POST', `/consignments/${second.id}/receive`);
  // Ten bales of 24 put 240 on record, and at 48 they would be 480. The list has one entry, so the
  // first delivery is not told of.
  expect(await readBy(manager, 'other_record')).toEqual([
    expect.stringMatching(new RegExp(`\\n\\n[^\\n]+, 10 × Bale of Sugar: 240 on record, ${told}$`)),
  ]);
});

test.each([
  ['yesterday are among those that were counted this morning', { hours: 24 }, 0],
  ['yesterday are among those that were counted in the evening', { hours: 15, before: 14 }, 0],
  ['today come on top', { hours: 0 }, 50],
  ['weeks ago come on top, as nobody would look for them then', { hours: 24 * 20 }, 50],
  ['yesterday come on top where a colleague had made their paper', { hours: 24, by: 'esi' }, 50],
  ['yesterday come on top hours after their paper was made', { hours: 24, after: 2 }, 50],
] as const)('goods that are received as of %s', async (_, { hours, ...paper }, expected) => {
  const keeper = await signInKeeper();
  const held = await stock();
  const metadata = { counted_quantity: held + 50, counted_at: ago(0) };
  await manager.push(movement(50, { reference_type: 'count', reference_id: 'count', metadata }));
  // The count lies this many hours back when the paper is made. With `before: 14` it is 15, so
  // `ago(15)` gives the day of the count itself, while `ago(24)` an hour after a count gives the
  // day before it.
  await pass(1 + ('before' in paper ? paper.before : 0));
  const items = [{ product_id: RICE, quantity_ordered: 50 }];
  const expected_delivery_date = ago(hours).slice(0, 10);
  const maker = 'by' in paper ? keeper : manager;
  const { id } = await maker.succeed('POST', '/consignments', { items, expected_delivery_date });
  if ('after' in paper) await cloud.advanceClock(paper.after * HOUR_MS);
  await manager.succeed('POST', `/consignments/${id}/receive`);
  // The count has already added 50, so 0 means that the delivery was among what it found, and 50
  // that it came on top.
  expect((await stock()) - held - 50).toBe(expected);
});

test.each([
  ['counted, and only then received', 'tafo', 20, 20],
  ['counted with two others that nobody had found before, and only then received', 'tafo', 22, 22],
  ['received after a count without them', 'tafo', 0, 20],
  ['received after a count that had found many others', 'tafo', 60, 80],
  ['loaded and counted, and only then shipped', 'adum', -20, -20],
  ['shipped after a count with them', 'adum', 0, -20],
] as const)('goods of a transfer are moved once, and nobody has lost them: %s', async (_, from, counted, expected) => {
  const held = await stock();
  const sender = await cloud.signIn('abena', from);
  const { id } = await sender.succeed('POST', '/transfers', {
    source_store_id: sender.storeId,
    destination_store_id: DEMO_OUTLETS[from === 'adum' ? 'tafo' : 'adum'].id,
    items: [15, 5].map((quantity) => ({ product_id: RICE, quantity })),
  });
  // Goods from the other outlet are on their way before the count. Goods from this one leave only
  // by the last step, after it.
  if (from === 'tafo') await sender.succeed('POST', `/transfers/${id}/ship`);
  await pass(2);
  const metadata = { counted_quantity: held + counted, counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  await pass(2);
  await manager.succeed('POST', `/transfers/${id}/${from === 'tafo' ? 'receive' : 'ship'}`);
  // The two lines make 20. A count that finds 22 has the 20 in it, and 2 more stay; one that finds
  // 60 is too far off to be about them, so 60 + 20 = 80.
  expect([(await stock()) - held, await lost()]).toEqual([expected, []]);
});

test('a bale that one count has overlooked and the next has found is not the one that is delivered days later', async () => {
  const held = await stock();
  const count = (counted_quantity: number) =>
    manager.push(movement(0, { adjustment_type: 'recount', metadata: { counted_quantity, counted_at: ago(0) } }));
  await count(held - 20);
  const { id } = await manager.succeed('POST', '/consignments', {
    items: [{ product_id: RICE, quantity_ordered: 20 }],
  });
  await pass(24);
  // This count puts back the 20 that the first had missed. They must not pass for the delivery,
  // which adds 20 of its own.
  await count(held);
  await pass(72);
  await manager.succeed('POST', `/consignments/${id}/receive`);
  expect(await stock()).toBe(held + 20);
});

test('goods of two papers that were unloaded and counted before either was received are there once', async () => {
  const held = await stock();
  const order = async (quantity_ordered: number): Promise<string> =>
    (await manager.succeed('POST', '/consignments', { items: [{ product_id: RICE, quantity_ordered }] })).id;
  const ids = [await order(50), await order(20)];
  await pass(2);
  const metadata = { counted_quantity: held + 70, counted_at: ago(0) };
  await manager.push(movement(0, { adjustment_type: 'recount', metadata }));
  await pass(2);
  // The count found 70, which is 50 + 20, so each receipt must use up its own share of it and add
  // nothing.
  for (const id of ids) await manager.succeed('POST', `/consignments/${id}/receive`);
  expect(await stock()).toBe(held + 70);
});
