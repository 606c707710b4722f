// Devices choose the ids of their records. Money that names no sale counts for none, also where one has its id.

import { beforeEach, expect, test } from 'vitest';
import { ago, cashier, inDrawers, manager, owed, pass, readBy, rep } from '#tests/adum.ts';
import { allocation, LATER, ledgerRow, ofSale, sale, saleOnAccount } from '../testing/operations.ts';

let elsewhere: { store_id: string; customer_id: string };

beforeEach(async () => {
  const form = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', form);
  elsewhere = { store_id: store.id, customer_id: 'somebody' };
});

/** An order of nobody in particular goes out unpaid. */
async function giveAway(id: string) {
  const metadata = { fulfillmentStatus: 'delivered', stockCapturedAt: ago(0), deliveredAt: ago(0) };
  await rep.push(sale(id, 5, { ...LATER, payment_method: 'on_account', payment_status: 'pending' }));
  await rep.push(ofSale(id, -5), sale(id, 5, { metadata }));
}

const SAME_ID = [
  ['another id', 'another'],
  ['the same id', 'sold'],
];

test.each(SAME_ID)('cash of an earlier day is read about, where another business was paid under %s', async (_, id) => {
  const at = { created_at: ago(0) };
  await pass(26);
  await cashier.push(ledgerRow('payment', -16_000, { id, ...elsewhere, ...at }));
  await cashier.push(sale('sold', 5, at));
  await pass(24);
  await cashier.push();
  expect(await readBy(manager)).toEqual([expect.stringContaining('₵160.00 more')]);
});

test.each(SAME_ID)(
  'goods that went out unpaid are read about, where another business was paid under %s',
  async (_, id) => {
    const metadata = { fulfillmentStatus: 'delivered', stockCapturedAt: ago(0), deliveredAt: ago(0) };
    await rep.push(sale('sold', 5, { ...LATER, payment_method: 'on_account', payment_status: 'pending' }));
    await rep.push(ofSale('sold', -5), sale('sold', 5, { metadata }));
    await cashier.push(ledgerRow('payment', -16_000, { id, ...elsewhere }));
    for (const _ of [1, 2]) {
      await pass(96);
      await cashier.push();
    }
    expect(await readBy(manager, 'unpaid_goods')).toHaveLength(1);
  },
);

test.each([
  ['another id', 'paid', false],
  ["the order's id, ahead of it", 'order', false],
  ["the order's id, after it", 'order', true],
])('what a customer pays of a debt under %s pays no order that went out unpaid', async (_, id, isAfter) => {
  const before = inDrawers();
  await cashier.push(saleOnAccount('owed', 5), ledgerRow('debit', 16_000, { transaction_id: 'owed' }));
  if (isAfter) await giveAway('order');
  await cashier.push(ledgerRow('payment', -16_000, { id }), allocation(id, 'owed', 16_000));
  if (!isAfter) await giveAway('order');
  expect([inDrawers() - before, await owed()]).toEqual([16_000, 0]);
  await pass(96);
  await cashier.push();
  await pass(96);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toHaveLength(1);
});
