/*
 * Checks that deliveries ordered by a storekeeper, who may not see costs, leave the cost of a
 * product alone, while one ordered by the manager changes it.
 */
import { expect, test } from 'vitest';
import { cloud, edit, manager, signInKeeper } from '#tests/adum.ts';
import { RICE } from '../testing/operations.ts';

test('what goods cost stays as it is with a delivery by somebody who may not see it, however little was delivered', async () => {
  const keeper = await signInKeeper();
  const costs = async () => (await cloud.row('products', RICE)).cost_cents;
  const before = await costs();
  for (const quantity_ordered of [50, 0.5, 0.000_000_6, 0.000_000_4]) {
    const items = [{ product_id: RICE, quantity_ordered, cost_per_unit: 1 }];
    const { status, body } = await keeper.call('POST', '/consignments', { items });
    // The tiniest amounts may be refused on ordering, and then there is nothing to receive. The
    // cost is compared either way.
    if (status === 200) await keeper.call('POST', `/consignments/${body.id}/receive`);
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
  // The cost is edited between order and receipt. The manager's 2500 then replaces the 3100, but
  // the storekeeper's does not.
  await edit(manager, 'products', RICE, { cost_cents: 3100 });
  await till.succeed('POST', `/consignments/${id}/receive`);
  expect((await cloud.row('products', RICE)).cost_cents).toBe(expected);
});
