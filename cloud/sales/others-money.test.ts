// Devices choose the ids of their records. Money that names no sale counts for none, also where one has its id.

import { beforeEach, expect, test } from 'vitest';
import { ago, cashier, cloud, giveAway, inDrawers, manager, owed, pass, readBy, rep } from '#tests/adum.ts';
import { AT_DOOR, allocation, change, ledgerRow, ofSale, sale, saleOnAccount } from '../testing/operations.ts';

let elsewhere: { store_id: string; customer_id: string };

beforeEach(async () => {
  const form = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', form);
  elsewhere = { store_id: store.id, customer_id: 'somebody' };
});

/**
 * The first row is the control. In the second the payment shares its id with the sale called
 * 'sold' in both tests below, and the outcome must be the same.
 */
const SAME_ID = [
  ['another id', 'another'],
  ['the same id', 'sold'],
];

test.each(SAME_ID)('cash of an earlier day is read about, where another business was paid under %s', async (_, id) => {
  // Taken before the clock moves, so payment and sale are both 26 hours old when they are pushed.
  const at = { created_at: ago(0) };
  await pass(26);
  await cashier.push(ledgerRow('payment', -16_000, { id, ...elsewhere, ...at }));
  await cashier.push(sale('sold', 5, at));
  await pass(24);
  await cashier.push();
  // The sale's own 16,000 reads as 160.00. One message with the full sum shows that the other
  // store's equal payment was not set against it.
  expect(await readBy(manager)).toEqual([expect.stringContaining('₵160.00 more')]);
});

test.each(SAME_ID)(
  'goods that went out unpaid are read about, where another business was paid under %s',
  async (_, id) => {
    await giveAway('sold');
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
  // The allocation ties the money to 'owed', so only the id of the payment can point at the order.
  await cashier.push(ledgerRow('payment', -16_000, { id }), allocation(id, 'owed', 16_000));
  if (!isAfter) await giveAway('order');
  // The drawers gain the 16,000 once and the debt falls to 0, so the payment has done its work and
  // nothing of it is left for the order.
  expect([inDrawers() - before, await owed()]).toEqual([16_000, 0]);
  await pass(96);
  await cashier.push();
  await pass(96);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toHaveLength(1);
});

test.each([
  ['before the order comes', true],
  ['once the order is here', false],
])(
  "what a customer pays in the name of nobody's order, %s, is not handed out for its missing goods",
  async (_, isAhead) => {
    const before = inDrawers();
    const rows = [ledgerRow('payment', -16_000, { transaction_id: 'order' }), sale('order', 5, AT_DOOR)];
    // Reversed, the same two rows arrive with the order first and the payment after it.
    await cashier.push(...(isAhead ? rows : rows.reverse()));
    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }], decidedAt: ago(0) };
    // One of five bags is found and taken, then the order is called packed, and last the sale is
    // sent again.
    await rep.push(
      change('order', { metadata: { shortPick } }),
      ofSale('order', -1),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      sale('order', 5),
    );
    expect(await cloud.rows('sale_returns', { sale_id: 'order' })).toEqual([]);
    // One bag costs 3,200 (16,000 / 5), so the drawers hold 19,200: that bag and the whole
    // payment. The 16,000 stays with the customer as credit, where a refund for the four missing
    // bags would have lowered the cash.
    expect([inDrawers() - before, await owed()]).toEqual([16_000 + 3200, -16_000]);
  },
);
