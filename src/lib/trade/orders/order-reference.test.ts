/*
 * Checks when an order goes by its payment reference and when by the first eight characters of its
 * id, in capitals.
 */
import { expect, test } from 'vitest';
import { orderNumber } from './order-reference.ts';

const ID = '2dd4c5d4-a97f-4c1e-9b1d-5a231382b3d4';

test.each([
  ['MM-9F04AB12', 'MM-9F04AB12'],
  [null, '2DD4C5D4'],
  [' ', '2DD4C5D4'],
  // A return names its sale there.
  ['71f0c2de-0000-4000-8000-000000000000', '2DD4C5D4'],
])('with the payment reference %j an order is %s', (paymentRef, number) => {
  expect(orderNumber(ID, paymentRef)).toBe(number);
});
