// Which orders are handed over, and what has to be paid before.

import { expect, test } from 'vitest';
import { HOUR_MS } from '#lib/time.ts';
import { codBookingDebitIdForSale, codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  inDrawer,
  manager,
  owed,
  pass,
  readBy,
  rep,
  stock,
  visit,
} from '#tests/adum.ts';
import { DEMO_PEOPLE } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { demoCustomerId, demoProductId } from '../demo/business.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  sale,
  saleOnAccount,
} from '../testing/operations.ts';

// Takes both roads by which a handover reaches the cloud: the upload of a till and the call on the
// order's status. An unpaid order at the door is turned down on either one, as false and as 409,
// while orders made with LATER pass on both.
test('however it was to be paid, an order on no account is handed over once it is paid', async () => {
  const methods = ['cash', 'card', 'cheque', 'on_account'];
  // The payment method doubles as the id of its order, so the same four strings name the orders in
  // the checks below.
  await cashier.push(...methods.map((payment_method) => sale(payment_method, 1, { ...AT_DOOR, payment_method })));
  expect(await areTaken(rep, ...methods.map((id) => delivered(id)))).toEqual([false, false, false, false]);
  const byCall = (id: string) => rep.call('PATCH', `/orders/${id}/status`, { fulfillment_status: 'delivered' });
  for (const id of methods) expect(await byCall(id)).toMatchObject({ status: 409 });
  // Makes four orders: "owed", "paid", "owed too" and "paid too". The first two go out by upload
  // and the other two by call, so that neither road meets an order which the other has already
  // handed over.
  await cashier.push(...['', ' too'].flatMap((n) => [saleOnAccount(`owed${n}`, 1, LATER), sale(`paid${n}`, 1, LATER)]));
  expect(await areTaken(rep, delivered('owed'), delivered('paid'))).toEqual([true, true]);
  for (const id of ['owed too', 'paid too']) expect(await byCall(id)).toMatchObject({ status: 200 });
});

test('a new order stands where lists and reports look for it, whichever word its till has for that', async () => {
  // Each key is both the word of the till and the id of its order. Capitals and hyphens do not
  // hinder a word from being understood, and one that fits no stage, 'mislaid', ends as 'placed'.
  const words = { 'Out-for-delivery': 'shipped', fulfilled: 'delivered', packed: 'packed', mislaid: 'placed' };
  for (const [word, stage] of Object.entries(words)) {
    // The metadata of LATER is spread first, so that the till's word wins over any status it might
    // bring along.
    await cashier.push(sale(word, 1, { metadata: { ...LATER.metadata, fulfillmentStatus: word } }));
    expect(await cloud.row('sales', word)).toMatchObject({ fulfillment_status: stage });
  }
});

test('an order that is to be paid at the door is handed over unpaid only where a manager lets it', async () => {
  // The decision names a manager and his role, yet that alone must not be enough: the first push
  // that carries it comes from the session of a rep and is refused.
  const cod_delivery_override = {
    reason: 'Pays tomorrow',
    decided_by: DEMO_PEOPLE.kwabena.id,
    decided_role: 'manager',
  };
  for (const id of ['unpaid', 'paid']) await cashier.push(saleOnAccount(id, 5, AT_DOOR));
  expect(await areTaken(rep, delivered('unpaid'))).toEqual([false]);
  expect(await areTaken(rep, delivered('unpaid', { cod_delivery_override }))).toEqual([false]);
  // The payment comes behind its delivery.
  const [waits] = await rep.push(delivered('paid'), sale('paid', 5, { payment_status: 'completed' }));
  // The delivery that came too early is marked as retriable rather than refused for good. By the
  // second try the payment is there, and the same delivery is taken.
  expect([waits.retriable, ...(await areTaken(rep, delivered('paid')))]).toEqual([true, true]);
  // Nothing in the pushed row changes after this. What turns the refusal into a yes is that the
  // manager has signed in on the device it comes from.
  await cloud.signIn('kwabena', 'adum', rep.deviceId);
  expect(await areTaken(rep, delivered('unpaid', { cod_delivery_override }))).toEqual([true]);
});

// The delivery is made on a device that two people share. Its author follows from the token in the
// row and its sender from the session, and the two differ in the second case only.
test.each([
  ['their own', false],
  ["a colleague's", true],
])('who has delivered a called off order is named, and so is who says that, by %s session', async (_, isByOther) => {
  const shared = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  // The token is read from the manager's own session, so whatever carries it is put down to him,
  // also where the cashier's session uploads it.
  const { outbox_author_token } = await shared.snapshot();
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  // These times have to be taken before the clock moves on. The delivery is then dated an hour
  // before the cancellation, though it arrives after it.
  const made = { queued_at: ago(0), client_timestamp: ago(0), outbox_author_token };
  await cloud.advanceClock(HOUR_MS);
  await manager.push(operation('order_cancellations', { sale_id: 'order', reason: 'Not needed' }));
  await (isByOther ? cashier : shared).push({ ...delivered('order'), ...made });
  const told = await readBy(await cloud.signIn('abena'), 'delivered_in_vain');
  const sender = isByOther ? ', says Akosua Mensah' : '';
  // The line opens with the author in both cases, and a sender is added only where it is somebody
  // else. The amount is 5 bags at 3200 pesewas, so ₵160.00.
  expect(told).toEqual([expect.stringMatching(`^Kwabena[^]+ #ORDER, called off, ₵160.00${sender}$`)]);
});

test('whoever runs the outlet reads once of each called off order that was delivered all the same', async () => {
  // Their numbers are one.
  const ids = ['12345678-1', '12345678-2'];
  for (const id of ids) {
    await cashier.push(sale(id, 2, { ...AKUA, ...LATER }));
    await manager.push(operation('order_cancellations', { sale_id: id, reason: 'Not needed' }));
    // Runs twice, as a till would that tries again. Packing and delivering are refused each time,
    // and the second round must not add to what is read.
    for (const _ of 'ab')
      expect(await areTaken(rep, change(id, { fulfillment_status: 'packed' }), delivered(id))).toEqual([false, false]);
  }
  const [told] = await readBy(manager);
  // Counts the lines inside one notice: one for each order, not one for each of the four attempts.
  // The remark in brackets may be there or not. Two bags at 3200 make ₵64.00.
  expect(told?.match(/: order #12345678( \(one of several [^)]+\))?, called off, ₵64.00(?=\n|$)/g)).toHaveLength(2);
});

// 'early' is packed before it is called off and 'late' after that. Only the second can surprise
// anybody, so it alone is read about.
test('whoever runs the outlet reads that a called off order lies packed, unless that was known', async () => {
  const pack = (id: string) => change(id, { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
  await cashier.push(...['early', 'late'].map((id) => sale(id, 2, { ...AKUA, ...LATER })));
  await rep.push(ofSale('early', -2), pack('early'));
  await manager.push(
    ...['early', 'late'].map((sale_id) => operation('order_cancellations', { sale_id, reason: 'Off' })),
  );
  // The packing of 'early' is sent once more, now behind its cancellation. As it was known
  // already, this repeat must not make a second line beside the one for 'late'.
  await rep.push(ofSale('late', -2), pack('late'), pack('early'));
  expect(await readBy(manager)).toEqual([expect.stringMatching(/: order #LATE, called off, ₵64.00$/)]);
});

// Here the reader is also the one who delivered. The notice must not be held back from somebody
// merely because it is about what they did themselves.
test('an owner who has delivered a called off order reads of it too, as nobody else may run the outlet', async () => {
  const owner = await cloud.signIn('abena', 'adum');
  await cashier.push(sale('order', 2, { ...AKUA, ...LATER }));
  await manager.push(operation('order_cancellations', { sale_id: 'order', reason: 'Not needed' }));
  await owner.push(delivered('order'));
  expect(await readBy(owner, 'delivered_in_vain')).toHaveLength(1);
});

/**
 * Three edits of an order that is booked with 5 bags on 'order-line'. CUT leaves 2 of them, GROWN
 * makes them 8, and SWAPPED lacks that line altogether, so its bags give way to one piece of
 * another product.
 */
const [CUT, GROWN, SWAPPED] = [
  { id: 'order-line', quantity: 2 },
  { id: 'order-line', quantity: 8 },
  { id: 'other-line', product_id: demoProductId('NP-158'), quantity: 1 },
];

// What was brought is held against the changed order: 5 brought for 2 is 3 too much, 5 for 8 is 3
// missing, and 5 for none is 5 too much with 1 of the other product missing. Where the till has
// itself reported finding only 2, nothing is to be read.
test.each([
  ['was cut', CUT, 5, / 3 × Perfumed rice 1 kg too much$/],
  ['has grown', GROWN, 5, / 3 × Perfumed rice 1 kg missing and not charged$/],
  ['has other goods', SWAPPED, 5, / 5 × Perfumed rice 1 kg too much, 1 × Bleach 500 ml missing$/],
  ['was cut, but less of it was found', CUT, 2, null],
  ['has grown, but less of it was found', GROWN, 2, null],
])('whoever runs the outlet reads what is wrong with an order that %s while it was delivered', async (...made) => {
  const [, item, found, line] = made;
  await cashier.push(sale('order', 5, { ...AKUA, ...LATER }));
  // The edit comes between the booking and the delivery, and the rep's rows below still count from
  // the 5 bags of before.
  await manager.succeed('PATCH', '/orders/order/booking', { items: [item], customer_confirmed: true });
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: found }];
  // Tills say so of each line, also where all was found.
  const metadata = { stockCapturedAt: ago(0), shortPick: { lines, decidedAt: ago(0) } };
  // Reckoned from the 5 bags that the till knew of, not from the changed quantity: with 2 found it
  // is 3 × 3200 = 9600, and with all 5 found it is 0.
  const short_supply_goods_cents = (5 - found) * 3200;
  await rep.push(
    ofSale('order', -found),
    change('order', { fulfillment_status: 'delivered', short_supply_goods_cents, metadata }),
  );
  await cloud.advanceClock(HOUR_MS / 4);
  // Two pushes without any rows, once time has passed. The list below is compared as a whole, so a
  // line that came up again with the second push would be noticed.
  for (const _ of 'ab') await rep.push();
  // A null in the table stands for an empty list, which means that no notice of this kind may be
  // there at all.
  expect(await readBy(manager, 'delivered_in_vain')).toEqual(line ? [expect.stringMatching(line)] : []);
});

// The order grows by one piece while the rep is on the way with the 5 bags they know of and the
// full price of those.
test.each([
  ['one more of the same', [{ id: 'order-line', quantity: 6 }]],
  ['something else', [{ id: 'order-line', quantity: 5 }, SWAPPED]],
])(
  'whoever is paid at the door for all that they bring has neither missed goods nor money, though %s was ordered meanwhile',
  async (_, items) => {
    const debt = { id: codBookingDebitIdForSale('order'), transaction_id: 'order' };
    // Amounts are in pesewas, and what is owed is positive while what is paid is negative. The
    // debit of 16_000 is the price of the 5 bags as they were booked.
    await cashier.push(sale('order', 5, { ...AKUA, ...AT_DOOR }), ledgerRow('debit', 16_000, debt));
    await manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 5 }];
    // The payment and its share have to carry the same id, as the allocation finds its payment by
    // it.
    const id = codCollectCreditIdForSale('order', 0);
    await rep.push(
      ofSale('order', -5),
      ledgerRow('payment', -16_000, { id, transaction_id: 'order' }),
      allocation(id, 'order', 16_000),
      delivered('order', { stockCapturedAt: ago(0), shortPick: { lines, decidedAt: ago(0) } }),
    );
    await cloud.advanceClock(HOUR_MS / 4);
    for (const _ of 'ab') await rep.push();
    // Notices of all kinds are read here, not just one kind. Exactly one line about the added
    // piece may be there, and a second one that blamed the rep for missing money or bags would
    // fail the test.
    expect(await readBy(manager)).toEqual([expect.stringMatching(/ 1 × [^\n]+ missing( and not charged)?$/)]);
  },
);

// In each case 5 bags are on the order in the end, worth 16_000, and 3200 is paid, which leaves
// 12_800 or ₵128.00. The stock rows vary so as to make it look as if a single bag had gone out.
test.each<[string, booked: number, moves: number[], adjustment_id?: string]>([
  ['takes one bag of it off the shelf', 5, [-1]],
  ['takes all of it, and puts four bags back', 5, [-5, 4]],
  ['takes one bag of what he has added to himself', 4, [-1]],
  ['takes one bag of that, and all by the same movement', 4, [-1, -5], 'taken'],
])(
  'whoever is paid for one bag of an order as they knew it is said to have taken too little, though their till %s',
  async (_, booked, moves, adjustment_id) => {
    const debt = { id: codBookingDebitIdForSale('order'), transaction_id: 'order' };
    const order = sale('order', booked, { ...AKUA, ...AT_DOOR, visit_id: 'visit' });
    // The order is booked by the rep who delivers it, and the visit it names is pushed ahead of
    // it.
    await rep.push(visit('visit'), order, ledgerRow('debit', booked * 3200, debt));
    const edit = { items: [{ id: 'order-line', quantity: 5 }], customer_confirmed: true };
    // Needed only where fewer than 5 were booked. The same rep makes the change, so the fifth bag
    // is one they know of.
    if (booked < 5) await rep.succeed('PATCH', '/orders/order/booking', edit);
    // Without an adjustment_id the helper's own choice stands. With one, both movements share it,
    // so the second, of 5 bags, arrives under the id of the first, which was of one bag.
    for (const bags of moves) await rep.push(ofSale('order', bags, adjustment_id ? { adjustment_id } : {}));
    const id = codCollectCreditIdForSale('order', 0);
    const paid = ledgerRow('payment', -3200, { id, transaction_id: 'order' });
    // Takes 3200, the price of one bag, and reports no short pick, so nothing explains why the
    // other four were not paid.
    await rep.push(paid, allocation(id, 'order', 3200), delivered('order', { stockCapturedAt: ago(0) }));
    await cloud.advanceClock(HOUR_MS / 4);
    for (const _ of 'ab') await rep.push();
    expect(await readBy(manager, 'unpaid_goods')).toEqual([expect.stringContaining('₵128.00 of order #ORDER')]);
  },
);

// Here a manager adds four bags to an order of one, and the rep has not made that change. They
// take 3200 for one bag. In the first case the goods that left and came back are there when the
// cloud looks, in the second there is no movement at all.
test.each<[string, RegExp, now: number[], later: number]>([
  ['they put it back on record', /₵128.00 of order #ORDER$/, [-5, 4], 0],
  ['they say only later that it has left', /order #ORDER, 5 × [^\n]+ missing$/, [], -5],
])('whoever brings what others have added unheard is read about, though %s', async (_, told, now, later) => {
  const debt = { id: codBookingDebitIdForSale('order'), transaction_id: 'order' };
  await cashier.push(sale('order', 1, { ...AKUA, ...AT_DOOR }), ledgerRow('debit', 3200, debt));
  const edit = { items: [{ id: 'order-line', quantity: 5 }], customer_confirmed: true };
  await manager.succeed('PATCH', '/orders/order/booking', edit);
  const id = codCollectCreditIdForSale('order', 0);
  const paid = [ledgerRow('payment', -3200, { id, transaction_id: 'order' }), allocation(id, 'order', 3200)];
  const goods = now.map((bags) => ofSale('order', bags));
  await rep.push(...paid, ...goods, delivered('order', { stockCapturedAt: ago(0) }));
  await cloud.advanceClock(HOUR_MS / 4);
  for (const _ of 'ab') await rep.push();
  // A 0 skips this step. The 5 bags are said to have left only after the two pushes above, and the
  // line that calls them missing has to stand nevertheless.
  if (later) await rep.push(ofSale('order', later));
  // Asks only that the line is among those that are read, since other notices may stand beside it.
  expect(await readBy(manager)).toContainEqual(expect.stringMatching(told));
});

/**
 * A second customer, so that the two orders of the next test lie on different accounts and the
 * money of one cannot bear on the other.
 */
const KOFI = { customer_id: demoCustomerId('kofi') };

test('what an order lacks in money or goods is read about, though another order needs the ids of both', async () => {
  // The orders get as their own ids what is derived for a short refund on 'next' and 'last'. Once
  // orders of those names exist, both ids are wanted twice.
  const [unpaid, changed] = [shortRefundIdForSale('next'), shortRefundIdForSale('last')];
  await cashier.push(sale(unpaid, 10, { ...AT_DOOR, ...AKUA }), sale(changed, 5, { ...KOFI, ...LATER }));
  // The line id is looked up in the stored rows, since the edit has to name the line that is there
  // in order to cut it.
  const [{ id }] = await cloud.rows('sale_items', { sale_id: changed });
  await manager.succeed('PATCH', `/orders/${changed}/booking`, {
    items: [{ id, quantity: 2 }],
    customer_confirmed: true,
  });
  await rep.push(ledgerRow('payment', -1, { transaction_id: unpaid }));
  // Takes out the full 10 bags and the 5 from before the cut. One order thus lacks 32_000 - 1 =
  // 31_999 pesewas, and the other has 3 bags more than the 2 it still holds.
  for (const [order, bags] of [
    [unpaid, 10],
    [changed, 5],
  ] as const)
    await rep.push(ofSale(order, -bags), delivered(order, { stockCapturedAt: ago(0), deliveredAt: ago(0) }));
  // Only now do the orders come whose derived ids are already in use. They must not hide either
  // notice about the first two.
  await rep.push(...['next', 'last'].map((order) => sale(order, 1, AT_DOOR)));
  await cloud.advanceClock(HOUR_MS / 4);
  for (const _ of 'ab') await rep.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual([expect.stringContaining('₵319.99')]);
  expect(await readBy(manager, 'delivered_in_vain')).toEqual([
    expect.stringMatching(/ 3 × Perfumed rice 1 kg too much$/),
  ]);
});

test.each([
  ['as it was', 5, / 3 × Perfumed rice 1 kg too much$/],
  ['as it is now', 2, null],
])('of two who pack a changed order, the second packs it %s', async (_, found, line) => {
  // Both people report their goods under one adjustment_id. Were the two rows simply added up, 2
  // and 2 would make 4 and look like 2 too much, while the second case expects nothing to be read.
  const packed = (quantity: number) => ofSale('order', -quantity, { adjustment_id: 'order-goods' });
  await cashier.push(sale('order', 5, { ...AKUA, ...LATER }));
  await manager.succeed('PATCH', '/orders/order/booking', { items: [CUT], customer_confirmed: true });
  // The first packer already goes by the cut order and takes 2. If the second then takes 5, it is
  // measured against those 2 on the order and gives 3 too much.
  await manager.push(
    packed(2),
    change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
  );
  await rep.push(packed(found), delivered('order', { stockCapturedAt: ago(0) }));
  await cloud.advanceClock(HOUR_MS / 4);
  for (const _ of 'ab') await rep.push();
  expect(await readBy(manager, 'delivered_in_vain')).toEqual(line ? [expect.stringMatching(line)] : []);
});

test('of two who pack an order as it was before a change, each reads as one who has too much', async () => {
  await cashier.push(sale('order', 5, { ...AKUA, ...LATER }));
  await manager.succeed('PATCH', '/orders/order/booking', { items: [CUT], customer_confirmed: true });
  const packed = (quantity: number) => [
    ofSale('order', -quantity, { adjustment_id: 'order-goods' }),
    change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
  ];
  // Two bags are left on the order, so 5 gives 3 too much here, and the 4 of the next push give 2
  // too much.
  await manager.push(...packed(5));
  await rep.push(...packed(4));
  await cloud.advanceClock(HOUR_MS / 4);
  await rep.push();
  // The lines are joined and matched with the s flag, so the pattern can run across line breaks.
  // It also fixes their order: the 2 of the later packer stand before the 3 of the earlier one.
  expect((await readBy(manager, 'delivered_in_vain')).join()).toMatch(/ 2 × .* too much,.* 3 × .* too much/s);
});

// The deposit of 16_000 equals the price of the 5 bags when the order is booked. It grows to 8
// bags, or 25_600, after that, and the 9600 that this adds must stay a debt and not stop the
// handover.
test('an order that a deposit had covered is handed over, though it has grown meanwhile, and its customer owes the rest', async () => {
  await cashier.push(
    ledgerRow('payment', -16_000),
    saleOnAccount('order', 5, AT_DOOR),
    ledgerRow('debit', 16_000, { transaction_id: 'order' }),
  );
  await manager.succeed('PATCH', '/orders/order/booking', { items: [GROWN], customer_confirmed: true });
  expect(await areTaken(rep, delivered('order'))).toEqual([true]);
  expect(await owed()).toBe(9600);
});

test('who pays at the door for more than the order still holds has paid it, and keeps the rest', async () => {
  await cashier.push(saleOnAccount('order', 5, AT_DOOR), ledgerRow('debit', 16_000, { transaction_id: 'order' }));
  await manager.succeed('PATCH', '/orders/order/booking', { items: [CUT], customer_confirmed: true });
  const payment = ledgerRow('payment', -16_000, { id: 'payment', transaction_id: 'order' });
  // The share of 16_000 is more than the 6400 that 2 bags cost by now, and it is taken all the
  // same.
  expect(await areTaken(rep, payment, allocation('payment', 'order', 16_000))).toEqual([true, true]);
  // What counts as paid on the order stops at its price of 6400. The other 9600 turn up as credit
  // on the account.
  expect(await cloud.row('sales', 'order')).toMatchObject({ buyer_payment_status: 'paid', amount_paid_cents: 6400 });
  expect(await owed()).toBe(-9600);
});

// Tries every road by which 'home' might become an open order: a changed status, the sale sent
// again, a delivery and a batch. Only 'ordered', which was made with LATER, may be cancelled in
// the end.
test('what was taken home is made no open order, which could be cancelled for store credit', async () => {
  const sold = (id: string, more = {}) => [sale(id, 5, { ...AKUA, ...more }), ofSale(id, -5)];
  await cashier.push(...sold('home'), ...sold('ordered', LATER));
  // Read after both sales have taken their bags, so that a later rise can come only from what is
  // cancelled.
  const before = await stock();
  const placed = { fulfillment_status: 'placed' };
  await rep.push(
    change('home', { ...placed, ...LATER }),
    sale('home', 5, { metadata: { ...placed, ...LATER.metadata } }),
  );
  // Nor does it count as delivered, beside what it counts as sold.
  await rep.push(delivered('home'), sale('home', 5, { metadata: { fulfillmentStatus: 'delivered' } }));
  expect((await cloud.row('sales', 'home')).fulfillment_status).toBe('not_required');
  // The call for the batch has to succeed although the sale needs no delivery. It still must not
  // open a way to cancel it.
  await rep.succeed('POST', `/stores/${rep.storeId}/fulfillment-batches`, {
    sale_ids: ['home'],
    assigned_to: rep.userId,
  });
  const cancel = (sale_id: string) => operation('order_cancellations', { sale_id, reason: 'Changed their mind' });
  expect(await areTaken(rep, cancel('home'), cancel('ordered'))).toEqual([false, true]);
  // Five bags and 16_000 of credit come back, which is one order. Had 'home' been cancelled too,
  // it would be 10 bags and 32_000.
  expect([await stock(), await owed()]).toEqual([before + 5, -16_000]);
});

test.each(['cancelled', 'canceled', 'CANCELLED'])(
  'goods that were packed are still asked for, where a row calls their order %s',
  async (fulfillment_status) => {
    await rep.push(sale('packed', 2, { ...AT_DOOR, ...AKUA }), ofSale('packed', -2));
    // A plain change of status calls the order off here, without an order_cancellations row. The
    // goods are out and unpaid, so the order has to stay packed and unpaid, whichever spelling is
    // used.
    await rep.push(change('packed', { fulfillment_status: 'packed' }), change('packed', { fulfillment_status }));
    expect(await cloud.row('sales', 'packed')).toMatchObject({
      fulfillment_status: 'packed',
      buyer_payment_status: 'unpaid',
    });
  },
);

/**
 * A function, so that the request is made when a test calls it and not while the file loads. The
 * id 'order' is part of the path, so the test must have pushed that order first.
 */
const BY_CALL = () => cashier.succeed('POST', '/payments/sales/order/settle-cash', { store_id: cashier.storeId });

/** From a till that has not heard of any account. */
const BY_TILL = () => {
  // The sale is sent again as completed, with the 16_000 in cash noted in its metadata. No ledger
  // row goes along, so the cloud has to make the payment from these fields.
  const metadata = { ...LATER.metadata, cash_paid_cents: 16_000 };
  return cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed', metadata }));
};

// A colleague's charge of nothing, of one pesewa or of the whole price comes before the payment.
// The drawer must show 16_000 and the account 0 in each case, so no earlier charge may be counted
// on top of the price.
test.each([
  ['by a call', BY_CALL, []],
  ['by a till', BY_TILL, []],
  ['by a call, after a colleague has charged a pesewa of it', BY_CALL, [1]],
  ['by a till, after a colleague has charged a pesewa of it', BY_TILL, [1]],
  ['by a till, after a colleague has charged all of it', BY_TILL, [16_000]],
])('what is paid at the door for an order is in the drawer: %s', async (_, pay, charged) => {
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await pass(1);
  await rep.push(...charged.map((cents) => ledgerRow('debit', cents, { transaction_id: 'order' })));
  await pass(1);
  await pay();
  await pass(1);
  await manager.push();
  expect([inDrawer('order'), await owed()]).toEqual([16_000, 0]);
  expect(await cloud.row('sales', 'order')).toMatchObject({ buyer_payment_status: 'paid' });
});

/**
 * The id that a collection for this order would have. A payment that already bears it could be
 * mistaken for the one that the till reports.
 */
const FIRST_COLLECTION = { id: codCollectCreditIdForSale('order') };

test.each([
  [6000, 'a colleague', {}],
  [1, 'a colleague', {}],
  [1, 'a colleague', FIRST_COLLECTION],
  [6000, 'the same person', FIRST_COLLECTION],
])(
  'what a till is paid for an order is in the drawer once, though %i pesewas had been taken unheard by %s, as %o',
  async (cents, who, as) => {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await pass(1);
    const taker = who === 'a colleague' ? rep : cashier;
    // The payment is spread with "as", so two of the cases replace its id by that of the first
    // collection.
    await taker.push(ledgerRow('payment', -cents, { transaction_id: 'order', ...as }));
    await BY_TILL();
    // The same upload once more. Its 16_000 may be counted only once, or the drawer would hold
    // 32_000 and the earlier money.
    await BY_TILL();
    await pass(1);
    await manager.push();
    // With 6000 taken before, the drawer holds 22_000 and the customer has 6000 of credit. The two
    // sums are kept apart, even where the id or the person is the same.
    expect([inDrawer('order'), await owed()]).toEqual([16_000 + cents, -cents]);
  },
);

/**
 * Without an argument decided_by is undefined, which stands for a decision that names nobody.
 */
const letGoBy = (decided_by?: string) => ({ cod_delivery_override: { reason: 'Pays tomorrow', decided_by } });

// Of the 16_000 pesewas one is paid, so ₵159.99 is left and is read about. Only a decision by the
// manager silences that: one by nobody or by a rep changes nothing.
test.each([
  ['for all of its money', 16_000, {}, []],
  ['for a pesewa', 1, {}, [/₵159.99 of order #ORDER$/]],
  ['for a pesewa, as nobody has let it go,', 1, letGoBy(), [/₵159.99 of order #ORDER$/]],
  ['for a pesewa, as a Sales Rep has let it go,', 1, letGoBy(DEMO_PEOPLE.yaw.id), [/₵159.99 of order #ORDER$/]],
  ['for a pesewa, as the manager has let it go,', 1, letGoBy(DEMO_PEOPLE.kwabena.id), []],
])('an order at the door that is handed over %s is read about if that is not all', async (_, cents, details, told) => {
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  const paid = ledgerRow('payment', -cents, { transaction_id: 'order' });
  // The payment goes ahead of the delivery in the push, as a delivery is judged by what has been
  // stored before it.
  await rep.push(paid, ofSale('order', -5), delivered('order', details));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// What counts is how the cheque stood when the goods went out. If it had bounced by then, the
// handover for one pesewa is read about. If it bounces later, this kind of notice does not come.
test.each([
  ['before', [/₵159.99 of order #ORDER, whose cheque had bounced$/]],
  ['after', []],
])('an order at the door whose cheque bounced %s it was handed over for a pesewa is read about', async (when, told) => {
  const cheque = (status: string) => {
    const cheque_details = { status, amount_cents: 16_000 };
    return ledgerRow('cheque', -16_000, { id: 'cheque', transaction_id: 'order', cheque_details });
  };
  // The same row under the same id, sent as an update that changes only the status. It is a
  // function because it is needed at one of two points below.
  const bounce = () => manager.push({ ...cheque('bounced'), operation: 'update' });
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), cheque('pending'));
  await pass(1);
  if (when === 'before') await bounce();
  await pass(1);
  await rep.push(ledgerRow('payment', -1, { transaction_id: 'order' }), ofSale('order', -5), delivered('order'));
  await pass(1);
  if (when === 'after') await bounce();
  await manager.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// Each case adds something that could make the order look paid after the 16_000 on the account
// have gone to other goods. What is left is the full ₵160.00, or ₵159.99 where a pesewa of other
// money is shared out to it.
test.each([
  ['a pesewa for it', () => ledgerRow('payment', -1, { transaction_id: 'order' }), 'only ₵0.01 of ₵160.00'],
  ['a share of that', () => allocation('ahead', 'order', 16_000), '₵160.00'],
  [
    'store credit',
    () => operation('use_credit_allocations', { ...AKUA, sale_id: 'order', amount_cents: 16_000 }),
    '₵160.00',
  ],
  [
    'a pesewa of another payment',
    () => [ledgerRow('payment', -1, { id: 'paid' }), allocation('paid', 'order', 1)],
    '₵159.99 of order #ORDER',
  ],
  [
    'its own debt, which comes only now',
    () => ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' }),
    '₵160.00 of order #ORDER',
  ],
  [
    'that debt, where a cheque is said to pay for those goods',
    () => [
      ledgerRow('cheque', -16_000, { transaction_id: 'sold', cheque_details: { status: 'pending' } }),
      ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' }),
    ],
    '₵160.00 of order #ORDER',
  ],
])(
  'what has paid for goods that were sold meanwhile pays for no order at the door, by %s, unread',
  async (_, row, left) => {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), ledgerRow('payment', -16_000, { id: 'ahead' }));
    await pass(1);
    // Sold on account for 16_000, which uses up the payment made ahead: the account stands at 0
    // before the order goes out.
    await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
    await pass(1);
    // A case gives either one row or a list of them, and flat() makes a list of both. The row
    // comes before the delivery, so it is known when that is judged.
    await rep.push(...[row()].flat(), ofSale('order', -5), delivered('order'));
    await pass(1);
    await cashier.push();
    // The expected text is a plain string, which stringMatching reads as a pattern, so each dot in
    // it matches any character.
    expect(await readBy(manager)).toContainEqual(expect.stringMatching(left));
  },
);

// Unlike in the test before, the order goes out while the credit is still there, and the other
// goods are bought after that. A later debt must not take back what has paid for the order.
test('store credit that was there pays for an order at the door, though its customer owes for other goods since', async () => {
  await cashier.push(ledgerRow('payment', -16_000), sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await rep.push(ledgerRow('payment', -1, { transaction_id: 'order' }), ofSale('order', -5), delivered('order'));
  await cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' }));
  await pass(1);
  await cashier.push();
  // No debit for the order is pushed, yet its price is on the account: 16_000 for the order and
  // 16_000 for the other goods, less the 16_000 and the pesewa that were paid, make 15_999.
  expect([await owed(), await readBy(manager, 'unpaid_goods')]).toEqual([15_999, []]);
});

// The payment of 20_000 names an order of 16_000, so 4000 of it are free. The order that was
// handed over keeps its part, whether the rest goes to an order or to nothing named.
test.each([
  ['another order', {}],
  ['nothing in particular', { entity_type: 'payment_balance_allocations' }],
])('what has paid for an order that was handed over pays for %s only beyond that', async (_, as) => {
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), sale('next', 10, { ...AT_DOOR, ...AKUA }));
  await rep.push(ledgerRow('payment', -20_000, { id: 'paid', transaction_id: 'order' }), delivered('order'));
  const share = (cents: number) => ({ ...allocation('paid', 'next', cents), ...as });
  // One pesewa too much is tried first and refused as a whole, without using up anything, so the
  // exact 4000 still fit after it.
  expect(await areTaken(rep, share(4001), share(4000))).toEqual([false, true]);
  expect(await cloud.row('sales', 'order')).toMatchObject({ buyer_payment_status: 'paid' });
});

test.each([
  ['older', 'newer'],
  ['newer', 'older'],
])(
  'a payment that names no order hands over one order at the door, and not the next: the %s one first',
  async (...ids) => {
    await cashier.push(sale('older', 5, { ...AT_DOOR, ...AKUA }));
    await pass(1);
    await cashier.push(sale('newer', 5, { ...AT_DOOR, ...AKUA }));
    // One payment of 16_000 without an order stands against two orders that cost 32_000 together.
    // With the two single pesewas of the loop it cannot cover both.
    await rep.push(ledgerRow('payment', -16_000));
    for (const id of ids) {
      await rep.push(ledgerRow('payment', -1, { transaction_id: id }), ofSale(id, -5), delivered(id));
      await pass(1);
      await cashier.push();
    }
    // Asks only for some notice, not for which order it names, as both sequences of handover run
    // through here.
    expect((await readBy(manager)).length).toBeGreaterThan(0);
  },
);

test.each([undefined, 'change_kept'])(
  'no order at the door goes out unpaid for a charge of its price (%s)',
  async (cause) => {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await rep.push(ledgerRow('debit', 16_000, { transaction_id: 'order', cause }));
    // The movement of the goods is stored while the handover is refused. A debit of the full price
    // says that the money is owed, not that it was paid, whatever cause it gives.
    expect(await areTaken(rep, ofSale('order', -5), delivered('order'))).toEqual([true, false]);
  },
);

// These sales say that they are completed but not how much cash was taken, unlike those of
// BY_TILL. The 6000 of a colleague therefore count towards the 16_000, where a till that states
// its cash would bring the sum to 22_000.
test.each([
  ['nobody has paid for', () => [], 16_000],
  ['a colleague has taken 60 of', () => rep.push(ledgerRow('payment', -6000, { transaction_id: 'order' })), 16_000],
  ['has a cheque of a pesewa', () => rep.push(ledgerRow('cheque', -1, { transaction_id: 'order' })), 16_000],
  [
    'a colleague has charged in their name',
    async () => {
      await cloud.signIn('akosua', 'adum', rep.deviceId);
      const shared = await cloud.signIn('yaw', 'adum', rep.deviceId);
      const charge = ledgerRow('debit', 16_000, { transaction_id: 'order' });
      // The session that sends the charge is not that of the person it names: the row gives the
      // cashier as the one who queued it.
      await shared.push({ ...charge, queued_by_user_id: cashier.userId });
    },
    16_000,
  ],
  [
    'it was paid for on the account',
    () => cashier.push(ledgerRow('payment', -9000, { transaction_id: 'order' })),
    9000,
  ],
])('what a till of an earlier build was handed for an order that %s is in the drawer once', async (_, pay, cents) => {
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await pay();
  // Sent twice, so that a repeated upload would show as a second payment in the drawer.
  for (const _ of [1, 2]) await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA, payment_status: 'completed' }));
  await pass(1);
  await manager.push();
  // In the last case the cashier had already entered 9000 for the order, and the completed sale
  // adds nothing to that.
  expect(inDrawer('order')).toBe(cents);
});

// In each case money that could cover 'first' when it was handed over, or shortly after, is then
// given to 'second'. The first order is owed again, and somebody has to be told.
test.each([
  [
    'a payment that came just before it was looked at',
    (orders: string[]) => rep.push(...orders.map((id) => ledgerRow('payment', -20_000, { transaction_id: id }))),
    async () => {
      // The unit is hours, so 9 and then 2 minutes pass. The 12_000 that 'first' still lacks
      // arrive between the two, without naming an order, and go to 'second' only after the next
      // push.
      await pass(9 / 60);
      await rep.push(ledgerRow('payment', -12_000, { id: 'paid' }));
      await pass(2 / 60);
      await rep.push();
      await rep.push(allocation('paid', 'second', 12_000));
    },
  ],
  [
    'what had been paid ahead',
    (orders: string[]) =>
      rep.push(
        ...orders.map((id) => ledgerRow('debit', 32_000, { id: codBookingDebitIdForSale(id), transaction_id: id })),
        ledgerRow('payment', -32_000, { cause: 'paid_ahead' }),
      ),
    async () => {
      await pass(1);
      await rep.push();
      await rep.push(operation('use_credit_allocations', { ...AKUA, sale_id: 'second', amount_cents: 32_000 }));
    },
  ],
  [
    'a payment that is said to have yet to clear',
    (orders: string[]) =>
      rep.push(
        ...orders.map((id) => ledgerRow('debit', 32_000, { id: codBookingDebitIdForSale(id), transaction_id: id })),
        ledgerRow('payment', -32_000, { id: 'paid' }),
      ),
    () => rep.push(allocation('paid', 'second', 32_000, { status: 'pending' })),
  ],
])(
  'whoever runs the outlet reads of an order at the door that is owed again, as %s goes to the next one',
  async (_, before, then) => {
    await cashier.push(sale('first', 10, { ...AT_DOOR, ...AKUA }));
    await pass(1);
    // Booked an hour after the first one, so the two orders differ in age and 'first' is the
    // older.
    await cashier.push(sale('second', 10, { ...AT_DOOR, ...AKUA }));
    await before(['first', 'second']);
    // The handover has to lie between the two steps of a case: after the money has come and before
    // it goes to the other order.
    await rep.push(ofSale('first', -10), delivered('first', { stockCapturedAt: ago(0), deliveredAt: ago(0) }));
    await then();
    await pass(24);
    await cashier.push();
    expect((await readBy(manager, 'unpaid_goods')).join()).toMatch(/₵[\d.]+ of order #FIRST/);
  },
);

/**
 * An order of 5 bags at the door with the debit for its price. Whatever is in "more" goes into
 * both rows, so a created_at dates the sale and its debt alike.
 */
const booked = (id: string, more = {}) => [
  sale(id, 5, { ...AT_DOOR, ...AKUA, ...more }),
  ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale(id), transaction_id: id, ...more }),
];

test('store credit that has paid for one order at the door pays for no earlier one that comes later', async () => {
  // Taken before the clock moves, so that 'second' is dated ahead of 'first' though it arrives
  // later.
  const created_at = ago(0);
  await pass(1);
  await cashier.push(ledgerRow('payment', -16_000), ...booked('first'));
  await manager.push(ofSale('first', -5), delivered('first'));
  // By its date this order would have the first claim on the credit. But 'first' has gone out on
  // it already, so nothing is left and the whole ₵160.00 is read about.
  await rep.push(...booked('second', { created_at }), ofSale('second', -5), delivered('second'));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual([expect.stringMatching(/₵160.00 of order #SECOND$/)]);
});

test('store credit pays for the older of two orders at the door, though the other one was heard of first', async () => {
  await cashier.push(ledgerRow('payment', -16_000));
  await pass(1);
  const created_at = ago(0);
  await pass(1);
  await manager.push(...booked('newer'));
  await rep.push(...booked('older', { created_at }), ofSale('older', -5));
  // Neither order has gone out yet, so their dates decide and not their arrival: the older one
  // gets the 16_000. The newer one is refused, which is why nothing unpaid is out at the end.
  expect(await areTaken(rep, delivered('older'), delivered('newer'))).toEqual([true, false]);
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual([]);
});

const usedFor = (sale_id: string) => operation('use_credit_allocations', { ...AKUA, sale_id, amount_cents: 16_000 });

/**
 * A sale at the counter paid by store credit. Its debit of 16_000 is what brings the credit on the
 * account down to 0.
 */
const spentAtCounter = () => [
  sale('sold', 5, { ...AKUA, payment_method: 'store_credit', metadata: { creditApplied: 16_000 } }),
  ledgerRow('debit', 16_000, { transaction_id: 'sold', cause: 'credit_spent' }),
];

// The same share is pushed in all cases. It pays for the order only while the advance is unspent:
// a share of money that has gone elsewhere leaves the full price open.
test.each<[string, () => PushedOperation[], RegExp[]]>([
  ['is still there', () => [], []],
  ['has paid for another one', () => [...booked('other'), usedFor('other')], [/₵160.00 of order #ORDER$/]],
  ['was spent at the counter', spentAtCounter, [/₵160.00 of order #ORDER$/]],
])('a payment in advance is shared out to an order at the door, and %s', async (_, spend, told) => {
  await cashier.push(ledgerRow('payment', -16_000, { id: 'advance' }));
  await pass(1);
  await cashier.push(...spend());
  await pass(1);
  await rep.push(...booked('order'), allocation('advance', 'order', 16_000), ofSale('order', -5), delivered('order'));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// The share of 'first' is marked as reversed, yet the cash row still names that order. The 16_000
// stay with it and do not become free for 'second', which is tried ahead of it.
test('one payment pays for one order at the door, also where its share is said to be taken back', async () => {
  await cashier.push(...booked('first', { created_at: ago(1) }), ...booked('second'));
  const id = codCollectCreditIdForSale('first');
  const cash = ledgerRow('payment', -16_000, { id, transaction_id: 'first', tender: 'cash' });
  await rep.push(cash, allocation(id, 'first', 16_000, { status: 'reversed' }));
  expect(await areTaken(rep, delivered('second'), delivered('first'))).toEqual([false, true]);
});

test('a payment that has paid for one order at the door pays for no other one that it names, and that comes later', async () => {
  await cashier.push(...booked('first'));
  // The row names 'second', which does not exist yet, while its share goes to 'first'. Counted by
  // both, the same 16_000 would hand over two orders worth 32_000.
  const cash = ledgerRow('payment', -16_000, { id: 'paid', transaction_id: 'second', tender: 'cash' });
  await rep.push(cash, allocation('paid', 'first', 16_000));
  await cashier.push(...booked('second'));
  expect(await areTaken(rep, delivered('first'), delivered('second'))).toEqual([true, false]);
});

test('store credit that had paid a part of an order at the door pays no more of it once that is said', async () => {
  await cashier.push(...booked('order'), ledgerRow('payment', -8000, { id: 'credit' }));
  await pass(1);
  await rep.push(ofSale('order', -5), delivered('order'));
  // Says after the handover what the credit had already done. If these 8000 were added to the 8000
  // of before, the order would seem paid, but half of it is still owed.
  await rep.push(allocation('credit', 'order', 8000));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual([expect.stringMatching(/₵80.00 of order #ORDER$/)]);
});

// The credit of 8000 is claimed for the order once as used credit and once as a share of its
// payment, an hour after it came or at once. That is the same money, so ₵80.00 stay open until
// another payment brings the rest.
test.each([
  ['a share of it pays as well', 1, () => allocation('credit', 'order', 8000), [/₵80.00 of order #ORDER$/]],
  ['a share of it pays as well, at once', 0, () => allocation('credit', 'order', 8000), [/₵80.00 of order #ORDER$/]],
  [
    'its customer pays the rest',
    1,
    () => [ledgerRow('payment', -8000, { id: 'rest' }), allocation('rest', 'order', 8000)],
    [],
  ],
])('store credit pays a part of an order at the door once, where %s', async (_, hours, pay, told) => {
  await cashier.push(...booked('order'));
  await rep.push(ledgerRow('payment', -8000, { id: 'credit' }));
  await pass(hours);
  await rep.push(operation('use_credit_allocations', { ...AKUA, sale_id: 'order', amount_cents: 8000 }));
  await rep.push(...[pay()].flat(), ofSale('order', -5), delivered('order'));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual(told.map((line) => expect.stringMatching(line)));
});

// The customer has 2000 on the account, so 14_000 in cash complete the 16_000. That is less than
// the price and less than the cheque, but nothing is missing.
test('who is paid at the door for an order that a cheque was to pay has not let it go for less', async () => {
  await cashier.push(ledgerRow('payment', -2000), ...booked('order'));
  const cheque = ledgerRow('cheque', -16_000, { id: 'cheque', cheque_details: { status: 'pending' } });
  await cashier.push(cheque, allocation('cheque', 'order', 16_000));
  await pass(1);
  const id = codCollectCreditIdForSale('order');
  const cash = ledgerRow('payment', -14_000, { id, transaction_id: 'order', tender: 'cash' });
  const rows = [cash, allocation(id, 'order', 14_000), ofSale('order', -5), delivered('order')];
  expect(await areTaken(rep, ...rows)).toEqual([true, true, true, true]);
  await pass(1);
  await cashier.push();
  // The pending cheque has no part in the balance: -2000 + 16_000 - 14_000 is 0.
  expect([await owed(), await readBy(manager, 'unpaid_goods')]).toEqual([0, []]);
});

// The cheque of 15_999 and one pesewa in cash add up to the price. As the cheque is still pending,
// its whole amount counts as open, unless the manager has let the order go.
test.each([
  ['', {}, [expect.stringMatching(/₵159.99 of order #ORDER, whose cheque has yet to clear$/)]],
  [', which the manager has let go,', letGoBy(DEMO_PEOPLE.kwabena.id), []],
])('an order at the door%s that is handed over for a cheque is read about, or not', async (_, details, told) => {
  const cheque = { transaction_id: 'order', cheque_details: { status: 'pending', amount_cents: 15_999 } };
  await cashier.push(...booked('order'));
  await rep.push(ledgerRow('cheque', -15_999, cheque), ledgerRow('payment', -1, { transaction_id: 'order' }));
  await rep.push(ofSale('order', -5), delivered('order', details));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual(told);
});

test.each([
  ['paid', 16_000, []],
  ['not paid', 1, [expect.stringMatching(/₵159.99 of order #ORDER$/)]],
])('an order at the door that was handed over before it came is read about where it was %s', async (_, cents, told) => {
  // The sale itself arrives as delivered, and no delivery row follows. Its payment comes behind it
  // in the same push and has to be counted before anybody is told.
  const metadata = { ...LATER.metadata, fulfillmentStatus: 'delivered' };
  await rep.push(...booked('order', { metadata }), ledgerRow('payment', -cents, { transaction_id: 'order' }));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual(told);
});

// No payment or credit is ever put on the account here. The creditApplied of the till is a mere
// claim, so all of the ₵160.00 is open.
test('an order at the door is not paid by store credit that it says it spent, where there was none', async () => {
  const metadata = { ...LATER.metadata, creditApplied: 16_000 };
  await rep.push(sale('order', 5, { ...AT_DOOR, ...AKUA, metadata }), ofSale('order', -5), delivered('order'));
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual([expect.stringMatching(/₵160.00 of order #ORDER$/)]);
});

// The order and its debit are on the account before the deposit comes, so that money is taken to
// be for the order. Goods bought on account after that do not draw it away, and their 16_000
// remain as debt.
test.each([
  ['a deposit', () => rep.push(), 0],
  ['a payment whose share comes late, as the line broke', () => rep.push(allocation('paid', 'order', 16_000)), 0],
  [
    'a deposit, though its customer has bought on account since',
    () => cashier.push(saleOnAccount('sold', 5), ledgerRow('debit', 16_000, { transaction_id: 'sold' })),
    16_000,
  ],
])('nobody is asked about an order at the door that is paid by %s', async (_, then, cents) => {
  await cashier.push(...booked('order'));
  await rep.push(ledgerRow('payment', -16_000, { id: 'paid' }));
  await pass(1);
  await then();
  await rep.push(ofSale('order', -5), delivered('order'));
  await pass(24);
  await cashier.push();
  expect([await owed(), await readBy(manager, 'unpaid_goods')]).toEqual([cents, []]);
});

// The manager has let 'first' go unpaid a day before. The payment for 'second' must not be read as
// a new handover of the older debt, which is still open.
test('who takes money for one order has not handed over another that is owed', async () => {
  const letGo = letGoBy(DEMO_PEOPLE.kwabena.id);
  await manager.push(...booked('first'), ofSale('first', -5), delivered('first', letGo));
  await pass(24);
  await cashier.push(...booked('second'));
  await pass(1);
  await cashier.push(ledgerRow('payment', -16_000, { id: 'paid' }), allocation('paid', 'second', 16_000));
  await pass(1);
  await manager.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual([]);
});

test('one payment hands over one of two orders at the door, also where all comes in one upload', async () => {
  for (const id of ['first', 'second']) {
    const debt = { id: codBookingDebitIdForSale(id), transaction_id: id };
    await cashier.push(sale(id, 5, { ...AT_DOOR, ...AKUA }), ledgerRow('debit', 16_000, debt));
    await cloud.advanceClock(60_000);
  }
  const payment = ledgerRow('payment', -16_000, { id: 'paid' });
  // When 'first' is judged the payment is still free, and the next row gives it to 'second'. One
  // upload can thus let both orders out on one payment, so the first is read about afterwards.
  await rep.push(payment, delivered('first'), allocation('paid', 'second', 16_000), delivered('second'));
  await pass(24);
  await manager.push();
  expect(await readBy(manager, 'unpaid_goods')).toEqual([expect.stringMatching(/₵160.00 of order #FIRST$/)]);
});

test('an order at the door that other money has paid, though a cheque was to pay for it, is handed over unread', async () => {
  const debit = ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' });
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), debit);
  const cheque = { id: 'cheque', cheque_details: { status: 'pending', amount_cents: 16_000 } };
  await manager.push(ledgerRow('cheque', -16_000, cheque), allocation('cheque', 'order', 16_000));
  // This payment names no order and covers the whole price by itself, so it no longer matters
  // whether the cheque clears.
  await manager.push(ledgerRow('payment', -16_000, { cause: 'added_to_credit' }));
  await pass(1);
  await manager.push(ofSale('order', -5), delivered('order'));
  await pass(24);
  await cashier.push();
  // All of this was done in the manager's session, so the reading is done as the owner, who had no
  // part in it.
  expect(await readBy(await cloud.signIn('abena'), 'unpaid_goods')).toEqual([]);
});
