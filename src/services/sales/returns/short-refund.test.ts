/*
 * Plays out, on tills that share one test cloud, what becomes of an order for five when fewer are
 * packed and the difference is paid back. A test books with `book`, counts the goods with
 * `supply`, moves the order on with `advance`, and compares `figures` with the `morning` read
 * before it. A second till is played by laying a device aside and taking it up again, or by
 * writing to the cloud as another user. The order of the `setOnline`, `sync` and `layAside` calls
 * carries the meaning: it settles which till knew what, and whom the cloud heard first.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { getRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import { codShortSupplyCreditIdForSale, voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import * as alerts from '#platform/alerts.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { readOutletStock } from '#tests/stocked-outlet.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { ledgerRow, operation } from '../../../../cloud/testing/operations.ts';
import { wireReturns } from '../../../start/returns.ts';
import { cancelUnpaidOrder, loadOrderCancelMoneyPreview } from '../cancellation/cancel-order.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { evaluateOrderCancelEligibility } from '../fulfillment/orders/cancel-eligibility.ts';
import { loadDeskOrder } from '../fulfillment/orders/order-desk.ts';
import { writeSaleTransition } from '../fulfillment/stages/transition.ts';
import { commitShortPick } from '../fulfillment/stock/short-pick.ts';
import { captureDeliverySaleStock } from '../fulfillment/stock/stock-capture.ts';
import { applyTicketCommand } from '../fulfillment/tickets/commands.ts';
import { endPaidTwice, listPaidTwice } from '../money-back/paid-twice.ts';
import { paymentService } from '../payments/payment-service.ts';
import { legacyLocalToSales } from '../projection/legacy-local-to-sales.ts';
import { salesService } from '../records/sales-service.ts';
import { returnItems } from './return-items.ts';

/**
 * `layAside` puts the present device away and returns the function that takes it up again. With
 * `newDevice` in between, one test body can act as two tills that have not heard of each other.
 */
const { db, cloud, storeId, sync, setOnline, newDevice, layAside } = useSyncedDevice();
const RICE = demoProductId('NP-101');
const cashierId = DEMO_PEOPLE.abena.id;
let customerId: string;
let morning: Awaited<ReturnType<typeof read>>;

async function read() {
  const { totalRevenueCents: takings, totalTaxCents: tax } = await salesService.getSalesSummary({ storeId });
  return { takings, tax, stock: await readOutletStock(db, storeId, RICE) };
}

/** Against the morning. */
async function figures() {
  const { takings, tax, stock } = await read();
  // The account is read as it stands and not as a difference. That works because `beforeEach`
  // picks a customer whose balance is 0. A positive balance is owed by the customer, a negative
  // one is credit in their favour.
  const account = (await getRow('customers', customerId))?.credit_balance_cents;
  return { takings: takings - morning.takings, tax: tax - morning.tax, stock: stock - morning.stock, account };
}

/**
 * Compares twice: on the till that did the work, and on a new one that has only the cloud to go
 * by. A figure that is right in local rows alone fails the second time. Whatever a test does
 * afterwards runs online and on the new device.
 */
async function expectEverywhere(expected: Awaited<ReturnType<typeof figures>>) {
  setOnline(true);
  await sync();
  expect(await figures()).toEqual(expected);
  await newDevice();
  expect(await figures()).toEqual(expected);
}

beforeEach(async () => {
  wireReturns();
  const sql = 'SELECT id FROM customers WHERE NOT is_default AND credit_balance_cents = 0';
  customerId = (await db.first<{ id: string }>(sql))!.id;
  morning = await read();
});

/** Five for 10000, 1000 of it tax. */
async function book(method: PaymentMethodId = 'cash', more: JsonRecord = {}) {
  const saleId = crypto.randomUUID();
  // One unit carries 2000 of takings and 200 of tax, and the expectations count in these steps
  // unless the booking itself is changed.
  const sums = { subtotal_cents: 10000, tax_cents: 1000 };
  const cartItems = [{ product_id: RICE, product_name: 'Rice', quantity: 5, unit_price_cents: 2000, ...sums }];
  const order = { store_id: storeId, cashier_id: cashierId, customer_id: customerId, fulfillmentMode: 'deliver_later' };
  const payment_ref = more.recordTenderRemainder ? await cloud.approveCharge(method, 10000) : undefined;
  // `more` is spread last, so a test can override whatever is set before it.
  const metadata = { ...order, cartItems, ...sums, total_cents: 10000, payment_ref, ...more };
  expect(
    await paymentService.processPayment(loosePayment({ saleId, method, amount: 10000, currency: 'GHS', metadata })),
  ).toMatchObject({ success: true });
  return saleId;
}

/**
 * Reads from the device in use, so the sale must be known there. The first line is enough, as
 * `book` sells a single product.
 */
const lineOf = async (saleId: string) => (await salesService.getSaleDetail(storeId, saleId))!.items[0]!.id;

const advance = (saleId: string, stage: 'packed' | 'delivered') =>
  writeSaleTransition({ saleId, storeId, actorId: cashierId, stage, push: { kind: 'outbox' } });

/**
 * Returns what the missing goods cost: with 3 of 5 supplied, 2 × 2000 = 4000. The pick is
 * committed with `online: false` even when the device is online, so tests sync before they expect
 * the cloud to know of it.
 */
async function supply(saleId: string, fulfilledSelectedQuantity: number) {
  const lines = [{ itemId: await lineOf(saleId), fulfilledSelectedQuantity }];
  const pick = { saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: false };
  return (await commitShortPick(pick)).quote.refundCents;
}

async function packedShort(): Promise<string> {
  const saleId = await book();
  await supply(saleId, 3);
  await advance(saleId, 'packed');
  return saleId;
}

async function takeBack(saleId: string, returnQuantity: number) {
  const items = [{ itemId: await lineOf(saleId), returnQuantity }];
  return (await returnItems({ storeId, saleId, cashierId, items, reason: 'Other' })).totalRefundCents;
}

test('the refund comes off the takings at once, offline, and a return fetches only the rest', async () => {
  setOnline(false);
  const saleId = await packedShort();
  // 10000 less 4000 leaves 6000, and the tax falls by two fifths, from 1000 to 600. Stock is down
  // by the three supplied, since the refund for the other two moves none.
  const packed = { takings: 6000, tax: 600, stock: -3, account: 0 };
  expect(await figures()).toEqual(packed);
  await expectEverywhere(packed);
  expect(await loadDeskOrder(storeId, saleId)).toMatchObject({ paymentStatus: 'completed', shortRefundedCents: 4000 });

  await advance(saleId, 'delivered');
  // Five were sold but two were never supplied, so three can come back. Their 3 × 2000 is just
  // what the short refund left in the takings.
  await expect(takeBack(saleId, 4)).rejects.toThrow('only 3 remaining');
  expect(await takeBack(saleId, 3)).toBe(6000);
  await expectEverywhere({ takings: 0, tax: 0, stock: 0, account: 0 });
});

test('two tills together return no more than was supplied', async () => {
  const saleId = await packedShort();
  await advance(saleId, 'delivered');
  await takeBack(saleId, 2);
  await sync();
  // Makes this till forget the first return but keep the short refund. It then believes that three
  // are still out and accepts two more, as a second till would. Together that is four of three
  // supplied, so one return alone may count: 6000 − 4000 = 2000, with one unit still out.
  await db.run('DELETE FROM transactions WHERE payment_ref = ? AND id <> ?', [saleId, shortRefundIdForSale(saleId)]);
  await takeBack(saleId, 2);
  await triggerForegroundSync();
  await sync();
  await newDevice();
  expect(await figures()).toEqual({ takings: 2000, tax: 200, stock: -1, account: 0 });
});

test('a void takes only the rest off the takings', async () => {
  // The void has 6000 left to take off, not 10000, and puts back the three that were supplied, not
  // five.
  await voidSaleWithAccount(await packedShort());
  await expectEverywhere({ takings: 0, tax: 0, stock: 0, account: 0 });
});

test('a cancellation promises and credits only the rest', async () => {
  const saleId = await packedShort();
  await sync();
  expect(evaluateOrderCancelEligibility((await loadDeskOrder(storeId, saleId))!).eligible).toBe(true);
  // The 4000 for the missing goods was given back at packing, so 6000 of the 10000 is left to
  // promise. The preview and the booked credit have to agree: the account ends at −6000.
  expect(await loadOrderCancelMoneyPreview(saleId)).toMatchObject({ storeCreditCents: 6000 });
  setOnline(false);
  await cancelUnpaidOrder({ saleId, storeId, reason: 'Not needed', marketplace: false, online: false });
  expect(await figures()).toMatchObject({ takings: 0 });
  await expectEverywhere({ takings: 0, tax: 0, stock: 0, account: -6000 });
});

test.each([3, 1])('a second till that supplies %i books no second refund, and restocks nothing', async (supplied) => {
  const told = vi.spyOn(alerts, 'showInfo').mockClear();
  const saleId = await book();
  // The refund's id is derived from the sale, so two tills that book it write the same row. This
  // is what keeps the refund single.
  const id = shortRefundIdForSale(saleId);
  await captureDeliverySaleStock({ saleId, storeId, cashierId });
  await supply(saleId, 3);
  await sync();
  // As on a till that has not heard of it.
  setOnline(false);
  // Removes the refund, its items and the recorded count, so that `supply` finds the order
  // undecided and decides again. Leaving the refund row would make the second booking stop at
  // once.
  await db.run('DELETE FROM transaction_items WHERE transaction_id = ?', [id]);
  await db.run('DELETE FROM transactions WHERE id = ?', [id]);
  await db.run('DELETE FROM sale_returns WHERE id = ?', [id]);
  await db.run('UPDATE sale_items SET fulfilled_selected_quantity = NULL WHERE sale_id = ?', [saleId]);
  await supply(saleId, supplied);
  await legacyLocalToSales(db, storeId);
  setOnline(true);
  await sync();
  await legacyLocalToSales(db, storeId);
  // The first refund stands, also where the second till supplied 1 and reckoned with 8000.
  expect(await getRow('sale_returns', id)).toMatchObject({ total_refund_cents: 4000 });
  await expectEverywhere({ takings: 6000, tax: 600, stock: -3, account: 0 });
  // The till is told once, with the sum it worked out itself: 100 − 20 × 3 gives ₵40.00, 100 − 20
  // × 1 gives ₵80.00.
  expect(told.mock.calls).toEqual([
    [
      expect.stringContaining('packed at another till'),
      expect.stringContaining(`₵${100 - 20 * supplied}.00`),
      expect.anything(),
    ],
  ]);
});

// This till supplies 3 and refunds 4000, the other packs `found`. Money that came back is added
// again: 6000 + 4000 for five found, 6000 + 2000 for four. In the last row takings and drawer
// part, 8000 against 6000, which is why both are checked.
test.each([
  [5, 'came_back', { takings: 10000, cash: 10000 }],
  [5, 'written_off', { takings: 6000, cash: 6000 }],
  [4, 'came_back', { takings: 8000, cash: 8000 }],
  [4, 'written_off', { takings: 8000, cash: 6000 }],
] as const)(
  'what one packer refunds and another packs is for people to decide (%i, %s)',
  async (found, end, expected) => {
    const told = vi.spyOn(alerts, 'showInfo').mockClear();
    const drawer = await cashToCount();
    const saleId = await book();
    await sync();
    setOnline(false);
    await supply(saleId, 3);
    const [line] = await db.all<{ id: string }>('SELECT id FROM sale_items WHERE sale_id = ?', [saleId]);
    const lines = [{ itemId: line!.id, fulfilledSelectedQuantity: found }];
    const metadata = { shortPick: { lines } };
    const packed = { id: saleId, fulfillment_status: 'packed', metadata };
    // Another user writes the packed stage and their own count straight to the cloud while this
    // till is offline. The cloud therefore hears of `found` before it hears of the 3 supplied
    // here.
    await (await cloud.signIn('kwabena')).push({ entity_type: 'sales', operation: 'update', payload: packed });
    setOnline(true);
    await sync();
    expect(told.mock.calls.map(([title]) => title)).toEqual([expect.stringContaining('packed at another till too')]);
    const [open, ...others] = await listPaidTwice(storeId);
    // The case is worth only the goods that were both refunded and packed: 2000 × (5 − 3) = 4000,
    // or 2000 × (4 − 3) = 2000.
    expect([open, others]).toMatchObject([{ saleId, cents: 2000 * (found - 3), packed: true, closed: null }, []]);

    await endPaidTwice(open!, end);
    await sync();
    await sync();
    expect({ takings: (await figures()).takings, cash: (await cashToCount()) - drawer }).toEqual(expected);
  },
);

/**
 * In both outcomes stock is down by five, because one packer sent the whole order. They differ
 * only in whether the 4000 paid back counts.
 */
const REFUNDED = { takings: 6000, tax: 600, stock: -5, account: 0 };
const WHOLE = { takings: 10000, tax: 1000, stock: -5, account: 0 };
/** What is on account is in no takings yet. */
const OWED = { ...WHOLE, takings: 0, tax: 0 };

// `first` and `second` are the counts in the order in which the cloud hears them. The outcome must
// not depend on that order, so the same cases run both ways.
describe.each([
  ['short', [3, 5]],
  ['full', [5, 3]],
])('of two packers the one who packed it %s is heard first', (_, [first = 0, second = 0]) => {
  test.each<[PaymentMethodId, JsonRecord, 'came_back' | 'written_off', typeof WHOLE]>([
    ['cash', {}, 'came_back', WHOLE],
    ['cash', {}, 'written_off', REFUNDED],
    ['card', { recordTenderRemainder: true }, 'came_back', WHOLE],
    ['card', { recordTenderRemainder: true }, 'written_off', REFUNDED],
    ['on_account', {}, 'came_back', { ...OWED, account: 10000 }],
    ['on_account', {}, 'written_off', { ...OWED, account: 6000 }],
  ])('an order paid by %s %o is one case (%s)', async (method, more, end, expected) => {
    const saleId = await book(method, more);
    await sync();
    // Packs offline and lays the device aside with its work unsent. The function it returns brings
    // that work back, so the test can choose later when it is sent.
    async function pack(supplied: number) {
      setOnline(false);
      await supply(saleId, supplied);
      await advance(saleId, 'packed');
      return layAside();
    }
    // The order has to be synced before this point, or the new device could not know of it. Both
    // devices then start from the same unpacked order, and neither sees the other's count.
    const takeUpSecond = layAside();
    await newDevice();
    const sendFirst = await pack(first);
    await takeUpSecond();
    const sendSecond = await pack(second);
    for (const takeUp of [sendFirst, sendSecond]) {
      await takeUp();
      await sync();
    }
    const cases = await listPaidTwice(storeId);
    // One packer supplied 3 and the other 5, so 2 × 2000 is in question. It has to be a single
    // case, however many tills reported it.
    expect(cases).toMatchObject([{ saleId, cents: 4000, packed: true, closed: null }]);
    await endPaidTwice(cases[0]!, end);
    await sync();
    await expectEverywhere(expected);
  });
});

const viewer = { userId: cashierId, canFulfil: true, canTakePayment: true, deviceWritable: true, online: false };
/**
 * Neither this command nor `sendOut` states any quantities. Both stand for a packer who lets the
 * whole order go without recording a count.
 */
const gotEverything = (saleId: string) =>
  applyTicketCommand({ ticketId: saleId, storeId, viewer, command: { type: 'confirm_goods' } });
const sendOut = (saleId: string) =>
  writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'shipped', push: { kind: 'outbox' } });

test.each<[string, (saleId: string) => Promise<unknown>, 'first' | 'second']>([
  ['served whole', gotEverything, 'first'],
  ['served whole', gotEverything, 'second'],
  ['sent out without a look', sendOut, 'first'],
  ['sent out without a look', sendOut, 'second'],
])('an order %s is one case where another packer has paid a part of it back (%o, heard %s)', async (_, whole, when) => {
  const saleId = await book();
  await sync();
  setOnline(false);
  const takeUpWhole = layAside();
  await newDevice();
  setOnline(false);
  await supply(saleId, 3);
  await advance(saleId, 'packed');
  const sendShort = layAside();
  await takeUpWhole();
  await whole(saleId);
  const sendWhole = layAside();
  for (const takeUp of when === 'first' ? [sendWhole, sendShort] : [sendShort, sendWhole]) {
    await takeUp();
    setOnline(true);
    await sync();
  }
  expect(await listPaidTwice(storeId)).toMatchObject([{ saleId, cents: 4000, packed: true, closed: null }]);
  // Nobody has ended the case here, so the 4000 paid back still counts against the takings, while
  // stock is down by all five.
  await expectEverywhere(REFUNDED);
});

test('an order that two tills pack is no case where both know what was missing', async () => {
  const saleId = await book();
  await supply(saleId, 3);
  await sync();
  // The count of three is synced before the second device exists, so both tills pack with the same
  // knowledge. That is the difference from the tests above, where each decided alone, and it is
  // why no case is opened.
  const takeUpFirst = layAside();
  await newDevice();
  setOnline(false);
  await advance(saleId, 'packed');
  const sendSecond = layAside();
  await takeUpFirst();
  await advance(saleId, 'packed');
  await sync();
  await sendSecond();
  setOnline(true);
  await sync();
  expect(await listPaidTwice(storeId)).toEqual([]);
  await expectEverywhere({ takings: 6000, tax: 600, stock: -3, account: 0 });
});

/**
 * The total covers the whole day and not one order, so tests take it before and after and compare
 * the difference. The date is cut from `nowIso` and the drawer is asked for in UTC.
 */
async function cashToCount(): Promise<number> {
  const today = nowIso().slice(0, 10);
  return (await loadCashDrawer(storeId, today, today, 'UTC')).totalCents;
}

/**
 * Goes straight to the cloud, as an edit from another till would, and this device learns of it at
 * its next sync. It has to arrive before the pick does, since an order that the cloud knows to be
 * counted refuses the change.
 */
const change = (saleId: string, id: string, quantity: number) =>
  apiClient.patch(`/orders/${saleId}/booking`, {
    store_id: storeId,
    items: [{ id, quantity }],
    customer_confirmed: true,
  });

// `excess` is what was given back twice, once by the cut and once by the packer: 2000 for each
// unit above the larger of the two counts. With 3 kept and 2 supplied that is 2 × 2000. With 5
// supplied it is nothing, and the notice speaks of the goods instead. Tax here is a sixth of the
// takings, rounded: 4000 / 6 gives 667.
test.each([
  { kept: 3, supplied: 2, tax: 667, excess: '₵40.00' },
  { kept: 2, supplied: 3, tax: 667, excess: '₵40.00' },
  { kept: 2, supplied: 2, tax: 667, excess: '₵60.00' },
  { kept: 4, supplied: 5, tax: 1333, excess: null },
])(
  'cut to $kept at another till and packed here with $supplied, an order gives back its difference once',
  async (row) => {
    const told = vi.spyOn(alerts, 'showInfo').mockClear();
    const { kept, supplied, tax, excess } = row;
    const drawer = await cashToCount();
    const saleId = await book();
    await sync();
    const lineId = await lineOf(saleId);
    setOnline(false);
    const cash = await supply(saleId, supplied);
    await advance(saleId, 'packed');
    expect(cash).toBe(10000 - supplied * 2000);
    setOnline(true);
    await change(saleId, lineId, kept);
    // The smaller count decides what the order costs.
    const takings = Math.min(kept, supplied) * 2000;
    // The account gets only what the cash did not cover: with 2 kept and 3 supplied, 10000 − 4000
    // − 4000 = 2000 in credit. Written as `0 - (…)` because a plain minus would turn 0 into −0,
    // which `toEqual` tells apart.
    await expectEverywhere({ takings, tax, stock: takings / -2000, account: 0 - (10000 - takings - cash) });
    expect(told.mock.calls.map(([title]) => title)).toEqual([expect.stringContaining('changed at another till')]);
    expect(told.mock.calls[0]?.[1]).toContain(excess ?? 'compare the goods');
    expect((await cashToCount()) - drawer).toBe(10000 - cash);
  },
);

test.each([3, 5])('an order of which nothing is left is paid back whole, once (cut to %i meanwhile)', async (kept) => {
  const drawer = await cashToCount();
  const saleId = await book();
  await sync();
  const lineId = await lineOf(saleId);
  setOnline(false);
  expect(await supply(saleId, 0)).toBe(10000);
  expect((await cashToCount()) - drawer).toBe(0);
  setOnline(true);
  // For 5 the order stays unchanged, as a comparison. For 3 the cut alone would put 4000 on the
  // account, but the till has already handed out the full 10000, so the account must still end at
  // 0.
  if (kept < 5) await change(saleId, lineId, kept);
  await expectEverywhere({ takings: 0, tax: 0, stock: 0, account: 0 });
  expect((await cashToCount()) - drawer).toBe(0);
});

test.each<[PaymentMethodId, number]>([
  ['cash', 3],
  ['cash', 5],
  ['cash', 0],
  ['on_account', 3],
  ['cod', 5],
])('raised at another till and packed here, an order costs what was supplied (%s, %i)', async (method, supplied) => {
  const told = vi.spyOn(alerts, 'showInfo').mockClear();
  const drawer = await cashToCount();
  const saleId = await book(method);
  await sync();
  const lineId = await lineOf(saleId);
  setOnline(false);
  await supply(saleId, supplied);
  // An order with nothing supplied is not moved to packed, and no notice about further goods is
  // expected for it.
  if (supplied > 0) await advance(saleId, 'packed');
  setOnline(true);
  await change(saleId, lineId, 7);
  await sync();
  // The increase to seven costs nothing until it is supplied. What was supplied stands in the
  // drawer for cash, and on the customer's balance for the other two methods.
  const [cash, account] = method === 'cash' ? [supplied * 2000, 0] : [0, supplied * 2000];
  expect(await figures()).toMatchObject({ stock: 0 - supplied, account });
  expect((await cashToCount()) - drawer).toBe(cash);
  expect(told.mock.calls.map(([, message]) => message)).toEqual(
    supplied > 0 ? [expect.stringContaining('More was ordered')] : [],
  );
});

test.each([
  ['voided', voidSaleWithAccount],
  [
    'cancelled there and voided here',
    async (saleId: string) => {
      // There is no sync between the two steps, so this till voids without having heard of the
      // cancellation.
      await apiClient.post(`/orders/${saleId}/cancel`, { store_id: storeId, reason: 'Moved away' });
      await voidSaleWithAccount(saleId);
    },
  ],
  ['found to be missing', (saleId: string) => supply(saleId, 0)],
])('of a paid order that is cut and then %s, only the rest leaves the drawer', async (_, end) => {
  const drawer = await cashToCount();
  const saleId = await book();
  await sync();
  await change(saleId, await lineOf(saleId), 3);
  await sync();
  await end(saleId);
  // The cut to three put 4000 on the account and left the drawer alone. Ending the order then pays
  // out the other 6000, so 4000 of the 10000 stays in the drawer against that credit.
  await expectEverywhere({ takings: 0, tax: 0, stock: 0, account: -4000 });
  expect((await cashToCount()) - drawer).toBe(4000);
});

type Till = Awaited<ReturnType<typeof cloud.signIn>>;

/**
 * What another till does to the order meanwhile, sent straight to the cloud. This device hears of
 * it only when it syncs.
 */
const THERE = {
  async nothing() {},
  async void(till: Till, saleId: string) {
    const transaction = {
      ...(await cloud.row('transactions', saleId)),
      payment_status: 'cancelled',
      outcome: 'voided',
      notes: 'Voided: X',
    };
    await till.push({ ...operation('transactions', { transaction }, 'create'), entity_id: saleId });
  },
  async refund(till: Till, saleId: string) {
    const [line] = await cloud.rows('sale_items', { sale_id: saleId });
    const transaction = { id: crypto.randomUUID(), payment_ref: saleId, total_cents: -4000, payment_method: 'cash' };
    // An ordinary return of two units under a random id. It does not share the id of the short
    // refund, so it cannot be recognised as the same booking by id.
    const items = [{ ...line, id: crypto.randomUUID(), quantity: -2, base_quantity: -2 }];
    const payload = { transaction: { ...transaction, metadata: { type: 'return' } }, items };
    expect(await till.push(operation('transactions', payload))).toMatchObject([{ success: true }]);
  },
  async findNothing(till: Till, saleId: string, supplied = 0) {
    // The line's id is read from this device, which works because the order was synced before and
    // both sides use the same id.
    const lines = [{ itemId: await lineOf(saleId), fulfilledSelectedQuantity: supplied }];
    await till.succeed('POST', `/orders/${saleId}/short-pick`, { store_id: storeId, lines });
  },
  findSome: (till: Till, saleId: string) => THERE.findNothing(till, saleId, 3),
  cancel: (till: Till, saleId: string) =>
    till.succeed('POST', `/orders/${saleId}/cancel`, { store_id: storeId, reason: 'Moved away' }),
};

// A notice is expected where both tills gave money back or counted differently, and none where the
// other did nothing or only cancelled.
test.each<[keyof typeof THERE, 'void' | number, string | null]>([
  ['nothing', 'void', null],
  ['void', 'void', 'was refunded at another till too'],
  ['refund', 'void', 'was refunded at another till too'],
  ['findNothing', 'void', 'was refunded at another till too'],
  ['cancel', 'void', null],
  ['nothing', 0, null],
  ['void', 0, 'was refunded at another till too'],
  ['findNothing', 0, 'was refunded at another till too'],
  ['findSome', 0, 'was packed at another till'],
  // What the cancellation gave the account is taken off again.
  ['cancel', 0, null],
  ['findNothing', 3, 'was refused'],
])('a till that pays back what another settled hears of it (there: %s, here: %s)', async (there, here, notice) => {
  const told = vi.spyOn(alerts, 'showInfo').mockClear();
  const saleId = await book();
  await sync();
  setOnline(false);
  // This happens offline and first, but reaches the cloud after the other till's action. The later
  // arrival is the one that has to give way.
  if (here === 'void') await voidSaleWithAccount(saleId);
  else await supply(saleId, here);
  await THERE[there](await cloud.signIn('kwabena'), saleId);
  setOnline(true);
  await triggerForegroundSync();
  await sync();
  expect(told.mock.calls.map(([title]) => title)).toEqual(notice ? [expect.stringContaining(notice)] : []);
  expect(await figures()).toMatchObject({ stock: 0, account: 0 });
});

test.each<['cancel' | 'void' | 'findNothing' | 'findSome', 0 | 1, number]>([
  ['cancel', 0, 0],
  ['cancel', 1, 0],
  ['void', 0, 0],
  ['void', 1, 0],
  ['findNothing', 1, 0],
  ['findSome', 1, 6000],
  ['findSome', 0, 6000],
])('what went on the account comes off it once (there: %s, here: %i)', async (there, here, owed) => {
  const saleId = await book('on_account');
  await sync();
  setOnline(false);
  await supply(saleId, here);
  const till = await cloud.signIn('kwabena');
  await THERE[there](till, saleId);
  const entry = { customer_id: customerId, transaction_id: saleId, notes: 'Void: Revert debit increase' };
  // The other till's entry carries the id that is derived from the sale for this purpose. An entry
  // made here under the same id is the same row, not a second deduction.
  const id = there === 'void' ? voidReversalIdForSale(saleId, 'newCredit') : codShortSupplyCreditIdForSale(saleId);
  // An amount of `owed - 10000` brings the debt down to `owed`: −4000 where three were supplied,
  // −10000 where nothing was. No entry is pushed for a cancellation.
  if (there !== 'cancel') await till.push(ledgerRow('adjustment', owed - 10000, { ...entry, id }));
  setOnline(true);
  await sync();
  expect(await figures()).toMatchObject({ account: owed });
  expect(await cloud.row('customers', customerId)).toMatchObject({ credit_balance_cents: owed });
});

test('an order that was ended while its goods were looked for is packed short no more', async () => {
  const [voided, delivered] = [await book(), await book()];
  await voidSaleWithAccount(voided);
  await advance(delivered, 'delivered');
  const before = await figures();
  await expect(supply(voided, 3)).rejects.toThrow('This order was cancelled.');
  await expect(supply(delivered, 3)).rejects.toThrow('This order was delivered.');
  // The refusal must leave no trace: no refund, no stock movement and no credit.
  expect(await figures()).toEqual(before);
});

test('an order that a till has begun to pack is cut no more', async () => {
  const saleId = await book();
  await supply(saleId, 3);
  await sync();
  // The recorded count is enough to close the booking, though the order was never moved to packed.
  await expect(change(saleId, await lineOf(saleId), 3)).rejects.toMatchObject({ code: 'BOOKING_NOT_EDITABLE' });
});

// In the first row 8000 worth is missing but 4000 was never paid, so only the other 4000 is handed
// out. An order wholly on account has nothing to hand out. With none supplied the money does go
// back, but not as a negative row that refers to the sale.
test.each<[PaymentMethodId, JsonRecord, number, { total_cents: number; payment_method: string } | null]>([
  [
    'cash',
    { amountReceived: 6000, isPartial: true, newCredit: 4000 },
    1,
    { total_cents: -4000, payment_method: 'cash' },
  ],
  ['card', { recordTenderRemainder: true }, 4, { total_cents: -2000, payment_method: 'card' }],
  ['on_account', {}, 3, null],
  ['cash', {}, 0, null],
  ['cash', {}, 5, null],
])('%s %j, with %i supplied, books %j', async (method, more, supplied, refund) => {
  const saleId = await book(method, more);
  await supply(saleId, supplied);
  await sync();
  const sql = 'SELECT total_cents, payment_method FROM transactions WHERE payment_ref = ? AND total_cents < 0';
  expect(await db.all(sql, [saleId])).toEqual(refund ? [refund] : []);
});

test('a refund that cannot be booked leaves the order undecided', async () => {
  const saleId = await book();
  // Makes the refund fail at its item rows, after the pick has begun to write. The second attempt
  // gets its 4000 only if the count was rolled back along with the refund.
  await db.run(`CREATE TEMP TRIGGER full BEFORE INSERT ON transaction_items BEGIN SELECT RAISE(ABORT, 'full'); END`);
  await expect(supply(saleId, 3)).rejects.toThrow('full');
  await db.run('DROP TRIGGER full');
  expect(await supply(saleId, 3)).toBe(4000);
});
