// What a till says of others' facts, and the cloud knows itself.

import { expect, test } from 'vitest';
import { seededUuid } from '#lib/seeded-ids.ts';
import { demoCustomerId, demoProductId, useTestCloud } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { ledgerRow, movement, operation, RICE, sale, saleOnAccount } from '../../testing/operations.ts';

const cloud = useTestCloud();
const OTHER_GOODS = demoProductId('NP-102');

const ofSale = (change: number, more = {}) =>
  movement(change, { reference_type: 'sale', reference_id: 'sold', ...more });
const back = (change: number, type: 'void' | 'return', more = {}) =>
  movement(change, { adjustment_type: 'correction', reference_type: type, reference_id: 'sold', ...more });
const returned = (change: number, more = {}) =>
  back(change, 'return', { reference_id: 'refused', metadata: { originalTransactionId: 'sold' }, ...more });
const packed = { adjustment_id: seededUuid('packed') };
const later = { metadata: { fulfillmentMode: 'deliver_later' } };

type Outcome = 'taken' | 'refused' | 'waits';

const outcomes = (results: { success: boolean; retriable?: boolean; code?: string }[]): Outcome[] =>
  results.map(({ success, retriable }) => {
    if (success) return 'taken';
    return retriable ? 'waits' : 'refused';
  });

test.each<[string, [PushedOperation, Outcome][], moved: number]>([
  [
    'what was sold, in two movements',
    [
      [ofSale(-2), 'taken'],
      [ofSale(-3), 'taken'],
    ],
    -5,
  ],
  [
    'what was sold, twice',
    [
      [ofSale(-5), 'taken'],
      [ofSale(-5), 'refused'],
    ],
    -5,
  ],
  ['more than was sold', [[ofSale(-6), 'refused']], 0],
  [
    'one movement that comes again',
    [
      [ofSale(-5, packed), 'taken'],
      [ofSale(-5, packed), 'taken'],
    ],
    -5,
  ],
  ['other goods than were sold', [[ofSale(-1, { product_id: OTHER_GOODS }), 'refused']], 0],
  ['goods of a sale that is still to come', [[ofSale(-1, { reference_id: 'later' }), 'waits']], 0],
  [
    'goods put back from a sale that stands',
    [
      [ofSale(-5), 'taken'],
      [back(5, 'void'), 'waits'],
    ],
    -5,
  ],
  [
    'goods exchanged for their like',
    [
      [returned(2), 'taken'],
      [returned(-2), 'taken'],
    ],
    0,
  ],
  ['goods taken out in exchange for nothing', [[returned(-2), 'waits']], 0],
  ['more goods brought back than were sold', [[returned(6), 'refused']], 0],
])('a cashier moves %s', async (_, rows, moved) => {
  const till = await cloud.signIn();
  const stock = async () => (await cloud.rows('inventory', { store_id: till.storeId, product_id: RICE }))[0].quantity;
  const before = await stock();
  await till.push(sale('sold', 5));
  expect(outcomes(await till.push(...rows.map(([row]) => row)))).toEqual(rows.map(([, outcome]) => outcome));
  expect((await stock()) - before).toBe(moved);
});

test('an order that was changed while a till packed it takes what it is billed for, and nothing besides', async () => {
  const [till, manager] = [await cloud.signIn(), await cloud.signIn('kwabena', 'adum', 'O4_WEB')];
  const stock = async () => (await cloud.rows('inventory', { store_id: till.storeId, product_id: RICE }))[0].quantity;
  const before = await stock();
  await till.push(saleOnAccount('sold', 5, later));
  const { items } = await manager.succeed('GET', '/orders/sold/booking-edit-context');
  const fewer = items.map((item: object) => ({ ...item, quantity: 2 }));
  await manager.succeed('PATCH', '/orders/sold/booking', { customer_confirmed: true, items: fewer });
  expect(outcomes(await till.push(ofSale(-5), ofSale(-20)))).toEqual(['taken', 'taken']);
  expect((await stock()) - before).toBe(-2);
});

test('a cashier folds a second walk-in customer into the first, and no other customer', async () => {
  const till = await cloud.signIn();
  const [walkIn] = await cloud.rows('customers', { store_id: till.storeId, is_default: true });
  const into = { merge_into_customer_id: walkIn.id, consolidation_reason: 'duplicate_default_customer' };
  const kofi = demoCustomerId('kofi');
  await (await cloud.signIn('kwabena', 'adum', 'O4_WEB')).push(
    operation('customers', { id: 'namesake', name: 'Walk-in Customer' }),
    ledgerRow('payment', -50_000, { customer_id: kofi }),
  );
  const fold = (id: string) => operation('customers', { id, ...into, loser_is_default: true }, 'delete');
  expect(outcomes(await till.push(fold(kofi), fold('namesake'), fold('never seen')))).toEqual([
    'refused',
    'taken',
    'taken',
  ]);
  expect(await cloud.row('customers', kofi)).toMatchObject({ deleted_at: null, is_active: true });
});
