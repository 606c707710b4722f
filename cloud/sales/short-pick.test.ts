// Goods that were missing from an order, and the money for them.

import { expect, test } from 'vitest';
import { HOUR_MS } from '#lib/time.ts';
import { packedLineId } from '#lib/trade/goods/movement-ids.ts';
import {
  codBookingDebitIdForSale,
  codShortSupplyCreditIdForSale,
  returnClearedDebtId,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  drawer,
  inDrawer,
  inDrawers,
  manager,
  owed,
  pass,
  readBy,
  rep,
  stock,
  visit,
} from '#tests/adum.ts';
import { isolationId } from '../stock/locations.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  delivered,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
  shortRefundOf,
} from '../testing/operations.ts';

// Both orders lose five bags from stock first. The word that none of 'none' was fulfilled then
// undoes its movement of five, so the stock ends at five below the start and not ten.
test('goods that were said to be missing are back on the shelf, and a refund for goods that were packed is a case', async () => {
  const before = await stock();
  await cashier.push(sale('none', 5, LATER), ofSale('none', -5), sale('all', 5, LATER), ofSale('all', -5));
  const shortPick = { lines: [{ itemId: 'none-line', fulfilledSelectedQuantity: 0 }], decidedAt: ago(0) };
  await rep.push(change('none', { metadata: { shortPick } }));
  expect(await stock()).toBe(before - 5);

  // The five bags of 'all' have left already, so a refund for five missing ones is taken but
  // leaves an open entry of 5 × 3200 = 16,000. That entry stands on the refund's own transaction
  // and not on the sale's.
  await rep.push(shortRefundOf('all', 5), delivered('all'));
  const { paidTwice } = (await cloud.row('transactions', shortRefundIdForSale('all'))).metadata;
  expect(Object.values(paidTwice)).toMatchObject([{ cents: 16_000, packed: true }]);
});

test('goods that were said to be missing while the record had them are for somebody to count', async () => {
  const there = await stock();
  // The line id follows from the sale id, as 'kept' gives 'kept-line'. This pick has no decidedAt,
  // unlike the one in the test above.
  const short = (id: string, fulfilledSelectedQuantity: number) =>
    change(id, { metadata: { shortPick: { lines: [{ itemId: `${id}-line`, fulfilledSelectedQuantity }] } } });
  // 'kept' can be filled from what is on record, so packing one of its five is odd. 'too many'
  // asks for one more than there is, so packing all that is there is explained by the record
  // itself.
  await cashier.push(sale('kept', 5, LATER), sale('too many', there + 1, LATER));
  expect(await areTaken(rep, short('kept', 1), ofSale('kept', -1), short('too many', there))).toEqual([
    true,
    true,
    true,
  ]);
  // A function, because the messages are read again after the clock has moved. Straight after the
  // picks there is nothing to read, and the message is expected once more than an hour has gone
  // by.
  const told = () => readBy(manager, 'packed_short');
  await cashier.push();
  expect(await told()).toEqual([]);
  // What is delivered to the shop meanwhile was not there for the packer.
  await cloud.advanceClock(HOUR_MS / 12);
  // These 50 come five minutes after the pick. The message must still name the stock as it was for
  // the packer, so the expected text below uses the count read at the start and not that count
  // plus 50.
  await manager.push(movement(50, { adjustment_type: 'manual', timestamp: ago(0) }));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  // Five were ordered and one was packed, hence 4 ×.
  const named = `4 × ${(await cloud.row('products', RICE)).name} (${there} at Shop floor)`;
  // Without the m flag, $ is the end of the whole text, so just one line may follow the blank one.
  // That shows 'too many' is not listed beside 'kept', and the array of one element shows that
  // there is a single message.
  expect(await told()).toEqual([expect.stringMatching(/packed these orders.*\n\n[^\n]+$/s)]);
  expect((await told())[0]).toContain(named);
});

test('they are told also where the order can give nothing more back', async () => {
  await cashier.push(sale('order', 10, LATER));
  await manager.push(returnOf('order', 5));
  // Of ten ordered, five have come back through the return and four are packed. The pick leaves
  // six unfulfilled, more than the five that are still on the order, and the managers must hear of
  // it all the same.
  const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }] };
  await rep.push(change('order', { metadata: { shortPick } }), ofSale('order', -4));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await readBy(manager, 'packed_short')).toHaveLength(1);
});

// The first number is how many are packed, where 0 stands for as many as there are. The second is
// how many messages the managers should get.
test.each([
  ['of which one is packed', 1, 1],
  ['of which all are packed', 0, 0],
])('an order for more than there is, %s', async (_, some, told) => {
  const there = await stock();
  // The order is for one more than the stock. Packing one leaves goods on record that were not
  // found, and a message follows. Packing all of the stock leaves one bag missing, which the
  // record explains, so none follows.
  const found = some || there;
  const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: found }] };
  await cashier.push(sale('order', there + 1, LATER));
  await rep.push(change('order', { metadata: { shortPick } }), ofSale('order', -found));
  await cloud.advanceClock(HOUR_MS);
  await cashier.push();
  expect(await readBy(manager, 'packed_short')).toHaveLength(told);
});

test('money for missing goods goes back once, and not for goods that have left', async () => {
  const refund = (saleId: string, more: JsonRecord) => shortRefundOf(saleId, 5, { ...AKUA, ...more });
  // The credit has the refund's id both as its own id and as its transaction, which ties the two
  // together. Its amount is five bags at 3200, below zero because it is in the customer's favour.
  const credit = (saleId: string) => {
    const id = shortRefundIdForSale(saleId);
    return ledgerRow('credit', -16_000, { id, transaction_id: id });
  };
  await cashier.push(...['in cash', 'as credit', 'gone'].map((id) => sale(id, 5, { ...LATER, ...AKUA })));
  const rows = [refund('in cash', {}), credit('in cash')];
  // The refund already gives the 16,000 back, so a credit for the same goods is refused. Taking
  // both would return the money twice.
  expect(await areTaken(rep, ...rows)).toEqual([true, false]);
  // With store credit as the payment method, the refund and the ledger row tell of one and the
  // same repayment, so both are taken.
  const honest = [refund('as credit', { payment_method: 'store_credit' }), credit('as credit')];
  expect(await areTaken(rep, ...honest)).toEqual([true, true]);

  // The goods leave after the refund here, whereas in the first test they had left before it.
  // Either order must end in an open entry, and it does not matter whether the money went back in
  // cash or as credit.
  await rep.push(refund('gone', {}), ofSale('gone', -5), ofSale('as credit', -5));
  for (const id of ['gone', 'as credit']) {
    const { paidTwice } = (await cloud.row('transactions', shortRefundIdForSale(id))).metadata;
    expect(Object.values(paidTwice)).toMatchObject([{ cents: 16_000, packed: true }]);
  }
});

// The last element is a function so that ago(0) is worked out while the test runs, and not when
// the table is built.
test.each([
  ['with its stage alone', () => ({})],
  ['with all goods that were there', () => ({ metadata: { stockCapturedAt: ago(0) } })],
])(
  'an order that was packed %s is as its refund says, though the word of what was missing comes last',
  async (_, more) => {
    const before = await stock();
    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }], decidedAt: ago(0) };
    await cashier.push(sale('order', 5, LATER));
    // The order in which these arrive is the point: the refund for two, then three bags leaving
    // and the stage, and last the pick that says three were found. Until the pick comes, the
    // refund is the only sign that two were missing.
    await rep.push(shortRefundOf('order', 2));
    await rep.push(ofSale('order', -3), change('order', { fulfillment_status: 'packed', ...more() }));
    await rep.push(change('order', { metadata: { shortPick } }));
    // Three bags left and two were refunded, which adds up to the five ordered. So the stock is
    // down by three, nothing is open on the refund, and the missing goods are worth 2 × 3200 =
    // 6400.
    expect(await stock()).toBe(before - 3);
    expect((await cloud.row('transactions', shortRefundIdForSale('order'))).metadata.paidTwice).toBeUndefined();
    expect(await cloud.row('sales', 'order')).toMatchObject({ short_supply_goods_cents: 6400 });
  },
);

test('two packers who both found goods missing have not packed all of them, though the word of one comes last', async () => {
  const before = await stock();
  // Both packers send this same row. It must count once, so the sale ends with 6400 for missing
  // goods and not 12,800.
  const row = shortRefundOf('order', 2);
  const found = { shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }], decidedAt: ago(0) } };
  // ago counts in hours, hence the division by 60.
  const packed = (minutesAgo: number) =>
    change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(minutesAgo / 60) } });
  await cashier.push(sale('order', 5, LATER));
  await rep.push(row);
  // The manager sends everything about their packing, with one movement of three bags. The rep's
  // stage follows, and the rep's pick comes last. Neither may make the stock fall by the full
  // five.
  await manager.push(change('order', { metadata: found }), row, ofSale('order', -3), packed(2));
  await rep.push(packed(1));
  await rep.push(change('order', { metadata: found }));
  expect(await stock()).toBe(before - 3);
  expect(await cloud.row('sales', 'order')).toMatchObject({ short_supply_goods_cents: 6400 });
});

// The number is how many bags the second packer takes. Each case runs with the goods before the
// stage and the other way round, since the two may arrive in either order.
test.each([
  ['knew', 3, ['goods', 'stage']],
  ['knew', 3, ['stage', 'goods']],
  ['had not heard', 5, ['goods', 'stage']],
  ['had not heard', 5, ['stage', 'goods']],
] as const)('a second packer %s that goods were missing, as %i left the shelf (%o)', async (_, taken, order) => {
  const before = await stock();
  const found = { shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }], decidedAt: ago(0) } };
  // Both packers use the same adjustment id for the line, so the second movement stands in for the
  // first and is not added to it. After three and then five, the stock is down by five and not by
  // eight.
  const packed = (quantity: number, hoursAgo: number) => {
    const metadata = { stockCapturedAt: ago(hoursAgo) };
    return {
      goods: ofSale('order', -quantity, { adjustment_id: packedLineId('order', 'order-line') }),
      // The cloud was set back, so the version that its author had seen says nothing.
      stage: change('order', { base_version: 1, fulfillment_status: 'packed', metadata }),
    };
  };
  await cashier.push(sale('order', 5, LATER));
  // The first packer captured the stock twelve minutes ago and the second, below, six minutes ago,
  // so the second is the later word.
  const first = packed(3, 0.2);
  await rep.push(change('order', { metadata: found }), shortRefundOf('order', 2), first.goods, first.stage);
  const second = packed(taken, 0.1);
  // One push for each part, so that the cloud handles them in the order that the table gives.
  for (const part of order) await manager.push(second[part]);
  expect(await stock()).toBe(before - taken);
  const { paidTwice = {} } = (await cloud.row('transactions', shortRefundIdForSale('order'))).metadata;
  // If five left although two were refunded as missing, 2 × 3200 = 6400 is open. If the second
  // packer also took three, the refund was right and nothing is open.
  expect(Object.values<JsonRecord>(paidTwice).map(({ cents }) => cents)).toEqual(taken === 5 ? [6400] : []);
});

test('money for goods that had left is a case, also where the order has grown since', async () => {
  await cashier.push(sale('order', 10, { ...LATER, ...AKUA }), ofSale('order', -10));
  // The three bags added here have not left, but they do not excuse the refund. The whole 10 ×
  // 3200 = 32,000 must stay open, and not just what ten refunded bags exceed three unpacked ones
  // by.
  const edit = { items: [{ id: 'order-line', quantity: 13 }], customer_confirmed: true };
  await manager.succeed('PATCH', '/orders/order/booking', edit);
  await rep.push(shortRefundOf('order', 10));
  const { paidTwice } = (await cloud.row('transactions', shortRefundIdForSale('order'))).metadata;
  expect(Object.values(paidTwice)).toMatchObject([{ cents: 32_000, packed: true }]);
});

// The last element is the order in which the three rows below are sent: the word of the packer
// first, or last after the refund and its credit.
test.each([
  ['some of which were off the order', 5, [0, 1, 2]],
  ['some of which were off the order', 5, [1, 2, 0]],
  ['all of which were off the order', 8, [0, 1, 2]],
  ['all of which were off the order', 8, [1, 2, 0]],
])('store credit for missing goods, %s, is given once and is no cash (%i found, %o)', async (_, found, comes) => {
  await cashier.push(sale('order', 10, { ...LATER, ...AKUA }));
  const edit = { items: [{ id: 'order-line', quantity: 8 }], customer_confirmed: true };
  await manager.succeed('PATCH', '/orders/order/booking', edit);
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: found }];
  // Counted from the ten that were paid for, not from the eight now on the order. With five found,
  // five are missing and 16,000 is credited. With eight found, the two taken off the order make
  // 6400.
  const [id, missing] = [shortRefundIdForSale('order'), 10 - found];
  const packed = [
    change('order', {
      short_supply_goods_cents: missing * 3200,
      metadata: { shortPick: { lines, decidedAt: ago(0) } },
    }),
    shortRefundOf('order', missing, { ...AKUA, payment_method: 'store_credit' }),
    ledgerRow('credit', missing * -3200, { id, transaction_id: id }),
  ];
  // Each row goes in a push of its own, so that the cloud has to cope with the refund before it
  // knows of the pick.
  for (const index of comes) await rep.push(packed[index]!);
  // What is owed falls below zero by the credit, once. The drawer keeps the 32,000 that was paid,
  // as store credit takes no cash out.
  expect([await owed(), inDrawer('order')]).toEqual([missing * -3200, 32_000]);
});

// missing is what the first packer did not find, refunded is how many bags were paid back, and
// open lists the amounts that somebody has to ask about.
test.each([
  ['all that was missing', { missing: 4, refunded: 4, open: [] }],
  ['one bag more', { missing: 4, refunded: 5, open: [3200] }],
  ['what a second packer missed besides', { missing: 1, refunded: 3, open: [6400] }],
])('cash went back for %s: what the first packer had found is for somebody to ask about', async (_, made) => {
  const { missing, refunded, open } = made;
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 5 - missing }];
  await cashier.push(sale('order', 5, LATER));
  const packed = change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } });
  const row = shortRefundOf('order', refunded);
  // The same refund is sent once more under another id. It is taken, but the sums below leave no
  // room for a second payment.
  expect(await areTaken(rep, packed, row, { ...row, id: 'again' })).toEqual([true, true, true]);
  const { paidTwice = {} } = (await cloud.row('transactions', 'order')).metadata;
  expect(Object.values<JsonRecord>(paidTwice).map(({ cents }) => cents)).toEqual(open);
  // The refund is held to what the pick says is missing, and the rest is open on the sale's
  // transaction. With four missing and five refunded, the refund is -12,800 and 3200 is open.
  expect((await cloud.row('transactions', shortRefundIdForSale('order'))).total_cents).toBe(-3200 * missing);
  // The drawer follows the cash that really went out, not the amount the refund was cut to. Five
  // refunded bags leave 0 of 16,000, even where the pick had only four missing.
  expect(drawer('order').reduce((sum, [, cents]) => sum + Number(cents), 0)).toBe(3200 * (5 - refunded));
});

// The last number is the cash that should leave the drawer: none where store credit paid, and 4 ×
// 3200 = 12,800 where cash did.
test.each([
  ['store credit', { metadata: { ...LATER.metadata, creditApplied: 16_000 } }, 0],
  ['cash', LATER, -12_800],
])('what %s has paid of an order goes back as that', async (_, how, expected) => {
  // This payment gives the customer 16,000 on account before the order exists. In the store credit
  // case the debit below then uses it up for the order.
  await cashier.push(ledgerRow('payment', -16_000));
  await rep.push(sale('order', 5, { ...AKUA, ...how }));
  if (expected === 0) await rep.push(ledgerRow('debit', 16_000, { transaction_id: 'order', cause: 'credit_spent' }));
  const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }], decidedAt: ago(0) };
  await rep.push(change('order', { metadata: { shortPick } }), shortRefundOf('order', 4, AKUA));
  // In SQLite total() gives 0 when no row matches, where sum() would give null. The store credit
  // case needs that 0.
  const back =
    "SELECT total(cents) FROM money_movements WHERE sale_id = 'order' AND place = 'drawer' AND kind = 'refund'";
  expect(cloud.cloud.db.number(back)).toBe(expected);
});

test('money for missing goods leaves the drawer, and not the cash that a rep still has to bring', async () => {
  await rep.push(visit('visit'), sale('order', 5, { ...LATER, ...AKUA, visit_id: 'visit' }));
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }];
  await rep.push(
    change('order', { metadata: { shortPick: { lines } } }),
    shortRefundOf('order', 4, { visit_id: 'visit' }),
  );
  // One entry in all: the 4 × 3200 that is handed back. The 16,000 taken for the order on the
  // visit has no entry here, and the refund must not be set against it although it names the
  // visit.
  expect(drawer('order').map(([, cents]) => cents)).toEqual([-12_800]);
});

test('goods that were taken home are neither packed short nor refunded as such', async () => {
  // Without LATER the goods go with the customer at once and the sale is completed, which is why
  // it can no longer be packed short.
  await cashier.push(sale('sold', 5));
  const lines = [{ itemId: 'sold-line', fulfilledSelectedQuantity: 0 }];
  expect(await rep.call('POST', '/orders/sold/short-pick', { lines })).toMatchObject({ status: 409 });
  // The route answers 409, but a till can also send the same word in a push. That must leave the
  // completed sale and its amount of 0 as they are, and a refund that leans on it is refused.
  await rep.push(change('sold', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }));
  expect(await areTaken(rep, shortRefundOf('sold', 5))).toEqual([false]);
  expect(await cloud.row('sales', 'sold')).toMatchObject({
    lifecycle_status: 'completed',
    short_supply_goods_cents: 0,
  });
});

test.each(['as it was booked', 'changed since'])(
  'whoever packs hands out what came with the order, and none of the payments on the account: %s',
  async (how) => {
    await rep.push(
      visit('visit'),
      sale('with it', 5, { ...AKUA, ...LATER }),
      sale('since', 5, { ...AKUA, ...AT_DOOR, visit_id: 'visit' }),
    );
    // The customer pays for 'since' afterwards, on their account. That is not money that came with
    // the order, so a refund for missing goods may not hand it out.
    await rep.push(ledgerRow('payment', -16_000, { transaction_id: 'since', visit_id: 'visit' }));
    const items = [{ id: 'since-line', quantity: 6 }];
    if (how === 'changed since')
      await rep.succeed('PATCH', '/orders/since/booking', { items, customer_confirmed: true });
    // Read after the payment and the change, so that the differences below come from the refunds
    // alone: nothing for 'since', and 2 × 3200 = 6400 for 'with it'.
    const before = inDrawers();
    await rep.push(shortRefundOf('since', 2, AKUA));
    expect(inDrawers()).toBe(before);
    await rep.push(shortRefundOf('with it', 2, AKUA));
    expect(inDrawers()).toBe(before - 6400);
  },
);

/**
 * Keyed by sale id. 'with it' has no entry, and spreading undefined adds nothing, so that order
 * stays paid.
 */
const OWED: Record<string, JsonRecord> = { since: { payment_method: 'on_account', payment_status: 'pending' } };

// The last number is what the refund of 'since' should come to. Just the part that goes to the
// account counts there, so 3200 of the 6400 remains in the mixed case and nothing in the other
// two.
test.each([
  ['a wallet', { mobile_money: 6400 }, 0],
  ['whoever has yet to decide', { finance_review: 6400 }, 0],
  ['a wallet and their account', { mobile_money: 3200, store_credit: 3200 }, 3200],
])('for goods that were missing, no payment on the account goes to %s', async (_, refundedBy, credited) => {
  await rep.push(visit('visit'), ...['with it', 'since'].map((id) => sale(id, 5, { ...AKUA, ...LATER, ...OWED[id] })));
  await rep.push(ledgerRow('payment', -16_000, { transaction_id: 'since', visit_id: 'visit' }));
  const refunded = async (id: string) => {
    await rep.push(shortRefundOf(id, 2, { ...AKUA, metadata: { type: 'return', refundedBy } }));
    // Subtracting from 0 turns the refund's negative total round. A plain minus sign would make -0
    // out of 0, which toEqual does not accept as 0.
    return 0 - (await cloud.row('transactions', shortRefundIdForSale(id))).total_cents;
  };
  expect([await refunded('with it'), await refunded('since')]).toEqual([6400, credited]);
});

const pickOf = (fulfilledSelectedQuantity: number) => ({
  shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity }], decidedAt: ago(0) },
});

// The flags say whether the colleague has packed the order and whether they have said what they
// found. The list holds the amounts that should be open afterwards.
test.each([
  ['packed, line by line', true, true, [16_000]],
  ['packed, without a word about its lines', true, false, [16_000]],
  ['found whole, and left where it was', false, true, []],
])(
  'cash that a till hands back, as it finds nothing of an order that a colleague had %s, has left the drawer once',
  async (_, isPacked, isSaid, cases) => {
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
    // Where isSaid is false, the spread adds nothing, and the stage goes out without a word about
    // the lines.
    const packed = { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0), ...(isSaid && pickOf(5)) } };
    await rep.push(
      ...(isPacked ? [ofSale('order', -5), change('order', packed)] : [change('order', { metadata: pickOf(5) })]),
    );
    // No refund row is sent in this test: the word that nothing was found is enough for the 16,000
    // to leave the drawer. It is open only where the colleague had packed the five bags, since in
    // the last case they never left.
    await manager.push(change('order', { metadata: pickOf(0) }));
    const { paidTwice = {} } = (await cloud.row('transactions', 'order')).metadata;
    expect([inDrawer('order'), Object.values<JsonRecord>(paidTwice).map(({ cents }) => cents)]).toEqual([0, cases]);
  },
);

test('what store credit had paid is handed out in cash by nobody who says to have been paid besides', async () => {
  const metadata = { ...LATER.metadata, creditApplied: 16_000 };
  await cashier.push(ledgerRow('payment', -16_000), sale('order', 5, { ...AKUA, metadata }));
  await cashier.push(ledgerRow('debit', 16_000, { transaction_id: 'order', cause: 'credit_spent' }));
  const paid = { id: 'order', payment_status: 'completed', metadata: { cash_paid_cents: 16_000 } };
  // This update claims 16,000 in cash for an order that store credit had paid in full. The drawer
  // counts the claim, but the refund below must not pay out on the strength of it.
  await rep.push(operation('transactions', { transaction: paid }, 'update'));
  const before = inDrawer('order');
  await rep.push(change('order', { metadata: pickOf(1) }), shortRefundOf('order', 4, AKUA));
  expect([before, inDrawer('order')]).toEqual([16_000, 16_000]);
});

test('money for missing goods is a case once the order is called off, if nobody had said that any were missing', async () => {
  const shortPick = { lines: [{ itemId: 'said-line', fulfilledSelectedQuantity: 3 }], decidedAt: ago(0) };
  const ids = ['said', 'unsaid'];
  // Both orders get the same refund for two bags, but only 'said' has a pick that explains it. The
  // cancellation therefore leaves 6400 open on the refund of 'unsaid' and nothing on the other.
  await rep.push(...ids.map((id) => sale(id, 5, { ...AKUA, ...LATER })), change('said', { metadata: { shortPick } }));
  await rep.push(...ids.map((id) => shortRefundOf(id, 2, AKUA)));
  for (const id of ids) await manager.succeed('POST', `/orders/${id}/cancel`, { reason: 'Changed their mind' });
  const refunds = await Promise.all(ids.map((id) => cloud.row('transactions', shortRefundIdForSale(id))));
  expect(refunds.map(({ metadata }) => Object.values<JsonRecord>(metadata.paidTwice ?? {}))).toMatchObject([
    [],
    [{ cents: 6400 }],
  ]);
});

test('the store credit of a cancelled order stays, unless a till that had not heard of that has paid it out', async () => {
  const ids = ['unheard', 'heard'];
  await cashier.push(...ids.map((id) => sale(id, 5, { ...AKUA, ...LATER })));
  const before = inDrawers();
  await pass(1);
  for (const id of ids) await manager.succeed('POST', `/orders/${id}/cancel`, { reason: 'Changed their mind' });
  // Gives what is owed, how far the drawers have moved since before the cancellations, and how
  // many entries are open on the sale.
  const paysOut = async (id: string) => {
    const shortPick = { lines: [{ itemId: `${id}-line`, fulfilledSelectedQuantity: 0 }], decidedAt: ago(0) };
    await rep.push(change(id, { metadata: { shortPick } }));
    return [
      await owed(),
      inDrawers() - before,
      Object.keys((await cloud.row('transactions', id)).metadata.paidTwice ?? {}).length,
    ];
  };
  // Both cancellations left 16,000 of credit each. The rep has not pulled yet, so their payout
  // takes the place of the credit of 'unheard', and the 16,000 still owed to the customer belongs
  // to 'heard'.
  expect(await paysOut('unheard')).toEqual([-16_000, -16_000, 0]);
  await pass(1);
  // From here on the rep knows of the cancellation. The second payout still leaves the drawer,
  // which is then down by 32,000, but the credit stays and the payment is open.
  await rep.pull();
  expect(await paysOut('heard')).toEqual([-16_000, -32_000, 1]);
});

test.each(['before they pack', 'between them', 'after them', 'never'])(
  'what one of two packers missed is not owed, and is for somebody to ask about: the debt comes %s',
  async (when) => {
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }];
    // Both packers write to the same adjustment id, so the second one's five bags replace the
    // first one's three.
    const packed = (quantity: number) => [
      ofSale('order', -quantity, { adjustment_id: packedLineId('order', 'order-line') }),
      change('order', { base_version: 1, fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
    ];
    const debt = (now: string) => (now === when ? [ledgerRow('debit', 16_000, { transaction_id: 'order' })] : []);
    const missing = { id: codShortSupplyCreditIdForSale('order'), transaction_id: 'order' };
    // The credit for the two missing bags is sent just where the debt is there before the packing.
    // In the other cases the cloud has to take the 6400 off without that row.
    const credit = when === 'before they pack' ? [ledgerRow('adjustment', -6400, missing)] : [];
    await cashier.push(saleOnAccount('order', 5, LATER), ...debt('before they pack'));
    await rep.push(change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }), ...packed(3), ...credit);
    await cashier.push(...debt('between them'));
    await manager.push(...packed(5));
    await cashier.push(...debt('after them'));
    await cloud.advanceClock(HOUR_MS);
    await cashier.push();
    const { paidTwice = {} } = (await cloud.row('transactions', 'order')).metadata;
    // The same result whenever the debt comes, and even if no debit is ever sent: 16,000 - 6400 =
    // 9600 is owed. The two bags that the second packer took after all are open, marked as being
    // on account.
    expect([await owed(), Object.values(paidTwice)]).toMatchObject([
      9600,
      [{ cents: 6400, packed: true, onAccount: true }],
    ]);
  },
);

test.each(['was not heard of', 'comes late', 'never comes'])(
  'a debt that %s is without what was missing or came back',
  async (how) => {
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }];
    // The return hands out no money, as its total is 0, and instead says that the debt is 3200
    // smaller.
    const cleared = { type: 'return', outstandingReductionCents: 3200 };
    const debt = ledgerRow('debit', 16_000, { transaction_id: 'order' });
    // 'was not heard of' sends the debt at once, but neither the packer nor whoever takes the
    // goods back mentions it in their rows.
    await cashier.push(saleOnAccount('order', 5, LATER), ...(how === 'was not heard of' ? [debt] : []));
    await rep.push(change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }), delivered('order'));
    await manager.push(returnOf('order', 1, { id: 'back', ...AKUA, total_cents: 0, metadata: cleared }));
    if (how === 'comes late') await cashier.push(debt);
    await cloud.advanceClock(HOUR_MS);
    await cashier.push();
    // Whoever took it back may have heard of the debt, and says so too.
    const own = {
      id: returnClearedDebtId('back'),
      transaction_id: 'order',
      cause: 'goods_returned',
      created_at: ago(0),
    };
    expect(await areTaken(manager, ledgerRow('adjustment', -3200, own))).toEqual([true]);
    // From 16,000 come off two missing bags, 6400, and one returned bag, 3200. The adjustment just
    // sent is for that same returned bag, so it is taken without making the debt 3200.
    expect(await owed()).toBe(6400);
  },
);

test('of a delivery that was changed, all that is missing comes off the debt', async () => {
  const debt = { id: codBookingDebitIdForSale('order'), transaction_id: 'order' };
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), ledgerRow('debit', 16_000, debt));
  const edit = { items: [{ id: 'order-line', quantity: 8 }], customer_confirmed: true };
  await manager.succeed('PATCH', '/orders/order/booking', edit);
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }];
  const metadata = { shortPick: { lines, decidedAt: ago(0) } };
  // The till reckons with the five bags first booked and says that two are missing. The order now
  // has eight, of which three were found, so five come off: 8 × 3200 - 5 × 3200 = 9600.
  await rep.push(change('order', { short_supply_goods_cents: 6400, metadata }));
  expect(await owed()).toBe(9600);
});

test('no sale stands under the id of the refund for an order’s missing goods', async () => {
  // The refund's id follows from the sale's id, so a sale could be sent under it in advance. It is
  // refused, which keeps the id free for the refund that the short pick below needs.
  expect(await areTaken(cashier, sale(shortRefundIdForSale('order'), 1, { payment_ref: 'order' }))).toEqual([false]);
  await cashier.push(saleOnAccount('order', 5, LATER));
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }];
  await manager.succeed('POST', '/orders/order/short-pick', { lines });
  await manager.succeed('PATCH', '/orders/order/status', { fulfillment_status: 'packed' });
  await pass(1);
  // The packer's movement and a later sale are still taken once the order has been picked short
  // and packed through the routes.
  expect(await areTaken(manager, ofSale('order', -4), sale('next', 1))).toEqual([true, true]);
});

test.each(['sellable', 'damaged'])(
  'goods that an order was packed without are not in stock with its refund, though they are said to be back, %s',
  async (condition) => {
    const [floor, aside] = [await stock(), isolationId(rep.storeId)];
    await rep.push(sale('order', 50, { ...LATER, ...AKUA }), ofSale('order', -10));
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 10 }];
    await rep.push(change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) }, stockCapturedAt: ago(0) } }));
    // The payload is split off so that its lines can be given a condition while the rest of the
    // refund stays as it was built.
    const { payload, ...refund } = shortRefundOf('order', 40);
    const items = payload.items.map((line) => ({ ...line, metadata: { condition } }));
    const back = { reference_type: 'return', reference_id: payload.transaction.id };
    // Forty of the fifty bags never left the shelf. Neither the condition on the refund's lines
    // nor a movement that names the refund as a return may add them to the stock, on the floor or
    // set aside.
    await rep.push({ ...refund, payload: { ...payload, items } }, movement(1, back));
    expect([await stock(), await stock(aside)]).toEqual([floor - 10, 0]);
  },
);

// The steps are sent in the order listed, each as a name with an optional number of bags. The last
// number is how far the stock should have moved at the end.
test.each([
  ['had taken five and finds four', ['taken', 'found 4', 'back 1'], -4],
  ['finds four, and whose goods come the other way round', ['found 4', 'back 1', 'taken'], -4],
  ['has taken none', ['found 5', 'back 5'], 0],
  ['had delivered it whole weeks ago', ['taken', 'delivered', 'found 1', 'back 5'], -5],
])('no more comes back of an order than its packer does without: who %s', async (_, steps, expected) => {
  const before = await stock();
  await rep.push(sale('order', 5, { ...LATER, ...AKUA }));
  for (const step of steps) {
    // A step without a number, such as 'taken', gives NaN for the bags. That does no harm, because
    // the rows that use the number are built but not sent for such a step.
    const [what, bags] = [step.split(' ')[0], Number(step.split(' ')[1])];
    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: bags }], decidedAt: ago(0) };
    const rows = {
      taken: ofSale('order', -5),
      found: change('order', { metadata: { shortPick, ...(steps.includes('taken') && { stockCapturedAt: ago(0) }) } }),
      back: ofSale('order', bags),
      delivered: delivered('order', { stockCapturedAt: ago(0) }),
    };
    // Each row is taken, even one that gives back too much. The limit shows in the stock: 'back 5'
    // for an order of which nothing was taken ends at 0 and not at plus five.
    expect(await areTaken(rep, rows[what as keyof typeof rows])).toEqual([true]);
    if (what === 'delivered') await pass(24);
  }
  expect((await stock()) - before).toBe(expected);
});

/**
 * Unlike pickOf, this names the line and has no decidedAt.
 */
const pickedAs = (itemId: string, fulfilledSelectedQuantity: number) => ({
  shortPick: { lines: [{ itemId, fulfilledSelectedQuantity }] },
});

test.each([
  ['nobody has said anything', null],
  ['its Sales Rep has said that a line is missing which it does not have', pickedAs('another', 0)],
  ['its Sales Rep has said that all is there', pickedAs('order-line', 100)],
])('whoever packs an order says what is there, after %s', async (_, said) => {
  await rep.push(visit('visit'), saleOnAccount('order', 100, { ...LATER, visit_id: 'visit' }));
  await rep.push(ledgerRow('debit', 320_000, { transaction_id: 'order' }));
  if (said) await rep.push(change('order', { metadata: said }));
  // Read after the earlier word, if there is one, and before the packing. Ten of the hundred bags
  // are packed, so the stock must fall by ten, and the delivery that follows must not take the
  // other ninety as well.
  const before = await stock();
  await pass(24);
  const packed = { ...pickedAs('order-line', 10), stockCapturedAt: ago(0) };
  await manager.push(ofSale('order', -10), change('order', { fulfillment_status: 'packed', metadata: packed }));
  await manager.push(delivered('order'));
  expect((await stock()) - before).toBe(-10);
});

const ON_ACCOUNT = { ...LATER, payment_method: 'on_account' };

// isTaken tells whether the credit of 6400 was accepted, isOwed what the customer owes afterwards,
// and isOpen whether something is left to ask about on the sale.
test.each([
  ['finds less of an order that is paid at the door', AT_DOOR, 3, { isTaken: true, isOwed: 16_000, isOpen: false }],
  ['finds less of an order on account', ON_ACCOUNT, 3, { isTaken: true, isOwed: 9600, isOpen: true }],
  ['finds all of it, and credits some', ON_ACCOUNT, 5, { isTaken: false, isOwed: 16_000, isOpen: false }],
])('after a colleague has packed all, a second packer %s', async (_, how, found, expected) => {
  const lines = (quantity: number) => [{ itemId: 'order-line', fulfilledSelectedQuantity: quantity }];
  const said = (quantity: number) => change('order', { metadata: { shortPick: { lines: lines(quantity) } } });
  await cashier.push(sale('order', 5, { ...AKUA, payment_status: 'pending', ...how }));
  await cashier.push(ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' }));
  await manager.push(said(5), ofSale('order', -5), change('order', { fulfillment_status: 'packed' }));

  const credit = { id: codShortSupplyCreditIdForSale('order'), transaction_id: 'order' };
  // The first result belongs to the pick and is skipped. At the door the credit is taken but the
  // debt stays 16,000. On account it lowers the debt to 9600 and is open, as the colleague had
  // packed all five. With nothing missing it is refused.
  const [, isTaken] = await areTaken(rep, said(found), ledgerRow('adjustment', -6400, credit));
  const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
  expect({ isTaken, isOwed: await owed(), isOpen: paidTwice !== undefined }).toEqual(expected);
});

test('goods that one packer had missed stay in stock, until another has taken them and not only says so', async () => {
  const found = (quantity: number) => {
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: quantity }];
    return change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } });
  };
  // The shared adjustment id lets the later count replace the earlier one, so three and then five
  // make five.
  const taken = (quantity: number) =>
    ofSale('order', -quantity, { adjustment_id: packedLineId('order', 'order-line') });
  const packedBy = async () => {
    const { paidTwice = {} } = (await cloud.row('transactions', shortRefundIdForSale('order'))).metadata;
    return Object.values<JsonRecord>(paidTwice).map((open) => open.packedBy);
  };
  const before = await stock();
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  await manager.push(found(3), shortRefundOf('order', 2, { created_at: ago(0) }), taken(3));
  // The rep says that all five are there but has moved nothing, so the stock stays three down and
  // the refund has nothing open. The movement and the stage below change both, and the open entry
  // names the rep as the one who packed.
  await rep.push(found(5));
  expect([await stock(), await packedBy()]).toEqual([before - 3, []]);
  await rep.push(taken(5), change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }));
  expect([await stock(), await packedBy()]).toEqual([before - 5, [rep.userId]]);
});

// The list holds the statuses expected from trying to put the order into the batch. It is empty
// where no such request is made.
test.each([
  ['is not', []],
  ['is said to be', []],
  ['is put', [403]],
])(
  "money for missing goods of an order that %s in a manager's batch is a case once they have packed it whole",
  async (how, refused) => {
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }), sale('given', 1, { ...LATER, ...AKUA }));
    const batches = `/stores/${rep.storeId}/fulfillment-batches`;
    const toRep = { assigned_to: rep.userId };
    const { batch } = await manager.succeed('POST', batches, { ...toRep, sale_ids: ['given'] });
    // Here the rep's till merely writes the batch id on the order, without asking the route that
    // fills batches.
    if (how === 'is said to be') await rep.push(change('order', { fulfillment_batch_id: batch.id }));
    // A till that got no answer sends its own once more.
    await rep.succeed('POST', batches, { ...toRep, id: batch.id, sale_ids: ['given'] });
    // The batch was made for 'given'. Sending that once more succeeds, but the rep may not use the
    // same batch id to bring in another order, and gets 403.
    const added =
      how === 'is put' ? [await rep.call('POST', batches, { ...toRep, id: batch.id, sale_ids: ['order'] })] : [];
    expect(added.map(({ status }) => status)).toEqual(refused);

    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 2 }], decidedAt: ago(0) };
    await rep.push(change('order', { metadata: { shortPick } }), shortRefundOf('order', 3, { created_at: ago(0) }));
    const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
    await manager.push(ofSale('order', -5, { adjustment_id: packedLineId('order', 'order-line') }), packed);
    const { paidTwice = {} } = (await cloud.row('transactions', shortRefundIdForSale('order'))).metadata;
    // The rep found two of five and refunded three, and then the manager took all five. So 3 ×
    // 3200 = 9600 is open under the manager's name, whatever was said about the batch.
    expect(Object.values(paidTwice)).toMatchObject([{ cents: 9600, packedBy: manager.userId }]);
  },
);
