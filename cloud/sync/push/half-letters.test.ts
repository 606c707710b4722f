import { expect, test } from 'vitest';
import { cashier, inDrawer, stock } from '#tests/adum.ts';
import { ofSale, sale } from '../../testing/operations.ts';

// SQLite keeps half a letter as "\ufffd", so both spellings name one sale.
test.each([
  ['in one way', 'sold é', 'sold é'],
  ['in two ways', 'sold \ud800', 'sold \ufffd'],
])('no more goods leave than a sale has sold whose id is spelled %s', async (_, other, id) => {
  const before = await stock();
  await cashier.push(sale(id, 2), ofSale(other, -2), ofSale(id, -2));
  expect([before - (await stock()), inDrawer(id)]).toEqual([2, 6400]);
});
