import { expect, test } from 'vitest';
import { cloud, signInKeeper } from '#tests/adum.ts';
import { RICE } from '../testing/operations.ts';

test('what goods cost stays as it is with a delivery by somebody who may not see it, however little was delivered', async () => {
  const keeper = await signInKeeper();
  const costs = async () => (await cloud.row('products', RICE)).cost_cents;
  const before = await costs();
  for (const quantity_ordered of [50, 0.5, 0.000_000_6, 0.000_000_4]) {
    const items = [{ product_id: RICE, quantity_ordered, cost_per_unit: 1 }];
    const { status, body } = await keeper.call('POST', '/consignments', { items });
    if (status === 200) await keeper.call('POST', `/consignments/${body.id}/receive`);
    expect([quantity_ordered, await costs()]).toEqual([quantity_ordered, before]);
  }
});
