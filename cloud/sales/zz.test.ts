// cloud/sales/part-of-a-voided-sale.test.ts
// A voided sale has moved nothing in the end, at no place, however much of it its till had said to have left.

import { expect, test } from 'vitest';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import { ago, manager, pass, rep, stock } from '#tests/adum.ts';
import { DEMO_BUSINESS } from '#tests/cloud.ts';
import { AKUA, movement, ofSale, RICE, sale, voided } from '../testing/operations.ts';

const { warehouseId } = DEMO_BUSINESS;

test.each([
  ['fifty had left the floor, and are back there', -50, undefined],
  ['twenty-five had left the floor, and fifty are back in the warehouse', -25, warehouseId],
])('of a sale that a manager voids, %s', async (_, left, location_id) => {
  const before = [await stock(), await stock(warehouseId)];
  await rep.push(sale('sold', 50, AKUA), ofSale('sold', left));
  const restock = { adjustment_id: voidRestockId('sold', RICE), reference_type: 'void', reference_id: 'sold' };
  const undone = { ...AKUA, ...voided(ago(0), { cash: 160_000 }, 160_000) };
  await manager.push(sale('sold', 50, undone), movement(50, { ...restock, location_id }));
  await pass(1);
  await manager.push();
  expect([await stock(), await stock(warehouseId)]).toEqual(before);
});
