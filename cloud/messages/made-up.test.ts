// Whoever runs the outlet reads of what no till ever sends, whatever comes of it.

import { expect, test } from 'vitest';
import { HOUR_MS } from '#lib/time.ts';
import { packedLineId } from '#lib/trade/goods/movement-ids.ts';
import {
  codBookingDebitIdForSale,
  codCollectCreditIdForSale,
  codShortSupplyCreditIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  manager,
  pass,
  payByWallet,
  readBy,
  rep,
  signInKeeper,
  visit,
} from '#tests/adum.ts';
import { DEMO_BUSINESS, demoMemberId, type TestTill } from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { roleDefinitionId } from '../members/members.ts';
import { isolationId } from '../stock/locations.ts';
import { AKUA, AT_DOOR, allocation, LATER, ledgerRow, movement, ofSale, RICE, sale } from '../testing/operations.ts';

/**
 * Every record hangs on the fixed id `order`, and five bags come to ₵160.00. That is why 16_000
 * cents is the full payment throughout the cases below.
 */
const order = () => cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
/**
 * Takes what was paid as a positive number and writes it negative, as a payment lowers what is
 * owed. `more` is spread last, so a case can put another id on the row or cut its tie to the order
 * with `transaction_id: null`.
 */
const paid = (cents: number, more = {}) => rep.push(ledgerRow('payment', -cents, { transaction_id: 'order', ...more }));

/** As a till charges it, and asks for what the cheque is not to pay. */
const paidBesideCheque = async () => {
  // The order is charged 16,000, a cheque is set against 15,000 of it, and the rep takes the other
  // 1,000. The manager marks the cheque as bounced before that payment, and the rep pushes nothing
  // in between. The table expects no news: 1,000 is short of the whole, but it is all that the
  // cheque left open.
  const transaction_id = 'order';
  await order();
  await cashier.push(ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id }));
  const cheque = (status: string) => ({ id: 'cheque', cheque_details: { status } });
  await cashier.push(ledgerRow('cheque', -15_000, cheque('pending')), allocation('cheque', 'order', 15_000));
  await manager.push(ledgerRow('cheque', -15_000, cheque('bounced')));
  await paid(1000);
};

/**
 * Goes through the call for transfers and not through an upload, so this covers movements that the
 * cloud itself writes. Only the destination differs between the two cases that use it.
 */
const transferTo = async (destination_location_id: string) => {
  const keeper = await signInKeeper();
  await keeper.succeed('POST', '/transfers', { destination_location_id, items: [{ product_id: RICE, quantity: 50 }] });
};

/**
 * The sale has to be there before the goods that leave for it. The check on the answer matters:
 * the movement is taken even in the case where the manager then reads of it, so being told does
 * not depend on a refusal.
 */
const take = async (till: TestTill, location_id?: string) => {
  await rep.push(sale('order', 5, LATER));
  expect(await areTaken(till, ofSale('order', -5, { location_id }))).toEqual([true]);
};

/**
 * The minus here is the sign used in texts for people, not the hyphen of the code. The comparison
 * is by exact characters, so a hyphen typed in its place would fail.
 */
const TAKEN_ASIDE = '−5 × Perfumed rice 1 kg at Isolation Depot, for sale #SOLD';

/**
 * Gives the cashier the further role of a stock counter first, as the goods leave isolation.
 * `rowsOf` gets both rows and decides on their order and on changes to them. Both rows must be
 * taken, whatever the manager reads later.
 */
const takeAside = async (rowsOf: (goods: PushedOperation, sold: PushedOperation) => PushedOperation[]) => {
  const owner = await cloud.signIn('abena');
  const role_ids = [roleDefinitionId(DEMO_BUSINESS.id, 'stock_counter')];
  const member = `/stores/${owner.storeId}/staff/${demoMemberId('akosua')}`;
  await owner.succeed('PATCH', `${member}/role`, { role: 'cashier', role_ids });
  await pass(0);
  const goods = ofSale('sold', -5, { location_id: isolationId(owner.storeId) });
  expect(await areTaken(cashier, ...rowsOf(goods, sale('sold', 5)))).toEqual([true, true]);
};

/**
 * Pushes one count under one id twice, the later time first and the earlier one after it. `left`
 * is what goes in between. With 0, a count of 240 means the same at both times. With -5, 240 at
 * the earlier time would leave 235 by the later one, so the two no longer agree and the manager is
 * told. `more` reaches only the second row.
 */
const countTwice = async (left: number, more = {}) => {
  const keeper = await signInKeeper();
  const found = { adjustment_id: 'found', reference_type: 'count' };
  const count = (counted_at: string) => movement(0, { ...found, metadata: { counted_quantity: 240, counted_at } });
  const { payload, ...upload } = count(ago(0));
  await pass(0.1);
  await manager.push(movement(left, { adjustment_type: 'damage' }));
  await pass(0.1);
  await keeper.push(count(ago(0)), { ...upload, payload: { ...payload, ...more } });
};

// Each case has a name, what is sent, and a part of the text that the manager must read, or null
// where there must be no news. The arrays in the cases only put steps in a row: their elements are
// awaited from left to right, so moving one changes what reaches the cloud first.
test.each<[string, () => Promise<unknown>, string | null]>([
  ['all that is due for an order at the door', async () => [await order(), await paid(16_000)], null],
  ['a pesewa for it', async () => [await order(), await paid(1)], 'only ₵0.01 of ₵160.00 taken for order #ORDER'],
  [
    'a part of it from a wallet',
    async () => [await order(), await payByWallet(rep, 10_000, { ...AKUA, sale_id: 'order' })],
    null,
  ],
  ['most of it', async () => [await order(), await paid(12_000)], 'only ₵120.00 of ₵160.00 taken for order #ORDER'],
  [
    "a payment under the id of the order's first one",
    async () => [await order(), await paid(16_000, { id: codCollectCreditIdForSale('order') })],
    null,
  ],
  [
    'a payment, and less of it before as if it had been tried since',
    async () => {
      // Both rows share the id of the record and that of the upload, and differ in the amount. The
      // one for a single pesewa comes first, yet claims nine tries, while the full one claims none
      // of its own. So the count of tries cannot explain why the amount has changed.
      const row = (cents: number) => ledgerRow('payment', -cents, { id: 'paid', created_at: ago(0) });
      await rep.push({ ...row(1), id: 'upload', retry_count: 9 });
      await rep.push({ ...row(16_000), id: 'upload' });
    },
    '₵0.01 in place of ₵160.00',
  ],
  [
    'a payment under the id of its missing goods',
    async () => [await paid(500, { id: codShortSupplyCreditIdForSale('order'), transaction_id: null }), await order()],
    'payment of ₵5.00, under the id of another record',
  ],
  [
    'a sale under the id of its refund',
    async () => [await rep.push(sale(shortRefundIdForSale('order'), 1)), await order()],
    'under the id of another record',
  ],
  [
    'goods set aside under the id of its line',
    async () => {
      // The goods have to be set aside before the order comes, since the case is about an id that
      // is already in use when the line of the order needs it. The other way round it would be the
      // order that had the id first.
      const keeper = await signInKeeper();
      const adjustment_id = packedLineId('order', 'order-line');
      await keeper.push(movement(-3, { adjustment_type: 'damage', adjustment_id }));
      await order();
    },
    'movement of -3 × Perfumed rice 1 kg, under the id of another one',
  ],
  ['what a cheque has left open, which has bounced unheard', paidBesideCheque, null],
  [
    'goods that came in, and fewer of them before under the same id',
    async () => {
      // One bag is saved first, and then 50 come twice in the same push. The list below must hold
      // exactly one entry, so the repeated row must not bring a second message.
      const keeper = await signInKeeper();
      const came = (bags: number) => movement(bags, { adjustment_type: 'received', adjustment_id: 'came' });
      await keeper.push(came(1));
      await keeper.push(came(50), came(50));
    },
    '50 × Perfumed rice 1 kg, which are saved as 1',
  ],
  [
    'goods that came into the shop, and before under the same id into the warehouse',
    async () => {
      // The quantity is 50 both times and only the place differs, so comparing the figures alone
      // would find nothing here.
      const keeper = await signInKeeper();
      const came = (more = {}) => movement(50, { adjustment_type: 'received', adjustment_id: 'came', ...more });
      await keeper.push(came({ location_id: DEMO_BUSINESS.warehouseId }));
      await keeper.push(came());
    },
    '50 × Perfumed rice 1 kg, which are saved as those of another place',
  ],
  [
    'a count, and another figure before under the same id',
    async () => {
      // Both counts change the stock by 0, so the difference is only in `counted_quantity`. After
      // 290 the saved figure of 240 is sent again, which agrees with the record and must add no
      // news of its own.
      const keeper = await signInKeeper();
      const found = (counted_quantity: number) =>
        movement(0, { adjustment_id: 'found', reference_type: 'count', metadata: { counted_quantity } });
      await keeper.push(found(240));
      await keeper.push(found(290), found(240));
    },
    '290 × Perfumed rice 1 kg counted, which are saved as 240',
  ],
  ['goods that go to the warehouse', () => transferTo(DEMO_BUSINESS.warehouseId), null],
  [
    'goods that go into isolation, where nobody counts them',
    () => transferTo(isolationId(manager.storeId)),
    ' from Shop floor to Isolation Depot, 50 × Perfumed rice 1 kg',
  ],
  ['goods of an order that leave the floor', () => take(rep), null],
  ['goods of an order that leave the van of whoever hands them over', () => take(rep, DEMO_BUSINESS.vanId), null],
  [
    'goods of an order that leave the warehouse',
    () => take(rep, DEMO_BUSINESS.warehouseId),
    '−5 × Perfumed rice 1 kg at Oforikrom Store, for sale #ORDER',
  ],
  [
    'goods of a sale that leave isolation, as a cashier says who may count stock',
    () => takeAside((goods, sold) => [sold, goods]),
    TAKEN_ASIDE,
  ],
  [
    'the same as if it had been voided',
    () => takeAside((goods, sold) => [sold, { ...goods, payload: { ...goods.payload, reference_type: 'void' } }]),
    TAKEN_ASIDE,
  ],
  ['a count, and before that as of a later time', () => countTwice(0), null],
  [
    'a count from Review, and before that as of another time',
    () => countTwice(-5, { conflict_resolution: 'client_wins' }),
    null,
  ],
  [
    'a count, and before that as of a time when goods had left',
    () => countTwice(-5),
    '240 × Perfumed rice 1 kg counted, which are saved as 240 at another time',
  ],
  ...['found', 'beside'].map((id): [string, () => Promise<unknown>, string] => [
    `a count, and before as taken three hours later, ${id === 'found' ? 'by the same upload' : 'by another one'}`,
    async () => {
      // The count names the moment before the four hours pass. A clock said to be three hours
      // behind moves it to three hours later, which is still an hour ago and so not in the future.
      // The true row then follows twice under the upload id `found`, which is either the id of the
      // first push or another one.
      const keeper = await signInKeeper();
      const metadata = { counted_quantity: 240, counted_at: ago(0) };
      const found = movement(0, { adjustment_id: 'found', reference_type: 'count', metadata });
      await pass(4);
      await keeper.push({ ...found, id, clock_ahead_ms: -3 * HOUR_MS });
      await keeper.push({ ...found, id: 'found' }, { ...found, id: 'found' });
    },
    'count of the stock: 240 × Perfumed rice 1 kg, sent before as done at another time',
  ]),
])('%s', async (_, send, told) => {
  // News may be kept for a while and is told after an upload, so an hour passes and the cashier
  // then pushes nothing at all, just to set that off. The whole list is compared: one message
  // where a text is expected, and an empty list for null.
  await send();
  await pass(1);
  await cashier.push();
  expect(await readBy(manager, 'made_up')).toEqual(told ? [expect.stringContaining(told)] : []);
});

// The payment names no order, so until its share arrives the goods look unpaid. With 0 hours
// between them nobody is told. After an hour the manager has read of ₵160.00, also where the visit
// comes shortly before the share. None of this may count as made up.
test.each([
  ['as it is taken', 0, undefined, []],
  ['later, as after an upload that broke off', 1, undefined, ['₵160.00 of order #ORDER']],
  ['later, once its visit has come', 1, 'visit', ['₵160.00 of order #ORDER']],
])('a share of a payment for an order at the door that comes %s', async (_, hours, visit_id, told) => {
  // `transaction_id: null` overrides the tie that `paid` sets by itself, which leaves the
  // allocation at the end as the only link to the order. The visit is named by the payment at once
  // but pushed only after the wait.
  await order();
  await paid(16_000, { id: 'paid', transaction_id: null, visit_id });
  await pass(hours);
  if (visit_id) await rep.push(visit(visit_id));
  await rep.push(allocation('paid', 'order', 16_000));
  expect(await readBy(manager, 'unpaid_goods')).toEqual(told.map((line) => expect.stringContaining(line)));
  expect(await readBy(manager, 'made_up')).toEqual([]);
});
