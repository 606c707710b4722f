/*
 * Checks that stock, money and the customer's account still agree after a sale is returned,
 * refunded, voided, cancelled or changed, both on this device and once the cloud has had its say.
 * The usual path is sell, then takeBack or a service call, then sync, then figures, which gives
 * the floor stock as a difference and the balance as it stands: above zero the customer owes,
 * below zero he holds store credit. The shared customerId and opening are set anew before each
 * test. Where till and cloud must disagree, a test goes offline, deletes a local row or writes to
 * the cloud directly, and that has to come before the sync that brings the two together.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import * as alerts from '#platform/alerts.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { getIsolationLocationId } from '#services/inventory/locations.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { onSaleUpdate } from '#services/sync/events/sale-events.ts';
import { importRescuePack } from '#services/sync/rescue/import-pack.ts';
import { buildRescuePack } from '#services/sync/rescue/pack.ts';
import { sendReviewedAgain } from '#services/sync/review/decisions.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { readBalance, readOutletStock } from '#tests/stocked-outlet.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { backUp } from '../../../../cloud/testing/backup.ts';
import { sale, voided } from '../../../../cloud/testing/operations.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireReturns } from '../../../start/returns.ts';
import {
  bookingEditErrorMessage,
  computeRepBookingEditTotals,
  isEditablePosOrder,
} from '../booking-edit/booking-rules.ts';
import { loadRepBookingEditContext, saveRepBookingEdit } from '../booking-edit/booking-service.ts';
import { cancelUnpaidOrder, loadOrderCancelMoneyPreview } from '../cancellation/cancel-order.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { settleOutstandingSalePayment } from '../fulfillment/settlement.ts';
import { writeSaleTransition } from '../fulfillment/stages/transition.ts';
import { commitShortPick } from '../fulfillment/stock/short-pick.ts';
import { OtherMoneyBack } from '../money-back/other-money-back.ts';
import { decideWaitingRefund, listWaitingRefunds } from '../money-back/waiting-refunds.ts';
import { loadOutletTax } from '../outlet-tax.ts';
import { listStoreCommerceReconciliationIssues } from '../payments/online/reconciliation-issues.ts';
import { paymentService } from '../payments/payment-service.ts';
import { salesService } from '../records/sales-service.ts';
import { compensateRejectedReturn } from './compensate.ts';
import { quoteReturn, type ReturnCondition, type ReturnQuote } from './quote.ts';
import { returnItems } from './return-items.ts';
import { listMissingReplacements } from './return-stock.ts';
import { loadReturnableSale, loadSaleToReturn, quoteBasisOf } from './returned-so-far.ts';

/**
 * After newDevice the same db and helpers read the new device, so a second figures() shows what
 * the cloud passes on, not what this till had worked out for itself.
 */
const { db, cloud, storeId, sync, setOnline, newDevice } = useSyncedDevice();
const RICE = demoProductId('NP-101');
const cashierId = DEMO_PEOPLE.abena.id;
const chequeDetails = { chequeNumber: '001', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };
let customerId: string;
let opening: number;

// Several tests replace showInfo and count its calls; without this a spy would carry over into the
// next test.
afterEach(() => vi.restoreAllMocks());

beforeEach(async () => {
  wireReturns();
  // A named customer who starts at zero, so that figures can give the balance as it is, with
  // nothing to subtract. The default customer is left out because store credit needs a named one.
  customerId = (await db.first<{ id: string }>(
    'SELECT id FROM customers WHERE NOT is_default AND credit_balance_cents = 0',
  ))!.id;
  // The stock at the start belongs to the demo data, so the tests compare against it and do not
  // rely on its number.
  opening = await readOutletStock(db, storeId, RICE);
});

/** How the floor and the account stand against the morning. */
const figures = async () => [
  (await readOutletStock(db, storeId, RICE)) - opening,
  (await getRow('customers', customerId))?.credit_balance_cents,
];

/** Five for 10000. */
async function sell(method: PaymentMethodId = 'cash', amount = 10000, more: JsonRecord = {}): Promise<string> {
  // The id is made here because the sale and its own transaction both go by it: later tests look
  // up saleId in sales and in transactions.
  const saleId = crypto.randomUUID();
  const cartItems = [
    { product_id: RICE, product_name: 'Rice', quantity: 5, unit_price_cents: 2000, subtotal_cents: 10000 },
  ];
  const sale = { store_id: storeId, cashier_id: cashierId, customer_id: customerId, cartItems };
  // With recordTenderRemainder the charge is approved in the cloud first, so the sale carries a
  // payment reference that a later refund can refer to. Other sales carry none.
  const payment_ref = more.recordTenderRemainder ? await cloud.approveCharge(method, amount) : undefined;
  // What the caller gives comes last and wins: customer_id: null makes a sale without a customer,
  // and the coupon test puts in its own cartItems, tax and total. An amount below the total leaves
  // the rest on the account, so 6000 of 10000 leaves 4000 owed.
  const metadata = { ...sale, subtotal_cents: 10000, tax_cents: 0, total_cents: 10000, payment_ref, ...more };
  const result = await paymentService.processPayment(
    loosePayment({ saleId, method, amount, currency: 'GHS', metadata }),
  );
  // A sale that fails stops the test here, before its missing stock or money could be taken for a
  // fault in the return.
  expect(result).toMatchObject({ success: true });
  return saleId;
}

async function takeBack(saleId: string, returnQuantity: number, refundMethod: string, condition?: ReturnCondition) {
  // The id given to returnItems becomes the id of the return's transaction, which is how the tests
  // find that row again here and in the cloud.
  const id = crypto.randomUUID();
  // Takes back from the first line alone, which is enough because sell books a single line.
  // Without a condition the goods count as fit for the shelf and go back to the floor.
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity, condition }];
  await returnItems({ id, storeId, saleId, cashierId, items, refundMethod, reason: 'Other' });
  return id;
}

test('a sale comes back in parts, never more than was sold, and another device sees the same', async () => {
  const saleId = await sell();
  const cash = await takeBack(saleId, 2, 'cash');
  // Money that goes out is booked below zero: two pieces at 2000 make -4000.
  expect(await getRow('transactions', cash)).toMatchObject({ payment_method: 'cash', total_cents: -4000 });
  await takeBack(saleId, 1, 'store_credit', 'damaged');
  // Two and one are back already, so 5 - 3 leaves 2, and asking for 3 must be refused without
  // changing anything.
  await expect(takeBack(saleId, 3, 'cash')).rejects.toThrow('Cannot return 3 of Rice: only 2 remaining');
  await takeBack(saleId, 2, 'replacement', 'expired');
  // Five sold is -5. Two good ones come back, -3; the damaged one stays off the floor, still -3;
  // for the two expired ones two fresh ones go out, -5. The account holds only the one piece paid
  // in store credit, -2000.
  expect(await figures()).toEqual([-5, -2000]);
  expect(await getRow('sales', saleId)).toMatchObject({
    buyer_payment_status: 'refunded',
    lifecycle_status: 'returned',
  });
  await sync();
  await newDevice();
  expect(await figures()).toEqual([-5, -2000]);
  // The limit has to hold on a device that made none of the returns itself and knows them from the
  // cloud.
  await expect(takeBack(saleId, 1, 'cash')).rejects.toThrow('only 0 remaining');
});

test('money that goes back by another way than was shown is asked about again', async () => {
  const saleId = await sell('on_account');
  // Two of five are worth 4000. While the sale is unpaid that comes off the debt of 10000 and
  // leaves 6000, which are the figures passed as shown further down.
  const items = [{ itemId: (await loadReturnableSale(storeId, saleId))?.items[0]?.id, returnQuantity: 2 }];
  const record = (shown: Pick<ReturnQuote, 'back' | 'owesCents'>) =>
    returnItems({ storeId, saleId, cashierId, items, reason: 'Other', refundMethod: 'original', shown });
  const back = { cash: 0, card: 0, mobile_money: 0, cheque: 0, store_credit: 0, owed: 4000 };
  // The debt is paid between showing and recording, so nothing is owed any more and the 4000 would
  // have to be handed out instead.
  await settleOutstandingSalePayment({ saleId, storeId });
  // The error is caught as a value because it carries the new quote, which the next step needs.
  const refusal = await record({ back, owesCents: 6000 }).catch((error) => error);
  expect(refusal).toBeInstanceOf(OtherMoneyBack);
  expect(refusal.quote.back.owed).toBe(0);
  // Passing the quote from the refusal stands for a person who has seen the new figures and
  // agreed; nothing has changed since, so the return goes through.
  expect(await record(refusal.quote)).toMatchObject({ totalRefundCents: 4000 });
});

test('while its return is unsent, neither an event nor a download makes a sale paid again', async () => {
  const saleId = await sell();
  await sync();
  // Kept from before the return, so that the event below can bring back the paid state exactly as
  // the cloud still has it.
  const inCloud = await getRow('sales', saleId);
  setOnline(false);
  await takeBack(saleId, 5, 'cash');
  // Entries parked for review are not sent by the next sync. The return therefore stays unsent
  // though the device is online again, which is the state this test is about.
  await db.run(
    `UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review' WHERE synced_at IS NULL`,
  );
  setOnline(true);
  await triggerForegroundSync();
  // The high version makes the event look newer than the local row, so its age cannot be the
  // reason for setting it aside. What protects the row is the return still waiting in the queue.
  await onSaleUpdate({ id: saleId, changes: { ...inCloud, version: 9 } });
  expect(await getRow('sales', saleId)).toMatchObject({ lifecycle_status: 'returned' });
  // A forced download is the other way in which the cloud's older state could overwrite the sale,
  // so it is tried as well.
  await downloadAndBootstrapStore(storeId, { force: true });
  expect(await getRow('sales', saleId)).toMatchObject({ lifecycle_status: 'returned' });
  expect(await getRow('transactions', saleId)).toMatchObject({ payment_status: 'refunded' });
});

test('a return that cannot be finished leaves nothing behind', async () => {
  // Without a customer there is no account to put store credit on, and the return must fail as a
  // whole.
  const saleId = await sell('cash', 10000, { customer_id: null });
  await sync();
  await expect(takeBack(saleId, 2, 'store_credit')).rejects.toThrow('named customer');
  // The -5 is the sale itself. Had the goods been booked in before the refusal, this would be -3.
  expect(await figures()).toEqual([-5, 0]);
  // Nothing may be left in the queue either, or half a return would reach the cloud with the next
  // sync.
  expect(await db.all("SELECT 1 FROM sync_queue WHERE sync_status <> 'synced'")).toEqual([]);
});

test.each([
  ['cash', 1],
  ['store_credit', 0],
  ['replacement', 0],
])('a %s return that the cloud refuses is undone, once; paid cash is reported', async (method, notices) => {
  const told = vi.spyOn(alerts, 'showInfo').mockImplementation(() => {});
  const saleId = await sell();
  // Four of five go back and the cloud knows it, so it has one piece left to accept.
  const first = await takeBack(saleId, 4, 'cash');
  await sync();
  // As on a till that has not heard of the first return.
  await db.run('DELETE FROM transactions WHERE id = ?', [first]);
  // With the first return forgotten the till still sees five pieces and allows three. The cloud
  // counts 4 + 3 = 7 against 5 and refuses. A replacement is tried with damaged goods, so that its
  // undoing has to reverse more than the floor.
  const refused = await takeBack(saleId, 3, method, method === 'replacement' ? 'damaged' : 'sellable');
  await triggerForegroundSync();
  await sync();
  // The refusal has already been undone by the syncs. Calling it once more by hand must change
  // nothing, or stock and credit would be reversed twice.
  await compensateRejectedReturn(refused);
  expect(await getRow('transactions', refused)).toMatchObject({ notes: 'Return: Other [rejected: OVER_RETURN]' });
  // Cash has already left the drawer and no booking can fetch it back, so a person is told, once.
  // Store credit and replacements are reversed without a notice.
  expect(told).toHaveBeenCalledTimes(notices);
  // Five sold and the four of the first return back make -1. The refused three have left no trace,
  // neither on the floor nor on the account.
  expect(await figures()).toEqual([-1, 0]);
  await newDevice();
  expect(await figures()).toEqual([-1, 0]);
});

test('a refused return keeps no store credit that the cloud has taken unheard, and then had no time for', async () => {
  const saleId = await sell();
  const first = await takeBack(saleId, 4, 'cash');
  await sync();
  await db.run('DELETE FROM transactions WHERE id = ?', [first]);
  await takeBack(saleId, 3, 'store_credit');
  const push = { path: '/sync/push' };
  // The cloud carries out this push but its answer is lost, so the till cannot know that the store
  // credit of 6000 was taken and must still get it back out.
  await cloud.addRule({ when: push, do: { drop: 'after' } });
  await triggerForegroundSync();
  const isBusy = { result: { success: false, error: 'Busy' } };
  // On the next attempt the credit entry alone is turned away as busy, so the return is refused
  // before the till has heard what became of its credit.
  await cloud.addRule({ when: { ...push, entity_type: 'credit_transactions' }, do: isBusy });
  await triggerForegroundSync();
  await sync();
  await newDevice();
  // Read on a new device, so the zero shows that the cloud itself holds no leftover credit.
  expect(await figures()).toEqual([-1, 0]);
});

test('the store credit of a refused return waits in Review, though the void that takes it back does not', async () => {
  const saleId = await sell();
  const first = await takeBack(saleId, 4, 'cash');
  await sync();
  await db.run('DELETE FROM transactions WHERE id = ?', [first]);
  // Offline, so that the return and the void are both in the queue before the cloud judges either
  // of them.
  setOnline(false);
  const refused = await takeBack(saleId, 3, 'store_credit');
  await voidSaleWithAccount(saleId);
  const isOdd = { result: { success: false, error: 'Please check this.', needs_review: true } };
  // The credit entry goes by the id of its return, so the rule can hold back this one entry and
  // let the void's own entries through.
  await cloud.addRule({
    when: { path: '/sync/push', entity_id: refused, entity_type: 'credit_transactions' },
    do: isOdd,
  });
  setOnline(true);
  await triggerForegroundSync();
  // The return is refused and cancelled while its credit still waits for a decision; the two must
  // not depend on each other.
  expect(await getRow('transactions', refused)).toMatchObject({ payment_status: 'cancelled' });
  // Sends everything still open once more, as a person would from Review. By then the void has
  // already taken the credit back, so it may not count a second time.
  await sendReviewedAgain((await listOpenQueueItems()).map(({ id }) => id));
  await sync();
  // All five are back through the void, not more, although the till had counted on three pieces
  // that the cloud never accepted.
  expect(await figures()).toEqual([0, 0]);
});

test('a return that a void has overtaken since the cloud was set back gives no store credit', async () => {
  const saleId = await sell();
  await sync();
  const colleague = await cloud.signIn('kwabena');
  // Taken after the sale has arrived but before the return, so that setting the cloud back keeps
  // the sale and forgets the return. The call gives back the function that does it.
  const setBack = backUp(cloud.cloud);
  await takeBack(saleId, 3, 'store_credit');
  await sync();
  const undoing = sale(saleId, 5, { total_cents: 10000, ...voided(nowIso(), { cash: 10000 }) });
  // The void comes from a colleague and calls all 10000 cash; the store credit of 6000 given by
  // this till for three pieces has to be taken back by the cloud.
  await colleague.push(undoing);
  await sync();
  expect((await figures())[1]).toBe(0);
  setBack();
  // After the setback the void arrives first and the return second, the reverse of before. The
  // return then finds a sale that is already voided and must not give its 6000 again.
  await colleague.push(undoing);
  await sync();
  expect((await figures())[1]).toBe(0);
});

test('damaged goods leave the depot once, though a repair took the depot and a backup brings the return again', async () => {
  const depotId = (await getIsolationLocationId(storeId))!;
  // Read before anything is sold, since the test ends by comparing the depot with this number.
  const isolated = await readBalance(db, RICE, depotId);
  const saleId = await sell();
  const first = await takeBack(saleId, 4, 'cash');
  await sync();
  await db.run('DELETE FROM transactions WHERE id = ?', [first]);
  setOnline(false);
  // The three damaged pieces go into the depot and three fresh ones leave the floor, so a refusal
  // has to put both places right.
  const refused = await takeBack(saleId, 3, 'replacement', 'damaged');
  // The pack is made while the return is still unsent, so it brings back a return that the cloud
  // will refuse once more.
  const pack = await buildRescuePack(storeId);
  // The repair removes the adjustments and the depot itself, so the undoing cannot rely on finding
  // its own stock entries on this device.
  await db.run('DELETE FROM inventory_adjustments');
  await db.run('DELETE FROM inventory_locations');
  setOnline(true);
  await triggerForegroundSync();
  expect(await getRow('transactions', refused)).toMatchObject({ payment_status: 'cancelled' });
  await sync();

  await newDevice();
  // Brings the same return in again on a device that never made it. Its goods have left the depot
  // once already and may not be subtracted a second time.
  await importRescuePack(pack, storeId);
  await triggerForegroundSync();
  await sync();
  expect(await getRow('transactions', refused)).toMatchObject({ payment_status: 'cancelled' });
  await newDevice();
  expect(await figures()).toEqual([-1, 0]);
  // A depot below this number would mean that the damaged goods were taken out twice, one above it
  // that they are still there.
  expect(await readBalance(db, RICE, depotId)).toBe(isolated);
});

test.each<[PaymentMethodId, number, JsonRecord]>([
  ['cash', 12000, { changeToCredit: true, newCredit: 2000 }],
  ['cash', 6000, {}],
  ['on_account', 10000, {}],
  ['cod', 10000, {}],
  ['cheque', 10000, { chequeDetails }],
])('a void of %s, %i paid, leaves stock and account as they were', async (method, amount, more) => {
  const saleId = await sell(method, amount, more);
  // Each row has to move the account first, or the zero at the end would prove nothing. Paying
  // 12000 with the change kept as credit gives -2000, paying 6000 gives 4000 owed.
  expect((await figures())[1]).not.toBe(0);
  await voidSaleWithAccount(saleId);
  // The second void is refused before it books anything; the figures below would show a double
  // one.
  await expect(voidSaleWithAccount(saleId)).rejects.toThrow('already voided');
  await sync();
  expect(await figures()).toEqual([0, 0]);
});

test('goods bought with a coupon fetch what was paid for them, tax too', async () => {
  const rice = { product_id: RICE, product_name: 'Rice', quantity: 5, unit_price_cents: 2000, subtotal_cents: 10000 };
  // Each tax of the sale is rounded by itself, so together they are not quite nine tenths of the line's.
  const cartItems = [{ ...rice, tax_cents: 1667 }];
  // The coupon takes 1000 off 10000, and 7499 + 1501 make the 9000 paid. Nine tenths of the line's
  // 1667 would be 1500.3, so the sale's own tax of 1501 differs from what the line suggests.
  const charge = { subtotal_cents: 7499, tax_cents: 1501, total_cents: 9000, coupon_discount_cents: 1000 };
  const saleId = await sell('cash', 9000, { ...charge, cartItems });
  const back = async (quantity: number) => getRow('transactions', await takeBack(saleId, quantity, 'cash'));
  // Four fifths of 9000 are 7200, and four fifths of 1501 are 1200.8, rounded to 1201. Worked out
  // from the line's tax it would be 1200.
  expect(await back(4)).toMatchObject({ total_cents: -7200, tax_cents: -1201 });
  // The last piece gets what is left, 9000 - 7200 and 1501 - 1201, so that all the parts together
  // give back exactly what was paid.
  expect(await back(1)).toMatchObject({ total_cents: -1800, tax_cents: -300 });
});

test.each([
  ['card', 'card', 'pending'],
  ['mobile_money', 'finance_review', 'finance_review'],
] as const)('a %s sale is never refunded from the drawer unasked', async (method, refundMethod, refundStatus) => {
  const saleId = await sell(method, 10000, { recordTenderRemainder: true });
  await sync();
  // Cash is asked for on purpose. The return is accepted but booked under the method in the table,
  // so the drawer is not charged.
  const id = await takeBack(saleId, 2, 'cash');
  await sync();
  expect(await cloud.row('transactions', id)).toMatchObject({ total_cents: -4000, payment_method: refundMethod });
  expect(asRecord((await getRow('transactions', id))?.metadata)).toMatchObject({ refundStatus });
  expect(await getRow('sales', saleId)).toMatchObject({ buyer_payment_status: 'partially_refunded' });
  // The two pieces are on the shelf at once, -5 + 2, while the money is still pending or with
  // finance.
  expect(await figures()).toEqual([-3, 0]);
});

test.each(['cash', 'card', 'mobile_money', 'on_account'] as const)(
  'what store credit paid for goes back there, though the sale says %s',
  async (method) => {
    // A negative entry gives the customer 10000 of store credit. The sale uses all of it, so the
    // balance is back at zero before the return.
    await recordCreditTransaction(customerId, storeId, -10000, 'payment');
    // Card and mobile money sales carry this extra mark to say that credit settled them; the other
    // two methods do without it. For cash the amount is 0, as no coin was handed over.
    const covered = method === 'card' || method === 'mobile_money' ? { settleWithStoreCredit: true } : {};
    const amount = method === 'cash' ? 0 : 10000;
    const saleId = await sell(method, amount, { applyStoreCredit: true, creditApplied: 10000, ...covered });
    await sync();
    const id = await takeBack(saleId, 2, 'cash');
    await sync();
    expect(await cloud.row('transactions', id)).toMatchObject({ total_cents: -4000, payment_method: 'store_credit' });
    // Two pieces at 2000 go back to the credit they came from, 0 - 4000, whatever method the sale
    // names and although cash was asked for.
    expect(await figures()).toEqual([-3, -4000]);
  },
);

test.each([
  ['part of it is paid', 4000, 4, 2000],
  ['it is paid in full', 10000, 1, 2000],
])('wallet money on an account goes back by wallet until it is paid out: %s', async (_what, cents, quantity, back) => {
  const saleId = await sell('on_account');
  await sync();
  await cloud.configure({ wallet_outcomes: true });
  const owner = await cloud.signIn('abena');
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: cents, customer_id: customerId };
  // The number is verified first, because the payment below has to carry the proof that this call
  // returns.
  const { registration_proof } = await owner.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  await owner.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
  // The payment was made in the cloud, so the till must hear of it before the quote; otherwise the
  // sale would still look wholly unpaid.
  await sync();
  const held = async () =>
    (await owner.succeed('GET', '/payments/collect-escrow')).payments.filter(
      (payment: JsonRecord) => payment.customer_id === customerId,
    );
  const { sale, money } = (await loadSaleToReturn(storeId, saleId))!;
  const quote = () =>
    quoteReturn({
      ...quoteBasisOf(sale, money),
      requestedItems: [{ itemId: sale.items[0]!.id, returnQuantity: quantity }],
    });
  // In the first row 4000 is paid and 6000 owed. Four pieces are worth 8000: 6000 clears the debt
  // and 2000 goes back by wallet. In the second row nothing is owed, so the whole 2000 for one
  // piece goes back.
  expect(quote()).toMatchObject({
    back: { mobile_money: back },
    tender: { method: 'mobile_money', status: 'pending' },
  });
  const sent = await takeBack(saleId, quantity, 'original');
  await sync();
  expect(await cloud.row('transactions', sent)).toMatchObject({ payment_method: 'mobile_money' });
  // What has gone back is not paid out as well.
  const [payment] = await held();
  // The held payment shrinks by what was returned: 4000 - 2000 leaves 2000, and 10000 - 2000
  // leaves 8000.
  expect(payment).toMatchObject({ amount_cents: cents - back, payout_status: 'held' });
  // The payout is tried only with the sale that is paid in full.
  if (quantity > 1) return;
  await owner.succeed('POST', `/payments/refs/${payment.payment_ref}/payout`, {});
  // The money has now been paid out, so there is nothing held to return from, and the refund goes
  // to finance for a decision.
  const late = await takeBack(saleId, 1, 'original');
  await sync();
  expect(await cloud.row('transactions', late)).toMatchObject({ payment_method: 'finance_review' });
});

test('a refund that the provider declines waits for a person, and is paid in cash once', async () => {
  await cloud.configure({ provider_refunds: false });
  const id = await takeBack(await sell('card', 10000, { recordTenderRemainder: true }), 2, 'original');
  await triggerForegroundSync();
  // The declined refund keeps its own id and amount in the list, so the decision below changes
  // that same return and makes no new one.
  expect(await listWaitingRefunds(storeId)).toMatchObject([{ id, cents: 4000 }]);
  await decideWaitingRefund(storeId, id, 'cash');
  // A second decision has to fail, or 4000 would leave the drawer twice.
  await expect(decideWaitingRefund(storeId, id, 'cash')).rejects.toThrow('no longer waiting');
  await sync();
  expect(await cloud.row('transactions', id)).toMatchObject({ payment_method: 'cash', total_cents: -4000 });
  // The goods came back with the return, and the choice of cash touches neither stock nor account:
  // -5 + 2 and zero.
  expect(await figures()).toEqual([-3, 0]);
});

test.each([true, false])('a void takes back the store credit of a return (heard of it: %s)', async (hasHeard) => {
  const saleId = await sell();
  const id = await takeBack(saleId, 2, 'store_credit');
  await sync();
  // Takes the return away from this till alone. The cloud still knows of two pieces back and 4000
  // of credit given.
  if (!hasHeard) await db.run('DELETE FROM transactions WHERE id = ?', [id]);
  await voidSaleWithAccount(saleId);
  // A till that has not heard of the return cannot take its credit back yet, so its figures are
  // right only after the sync below.
  if (hasHeard) expect(await figures()).toEqual([0, 0]);
  await sync();
  expect(await figures()).toEqual([0, 0]);
});

test('an order that was delivered meanwhile does not stay cancelled, and the till says so', async () => {
  const told = vi.spyOn(alerts, 'showInfo').mockImplementation(() => {});
  const saleId = await sell('cash', 10000, { fulfillmentMode: 'deliver_later' });
  await sync();
  // Goes straight to the cloud, so the till still believes that the order is undelivered when it
  // cancels.
  await apiClient.patch(`/orders/${saleId}/status`, { store_id: storeId, fulfillment_status: 'delivered' });
  await cancelUnpaidOrder({ saleId, storeId, reason: 'Moved away', marketplace: false, online: true });
  await triggerForegroundSync();
  await sync();
  expect(await getRow('sales', saleId)).toMatchObject({
    lifecycle_status: 'completed',
    fulfillment_status: 'delivered',
  });
  // One notice in all: its title says the order was not cancelled, its message gives the delivery
  // as the cause.
  expect(told).toHaveBeenCalledExactlyOnceWith(
    expect.stringContaining('not cancelled'),
    expect.stringContaining('delivered'),
  );
  // Cancelling a paid order turns its 10000 into store credit. That has to go again when the
  // cancellation does not stand.
  expect((await figures())[1]).toBe(0);
});

test('a paid booking that grows is taxed anew, and its rise, paid by card, leaves the account and is no cash', async () => {
  const orderId = await sell('cash', 10000, { fulfillmentMode: 'deliver_later', notes: 'Blue gate' });
  await sync();
  const { items } = await loadRepBookingEditContext(storeId, orderId);
  const raised = [{ id: items[0]!.id, quantity: 6 }];
  // The rise needs the customer's consent, and booked says which lines the change was based on, so
  // that a change by somebody else in between can be noticed.
  const { totals } = await saveRepBookingEdit({
    storeId,
    orderId,
    booked: items,
    items: raised,
    customerConfirmed: true,
  });
  const lines = [{ quantity: 6, unitPriceCents: 2000, taxExempt: items[0]!.tax_exempt }];
  const shown = computeRepBookingEditTotals({ lines, taxConfig: await loadOutletTax(storeId), fixedCents: 0 });
  // The order was sold with no tax at all. Were the outlet's tax zero too, the comparison below
  // would hold even if nothing had been taxed anew.
  expect(shown.taxCents).toBeGreaterThan(0);
  expect(totals).toMatchObject({ tax_cents: shown.taxCents, total_cents: 12000 });
  await sync();
  // Six pieces cost 12000 and 10000 is paid, so 2000 is owed. The floor is untouched, because an
  // order to be delivered later takes its goods when it is packed.
  expect(await figures()).toEqual([0, 2000]);

  const paid = await settleOutstandingSalePayment({ saleId: orderId, storeId, collectType: 'card' });
  expect(paid.creditTransaction).toMatchObject({ amount_cents: -2000, notes: 'Paid by card' });
  await sync();
  await newDevice();
  const sale = await getRow('sales', orderId);
  expect(sale).toMatchObject({ buyer_payment_status: 'paid', tax_cents: shown.taxCents, notes: 'Blue gate' });
  // The amount paid by card is noted on the sale, so that it is not counted as cash, and it has to
  // survive the way through the cloud to a new device.
  expect(asRecord(sale?.source).card_paid_cents).toBe(2000);
  expect(await figures()).toEqual([0, 0]);
});

test('the rest of a deposit is taken once, and an uncleared cheque is not taken again in cash', async () => {
  const deposit = await sell('cash', 6000, { fulfillmentMode: 'deliver_later' });
  const settle = (saleId: string) => settleOutstandingSalePayment({ saleId, storeId });
  // Of 10000 there is 6000 paid, so 4000 is due. A second call finds the sale paid and must not
  // take it again.
  expect(await settle(deposit)).toMatchObject({ amountCents: 4000, fullySettled: true });
  await expect(settle(deposit)).rejects.toThrow('already marked as paid');
  await sync();
  expect(await getRow('sales', deposit)).toMatchObject({ buyer_payment_status: 'paid' });
  expect(await figures()).toEqual([0, 0]);
  const byCheque = await sell('cheque', 10000, { fulfillmentMode: 'deliver_later', chequeDetails });
  // The cheque may still be honoured, so taking cash now could have the customer pay twice.
  await expect(settle(byCheque)).rejects.toThrow("hasn't cleared");
});

test('a void after returns gives back only what is still out', async () => {
  const saleId = await sell();
  await takeBack(saleId, 1, 'cash');
  await takeBack(saleId, 2, 'replacement');
  // One piece was refunded with 2000 and two were exchanged without money, so 8000 of the 10000 is
  // left to give back.
  expect(await voidSaleWithAccount(saleId)).toMatchObject({ refundedCents: 2000, back: { cash: 8000 } });
  // Before the void the floor is at -4: five sold, one returned, two in and two out again by the
  // exchange. The void therefore adds four pieces, not five.
  expect(await figures()).toEqual([0, 0]);
  await sync();
  expect(await figures()).toEqual([0, 0]);
});

test.each<[string, PaymentMethodId, (saleId: string) => Promise<unknown>]>([
  ['is voided', 'cash', voidSaleWithAccount],
  ['comes back', 'cash', (saleId) => takeBack(saleId, 5, 'cash')],
  ['is paid for', 'cod', (saleId) => settleOutstandingSalePayment({ saleId, storeId })],
])("the debt of a sale that %s goes off the account of a customer this till doesn't know yet", async (_, ...rest) => {
  const [method, settle] = rest;
  const saleId = await sell(method, 6000);
  await sync();
  // The sale is known but its customer is not, so there is no local balance to change. The booking
  // has to reach the account by way of the cloud.
  await db.run('DELETE FROM customers WHERE id = ?', [customerId]);
  await settle(saleId);
  await sync();
  // Would be undefined if the customer were still missing here, so the zero also shows that the
  // sync has brought the row back.
  expect((await figures())[1]).toBe(0);
  expect(await cloud.row('customers', customerId)).toMatchObject({ credit_balance_cents: 0 });
});

test('a packed order is cancelled offline; its goods come back and its money becomes store credit', async () => {
  const saleId = await sell('cash', 10000, { fulfillmentMode: 'deliver_later' });
  // Packing takes the five pieces off the floor, so this cancellation has stock to put back.
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'packed', push: { kind: 'outbox' } });
  await sync();
  setOnline(false);
  const cancel = { saleId, storeId, reason: ' Moved away ', marketplace: false, online: false };
  // The reason is measured without the spaces around it: " no " has four characters but counts as
  // two.
  await expect(cancelUnpaidOrder({ ...cancel, reason: ' no ' })).rejects.toThrow('at least 3');
  // A marketplace order cannot be cancelled offline, so this is refused before anything is booked
  // and the order stays open for the steps that follow.
  await expect(cancelUnpaidOrder({ ...cancel, marketplace: true })).rejects.toThrow('Connect to cancel');
  expect(await loadOrderCancelMoneyPreview(saleId)).toMatchObject({ storeCreditCents: 10000 });
  expect(await cancelUnpaidOrder(cancel)).toEqual({
    alreadyCancelled: false,
    queued: true,
    waitingForConnection: true,
  });
  // The cancellation counts on this till before it is sent; a void on top would bring goods and
  // money back twice.
  await expect(voidSaleWithAccount(saleId)).rejects.toThrow('cancelled');
  setOnline(true);
  await sync();
  expect(await figures()).toEqual([0, -10000]);
  // A repeated cancel answers that it was done already and does not fail, so it can be tried again
  // without harm.
  expect(await cancelUnpaidOrder({ ...cancel, marketplace: true, online: true })).toMatchObject({
    alreadyCancelled: true,
  });
});

test('cancelling an order on account that was paid since promises store credit, not a cleared debt', async () => {
  const saleId = await sell('on_account', 10000, { fulfillmentMode: 'deliver_later' });
  const preview = () => loadOrderCancelMoneyPreview(saleId);
  expect(await preview()).toMatchObject({ owedClearedCents: 10000, storeCreditCents: 0 });
  await settleOutstandingSalePayment({ saleId, storeId });
  // Once the 10000 has been paid there is no debt left to clear. The preview has to follow the
  // sale as it is now, not the way it was sold.
  expect(await preview()).toMatchObject({ owedClearedCents: 0, storeCreditCents: 10000 });
  await cancelUnpaidOrder({ saleId, storeId, reason: 'Moved away', marketplace: false, online: true });
  await sync();
  expect(await figures()).toEqual([0, -10000]);
});

test('whoever is paid for an order that another till has cancelled, or hands it over, learns of it once', async () => {
  wireAllocations();
  const told = vi.spyOn(alerts, 'showInfo').mockImplementation(() => {});
  const saleId = await sell('on_account', 10000, { fulfillmentMode: 'deliver_later' });
  await sync();
  // The other till's cancel goes straight to the cloud, and no sync follows until the order has
  // been paid for and handed over here.
  await apiClient.post(`/orders/${saleId}/cancel`, { store_id: storeId, reason: 'Moved away' });
  await settleOutstandingSalePayment({ saleId, storeId });
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'delivered', push: { kind: 'outbox' } });
  await sync();
  // Compares the whole list of titles, so a second notice, one for the payment and one for the
  // delivery, would fail.
  expect(told.mock.calls.map(([title]) => title)).toEqual([expect.stringContaining('was cancelled at another till')]);
  // The debt of 10000 is cleared by the cancellation, and the 10000 taken here afterwards becomes
  // store credit.
  expect(await figures()).toEqual([0, -10000]);
});

test('whoever packs an order that another till has cancelled is told to put its goods back', async () => {
  const told = vi.spyOn(alerts, 'showInfo').mockImplementation(() => {});
  const saleId = await sell('on_account', 10000, { fulfillmentMode: 'deliver_later' });
  await sync();
  await apiClient.post(`/orders/${saleId}/cancel`, { store_id: storeId, reason: 'Moved away' });
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'packed', push: { kind: 'outbox' } });
  await sync();
  // Looks at the message and not the title, since that is where the packer reads what to do with
  // the goods.
  expect(told.mock.calls.map(([, message]) => message)).toEqual([expect.stringContaining('back on the shelf')]);
  expect(await figures()).toEqual([0, 0]);
});

test('an order that another till changed while it was packed here is billed and taken from stock alike', async () => {
  // Answers each notice at once as if OK had been pressed, so that whatever waits for the answer
  // goes on.
  const told = vi.spyOn(alerts, 'showInfo').mockImplementation((_title, _message, onOk) => onOk?.());
  const pack = (saleId: string) =>
    writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'packed', push: { kind: 'outbox' } });
  const order = () => sell('on_account', 10000, { fulfillmentMode: 'deliver_later' });
  const change = async (saleId: string, quantity: number) => {
    const items = [{ id: (await salesService.getSaleDetail(storeId, saleId))?.items[0]?.id, quantity }];
    await apiClient.patch(`/orders/${saleId}/booking`, { store_id: storeId, items, customer_confirmed: true });
  };
  // cut and raised change in the cloud after being packed here with five. known changes too, but
  // this till hears of it before packing.
  const [cut, raised, known] = [await order(), await order(), await order()];
  await sync();
  await change(known, 4);
  await sync();
  // The fourth order is made here and never changed, so it shows that packing an ordinary order is
  // not disturbed by the others.
  for (const saleId of [cut, raised, known, await order()]) await pack(saleId);
  await change(cut, 3);
  await change(raised, 6);
  await sync();
  // Packed are 3 + 6 + 4 + 5 = 18 pieces, and at 2000 each that is 36000 owed. Stock and bill have
  // to tell of the same 18.
  expect(await figures()).toEqual([-18, 36000]);
  // The order packed with its change already known needs no notice, nor does the one that never
  // changed.
  expect(told.mock.calls.map(([title]) => title)).toEqual(
    [cut, raised].map((id) => expect.stringContaining(orderNumber(id, null))),
  );
  await voidSaleWithAccount(cut);
  await sync();
  await newDevice();
  // Voiding the cut order brings back its three pieces and 6000, as it was changed and not the
  // five it was sold with.
  expect(await figures()).toEqual([-15, 30000]);
});

test.each<PaymentMethodId>(['on_account', 'cod'])(
  'what is cut from an order and missing when packed is credited once (%s)',
  async (method) => {
    const saleId = await sell(method, 10000, { fulfillmentMode: 'deliver_later' });
    await sync();
    const id = (await salesService.getSaleDetail(storeId, saleId))!.items[0]!.id;
    // Only two of five are found, so three pieces or 6000 come off the bill here.
    const lines = [{ itemId: id, fulfilledSelectedQuantity: 2 }];
    await commitShortPick({ saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: false });
    await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'packed', push: { kind: 'outbox' } });
    const change = { store_id: storeId, items: [{ id, quantity: 3 }], customer_confirmed: true };
    // The cloud, unaware of that, cuts the order to three and credits two pieces or 4000. Those
    // two are among the three missing ones; counted twice, they would bring the debt of 10000 down
    // to nothing.
    await apiClient.patch(`/orders/${saleId}/booking`, change);
    await sync();
    expect(await figures()).toEqual([-2, 4000]);
    await newDevice();
    expect(await figures()).toEqual([-2, 4000]);
  },
);

test('an order that is cancelled there and voided here comes off the account once', async () => {
  const saleId = await sell('on_account', 10000, { fulfillmentMode: 'deliver_later' });
  await sync();
  await apiClient.post(`/orders/${saleId}/cancel`, { store_id: storeId, reason: 'Moved away' });
  await voidSaleWithAccount(saleId);
  await sync();
  // Both the cancel and the void clear 10000. If each counted, the customer would end with 10000
  // of store credit that was never paid.
  expect(await figures()).toEqual([0, 0]);
});

test('a return waits for a sale that the cloud has not taken yet', async () => {
  setOnline(false);
  const saleId = await sell();
  const id = await takeBack(saleId, 2, 'cash');
  const parked = "sync_status = 'failed', retry_policy_reason = 'needs_review'";
  // Parks the sale alone, so that the return is free to go out while the sale it belongs to has
  // not arrived. Queue entries for both go by the store and the id joined with a colon.
  await db.run(`UPDATE sync_queue SET ${parked} WHERE entity_id = ?`, [`${storeId}:${saleId}`]);
  setOnline(true);
  await triggerForegroundSync();
  const entry = await db.first('SELECT retry_policy_reason FROM sync_queue WHERE entity_id = ?', [`${storeId}:${id}`]);
  expect(entry).toEqual({ retry_policy_reason: 'waiting_for_parent' });
  // Waiting is not a refusal: the return stays completed here and is not undone.
  expect(await getRow('transactions', id)).toMatchObject({ payment_status: 'completed' });
});

test('a booking on account grows, shrinks and is voided; the account follows each step', async () => {
  const orderId = await sell('on_account', 10000, { fulfillmentMode: 'deliver_later' });
  await sync();
  const { items, products } = await loadRepBookingEditContext(storeId, orderId);
  const other = products.find((each) => each.product_id !== RICE)!;
  const kept = { id: items[0]!.id, quantity: 5 };
  const added = {
    id: crypto.randomUUID(),
    product_id: other.product_id!,
    selected_uom_id: other.selected_uom_id!,
    quantity: 2,
  };
  // Reads the booked lines anew before each save, so that these changes are not turned away as
  // outdated. Lines left out of items are removed from the order.
  const save = async (...items: (typeof kept)[]) => {
    const booked = (await loadRepBookingEditContext(storeId, orderId)).items;
    return saveRepBookingEdit({ storeId, orderId, booked, items, customerConfirmed: true });
  };

  // The first line stays at five, so only the two added pieces raise the debt.
  expect(await save(kept, added)).toMatchObject({ to_debt_cents: 2 * other.unit_price_cents });
  expect((await loadReturnableSale(storeId, orderId))?.items).toHaveLength(2);
  // Saving with no lines would empty the order, and the error is turned into the words that a
  // person gets to see.
  expect(await save().catch(bookingEditErrorMessage)).toBe('Keep at least one item, or cancel the order.');
  // These booked lines are from before the second product was added, just as if another person had
  // saved in the meantime.
  const outdated = { storeId, orderId, booked: items, items: [kept], customerConfirmed: true };
  await expect(saveRepBookingEdit(outdated)).rejects.toThrow('Somebody else has changed this order');
  // Leaves out the added product as well, so three pieces of rice at 2000 remain, which is the
  // 6000 below.
  await save({ ...kept, quantity: 3 });
  await sync();
  expect(await figures()).toEqual([0, 6000]);
  setOnline(false);
  // Offline the order can be read but not changed, and no products are offered for adding.
  expect(await loadRepBookingEditContext(storeId, orderId)).toMatchObject({
    readOnly: true,
    items: [{ quantity: 3 }],
    products: [],
  });
  // Voided while offline, so the balance has to come right on the till alone, before any sync.
  await voidSaleWithAccount(orderId);
  expect(await figures()).toEqual([0, 0]);
});

test('no order is offered for a change that the cloud would refuse', async () => {
  const ordered = { fulfillmentMode: 'deliver_later' };
  const [whole, returned] = [await sell('cash', 10000, ordered), await sell('cash', 10000, ordered)];
  await sync();
  // A till takes back only what was handed over, but this came from elsewhere.
  const [line] = (await loadReturnableSale(storeId, returned))?.items ?? [];
  const back = { id: 'back', payment_ref: returned, total_cents: -4000, metadata: { type: 'return' } };
  // originalItemId ties this line to the one it was sold on; without it the two pieces could not
  // be counted as returned from that line.
  const items = [{ id: 'line back', product_id: RICE, quantity: -2, metadata: { originalItemId: line?.id } }];
  await cloud.change('transactions', 'create', { transaction: { ...back, store_id: storeId }, items });
  await sync();
  const isOffered = async (id: string) =>
    isEditablePosOrder(await salesService.getSaleDetail(storeId, id), cashierId, 'owner', true);
  expect([await isOffered(whole), await isOffered(returned)]).toEqual([true, false]);
  await expect(loadRepBookingEditContext(storeId, whole)).resolves.toMatchObject({ readOnly: false });
  // The same rule has to hold when the order is opened directly and not picked from those offered.
  await expect(loadRepBookingEditContext(storeId, returned)).rejects.toThrow('Some of this order was paid back');
});

test('payment issues are for those who may refund', async () => {
  // The first device may read the list, so an empty answer shows that there are no issues, while
  // the person on the next device is refused outright.
  expect(await listStoreCommerceReconciliationIssues(storeId)).toEqual([]);
  await newDevice('akosua');
  await expect(listStoreCommerceReconciliationIssues(storeId)).rejects.toMatchObject({ statusCode: 403 });
});

test.each([
  ['damaged', 0, []],
  ['damaged', 1, ['Rice']],
  ['sellable', 1, []],
] as const)('%s goods, %i more than the floor holds, lack %j to be exchanged', async (condition, more, missing) => {
  const sale = await loadReturnableSale(storeId, await sell());
  const requestedItems = [{ itemId: sale?.items[0]?.id, returnQuantity: 1, condition }];
  // The line comes from a proper quote, and only its quantity is replaced below, to sit exactly at
  // the edge of what the floor holds.
  const [line] = quoteReturn({ sale, requestedItems }).lines;
  // Read after the sale, so the five pieces just sold no longer count. With 0 more the floor is
  // just enough; with 1 more a damaged piece finds no replacement, while sellable goods are not
  // reported as lacking.
  const baseQuantity = (await readOutletStock(db, storeId, RICE)) + more;
  expect(await listMissingReplacements(storeId, [{ ...line!, baseQuantity }])).toEqual(missing);
});
