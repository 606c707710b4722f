// What a customer owes, wherever it is read, after part of a sale on account was paid and the rest went another way.
import { beforeEach, expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import type { JsonRecord } from '#lib/values.ts';
import { transferOwnership } from '#services/customers/books/covers.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { listCustomerOutstandingRows } from '#services/customers/collecting/debtors.ts';
import { readTickets } from '#services/reports/orders/tickets.ts';
import { isOwing } from '#services/reports/orders/view-rows.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { cancelUnpaidOrder } from '../cancellation/cancel-order.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { loadDeskOrder } from '../fulfillment/orders/order-desk.ts';
import { writeSaleTransition } from '../fulfillment/stages/transition.ts';
import { commitShortPick } from '../fulfillment/stock/short-pick.ts';
import { paymentService } from '../payments/payment-service.ts';
import { orderMoneyFigures } from '../records/linked-money.ts';
import { returnItems } from '../returns/return-items.ts';
import { loadReturnableSale } from '../returns/returned-so-far.ts';
import { recordCustomerSettlement } from './customer-payments.ts';
import { listCustomerDebtLines, resolveDefaultAllocationLines } from './debt-lines.ts';
import { getOutstandingSalePaymentCents } from './open-orders.ts';

const { db, cloud, storeId, sync, newDevice } = useSyncedDevice();
const cashierId = DEMO_PEOPLE.abena.id;
let customerId: string;

beforeEach(async () => {
  wireAllocations();
  // Starts from a customer who owes nothing and has no credit, so the sums below come from the
  // test's own sales and payments alone.
  const sql = 'SELECT id FROM customers WHERE NOT is_default AND credit_balance_cents = 0';
  customerId = (await db.first<{ id: string }>(sql))!.id;
});

/** Five for 10000. */
async function sell(method: PaymentMethodId, more: JsonRecord = {}): Promise<string> {
  const saleId = newSyncUuid();
  const cartItems = [
    { product_id: demoProductId('NP-101'), quantity: 5, unit_price_cents: 2000, subtotal_cents: 10000 },
  ];
  const sale = { store_id: storeId, cashier_id: cashierId, customer_id: customerId, cartItems };
  // `more` is spread last, so a test can add fields or replace the defaults.
  const metadata = { ...sale, subtotal_cents: 10000, tax_cents: 0, total_cents: 10000, ...more };
  // The cash part of a split sale is taken off the payment. With 3000 in cash the other method
  // carries 7000, while the sale's total stays 10000.
  const amount = 10000 - Number(more.splitCashReceivedCents ?? 0);
  const payment = loosePayment({ saleId, method, amount, currency: 'GHS', metadata });
  expect(await paymentService.processPayment(payment)).toMatchObject({ success: true });
  return saleId;
}

/**
 * Splits the money as the defaults would: the prioritized sale first, then the oldest debts, or
 * just the oldest first when the id is null. A cheque starts as pending, and the returned row
 * carries the id that is needed to move it on.
 */
async function pay(amountCents: number, prioritizeSaleId: string | null, type: 'payment' | 'cheque' = 'payment') {
  const lines = await resolveDefaultAllocationLines(storeId, customerId, amountCents, { prioritizeSaleId });
  const money = { amountCents, type, lines, chequeDetails: type === 'cheque' ? { status: 'pending' } : null };
  // Each call has a fresh key, so two equal payments in one test are two payments and not a repeat
  // of one.
  return (await recordCustomerSettlement({ storeId, customerId, idempotencyKey: newSyncUuid(), money })).moneyTx!;
}

/**
 * Sales made by sell have a single item, so the first one stands for all the goods.
 */
const lineOf = async (saleId: string) => (await loadReturnableSale(storeId, saleId))!.items[0]!.id;

/**
 * By default three of the five are packed, so 6000 of the 10000 is supplied and 4000 falls away.
 */
async function packShort(saleId: string, packed = 3) {
  const lines = [{ itemId: await lineOf(saleId), fulfilledSelectedQuantity: packed }];
  await commitShortPick({ saleId, storeId, actorId: cashierId, lines, isMarketplace: false, online: true });
}

const cancel = (saleId: string) =>
  cancelUnpaidOrder({ saleId, storeId, reason: 'Not needed', marketplace: false, online: true });

/** The debt lines, by sale. Together they are the Due, here and in the cloud. */
async function expectOwed(owed: Record<string, number>): Promise<void> {
  // The cloud's row is read directly further down, so a test has to sync before it calls this.
  const { lines, dueCents } = await listCustomerDebtLines(storeId, customerId);
  // Debts of zero are left out, as a paid sale has no line. The comparison is between arrays, so
  // callers must name the sales in the order in which the debt lines come, the older one first.
  const open = Object.entries(owed).filter(([, cents]) => cents > 0);
  expect(lines.map((line) => [line.saleId, line.remainingCents])).toEqual(open);
  const debtor = (await listCustomerOutstandingRows(storeId)).find((row) => row.customerId === customerId);
  const inCloud = await cloud.row('customers', customerId);
  // A customer without debt may be absent from the debtors, which counts as 0. A balance below
  // zero in the cloud is credit and also counts as a Due of 0. Both figures must equal the Due
  // that the debt lines give.
  expect([debtor?.dueCents ?? 0, Math.max(0, inCloud.credit_balance_cents)]).toEqual([dueCents, dueCents]);
}

/** "10.00 paid of 60.00" */
const paidOf = async (saleId: string) => {
  // A sale with no open line gives undefined for both figures, so this is of use only while
  // something is owed.
  const line = (await listCustomerDebtLines(storeId, customerId)).lines.find((line) => line.saleId === saleId);
  return [line?.paidCents, line?.totalCents];
};

const stateOf = async (saleId: string) => (await getRow('sales', saleId))?.buyer_payment_status;

const LATER = { fulfillmentMode: 'deliver_later' };

// Of 10000 ordered, 6000 is supplied and 1000 is paid, which leaves 5000. The older sale shows
// that neither the shortage nor the payments spill over to another debt.
test.each(['on_account', 'cod'] as const)('%s: an order packed short is paid by what was supplied', async (method) => {
  const [older, saleId] = [await sell('on_account'), await sell(method, LATER)];
  await pay(1000, saleId);
  await packShort(saleId);
  await sync();
  await expectOwed({ [older]: 10000, [saleId]: 5000 });
  expect(await paidOf(saleId)).toEqual([1000, 6000]);
  const order = (await loadDeskOrder(storeId, saleId))!;
  expect(order.collectableCents).toBe(5000);
  expect(orderMoneyFigures(order, { settled: false })).toMatchObject({ owedCents: 5000, receivedCents: 1000 });

  // Exactly what is left, so the sale ends paid and nothing flows on to the older debt, which
  // stays at 10000.
  await pay(5000, saleId);
  expect(await stateOf(saleId)).toBe('paid');
  await sync();
  // The paid state and the debt have to hold on a new device as well, not just on the one that
  // took the money.
  await newDevice();
  expect(await stateOf(saleId)).toBe('paid');
  await expectOwed({ [older]: 10000 });
});

test.each([
  ['on_account', 3, 6000],
  ['cash', 3, 6000],
  ['cash', 0, 0],
] as const)('%s: of five ordered and %i packed, the customer has bought %i', async (method, packed, bought) => {
  // Read before the sale and compared as a difference, so earlier purchases of this customer do
  // not matter.
  const before = (await cloud.row('customers', customerId)).total_purchases_cents;
  const saleId = await sell(method, LATER);
  // The cloud sees the sale at its full 10000 first, so the shortage reaches it as a later change
  // that must bring the total down to what was supplied.
  await sync();
  await packShort(saleId, packed);
  await sync();
  expect(await cloud.row('customers', customerId)).toMatchObject({ total_purchases_cents: before + bought });
});

test.each([
  ['on_account', 'voided', voidSaleWithAccount],
  ['on_account', 'cancelled', cancel],
  ['cod', 'voided', voidSaleWithAccount],
  ['cod', 'cancelled', cancel],
] as const)('%s: what was paid on an order that is %s goes to the other debt', async (method, _, callOff) => {
  // The 1000 belongs to the order that is then called off. Once that order is gone, the money must
  // lower the older debt from 10000 to 9000 and not vanish with the order.
  const [older, saleId] = [await sell('on_account'), await sell(method, LATER)];
  await pay(1000, saleId);
  await sync();
  await callOff(saleId);
  await sync();
  await expectOwed({ [older]: 9000 });
  // An order that is called off asks for nothing, whatever its own total says.
  expect(await getOutstandingSalePaymentCents(saleId)).toBe(0);
});

test('goods of a sale that was paid off come back as credit against the other debt', async () => {
  // The second sale is paid in full, so nothing is owed on it when two items worth 4000 come back.
  // The whole 4000 is credit, and the older debt falls from 10000 to 6000.
  const [older, saleId] = [await sell('on_account'), await sell('on_account')];
  await pay(10000, saleId);
  const items = [{ itemId: await lineOf(saleId), returnQuantity: 2 }];
  await returnItems({ storeId, saleId, cashierId, items, refundMethod: 'store_credit', reason: 'Other' });
  await sync();
  await expectOwed({ [older]: 6000 });
  // Three of the five items stay with the customer, so the sale is refunded in part only.
  expect(await stateOf(saleId)).toBe('partially_refunded');
});

test('goods of a part-paid sale first clear what is owed on it; only the rest is money', async () => {
  const saleId = await sell('on_account');
  // Leaves 3000 owed. Goods for 4000 then come back: 3000 clears that debt and only 1000 is handed
  // out in cash.
  await pay(7000, saleId);
  await sync();
  const items = [{ itemId: await lineOf(saleId), returnQuantity: 2 }];
  const back = await returnItems({ storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
  expect(back).toMatchObject({ outstandingReductionCents: 3000, totalRefundCents: 1000 });
  // The return closes the sale on the till before any sync, and the cloud must come to the same
  // result afterwards.
  expect(await getRow('sales', saleId)).toMatchObject({ lifecycle_status: 'completed' });
  await sync();
  await expectOwed({});
  expect(await cloud.row('sales', saleId)).toMatchObject({ lifecycle_status: 'completed' });

  // Of the 7000 that were paid, 1000 went back already.
  await voidSaleWithAccount(saleId);
  await sync();
  // A negative balance is credit that the customer holds.
  expect(await cloud.row('customers', customerId)).toMatchObject({ credit_balance_cents: -6000 });
});

test('goods of a part-paid sale that come back leave the older debt as it is', async () => {
  const [older, saleId] = [await sell('on_account'), await sell('on_account')];
  // Leaves 7000 owed on this sale. One item for 2000 comes back, which is less than that, so it
  // lowers the debt to 5000 and does not touch the older one, although the refund method is cash.
  await pay(3000, saleId);
  await sync();
  const items = [{ itemId: await lineOf(saleId), returnQuantity: 1 }];
  await returnItems({ storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
  await sync();
  await expectOwed({ [older]: 10000, [saleId]: 5000 });
  expect(await cloud.row('sales', saleId)).toMatchObject({ lifecycle_status: 'open' });
  // The return lowers the total from 10000 to 8000, while the 3000 that was paid stays as it was.
  expect(await paidOf(saleId)).toEqual([3000, 8000]);
  // Pays off the remaining 5000. Only then does the cloud move the sale from open to completed.
  await pay(5000, saleId);
  await sync();
  await expectOwed({ [older]: 10000 });
  expect(await cloud.row('sales', saleId)).toMatchObject({ lifecycle_status: 'completed' });
});

test('an order that was packed short is returned once all that was supplied is back', async () => {
  const saleId = await sell('on_account', LATER);
  // Three of five are supplied, so 6000 pays the order in full, and three items back are all there
  // is to return. The sale must end as refunded and returned, although five were ordered.
  await packShort(saleId);
  await pay(6000, saleId);
  await writeSaleTransition({ saleId, storeId, actorId: cashierId, stage: 'delivered', push: { kind: 'outbox' } });
  await sync();
  const items = [{ itemId: await lineOf(saleId), returnQuantity: 3 }];
  await returnItems({ storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
  expect(await stateOf(saleId)).toBe('refunded');
  await sync();
  // A new device must read the same two states, not only the till that took the goods back.
  await newDevice();
  expect(await getRow('sales', saleId)).toMatchObject({
    buyer_payment_status: 'refunded',
    lifecycle_status: 'returned',
  });
});

test('until the cloud has credited a cancelled order, the Due says what it is owed for', async () => {
  const saleId = await sell('on_account', LATER);
  // The cloud has to know the debt before the cancellation, so that there is something for it to
  // credit later.
  await sync();
  await cancel(saleId);
  // Read before the next sync on purpose: the 10000 is still in the Due, so its line has to say
  // that it stems from a cancelled order. After the sync both are gone.
  const [line] = (await listCustomerDebtLines(storeId, customerId)).lines;
  expect(line?.breakdown).toEqual([{ label: expect.stringContaining('Cancelled order'), cents: 10000 }]);
  await sync();
  await expectOwed({});
});

test('while a cheque waits on one sale, cash goes to the next, and both end paid', async () => {
  const [older, saleId] = [await sell('on_account'), await sell('on_account')];
  // The cheque falls on the older sale, as the oldest debt comes first. While it is pending, that
  // sale must not draw the cash too, so the 10000 in cash goes to the second one.
  const cheque = await pay(10000, null, 'cheque');
  await pay(10000, null);
  await sync();
  // One status after the other, since a cheque is deposited before it clears.
  for (const status of ['deposited', 'cleared'] as const) await updateChequeStatus(cheque.id, status);
  await sync();
  await expectOwed({});
  expect([await stateOf(older), await stateOf(saleId)]).toEqual(['paid', 'paid']);
});

const chequeDetails = { chequeNumber: '1', bankCode: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-03-05' };

/**
 * Finds the cheque that was written with the sale itself, by the sale's id, and takes it through
 * the statuses in the order given. Each step is awaited before the next.
 */
async function markCheque(saleId: string, ...statuses: ('deposited' | 'cleared' | 'bounced')[]) {
  const sql = "SELECT id FROM credit_transactions WHERE type = 'cheque' AND transaction_id = ?";
  const cheque = await db.first<{ id: string }>(sql, [saleId]);
  for (const status of statuses) await updateChequeStatus(cheque!.id, status);
}

test('a sale by cheque is paid when the cheque clears, or when other money comes for one that bounced', async () => {
  const sales = [await sell('cheque', { chequeDetails }), await sell('cheque', { chequeDetails })] as const;
  await markCheque(sales[0], 'deposited', 'cleared');
  await markCheque(sales[1], 'bounced');
  // A function and not a value, so each check reads the states anew.
  const states = () => Promise.all(sales.map(stateOf));
  expect(await states()).toEqual(['paid', 'pending']);
  // Other money takes the place of the bounced cheque: the 10000 covers the whole second sale.
  await pay(10000, sales[1]);
  expect(await states()).toEqual(['paid', 'paid']);
  await sync();
  await expectOwed({});
  expect(await states()).toEqual(['paid', 'paid']);
});

test('a sale that is paid off after some of its goods came back still says that they did', async () => {
  // Paid with 3000 in cash and a cheque for 7000. One item comes back while the cheque is still
  // open, so its clearing comes last and must not overwrite the refund state with a plain paid.
  const saleId = await sell('cheque', { chequeDetails, splitCashReceivedCents: 3000 });
  const items = [{ itemId: await lineOf(saleId), returnQuantity: 1 }];
  await returnItems({ storeId, saleId, cashierId, items, refundMethod: 'cash', reason: 'Other' });
  await markCheque(saleId, 'deposited', 'cleared');
  expect(await stateOf(saleId)).toBe('partially_refunded');
  await sync();
  expect(await stateOf(saleId)).toBe('partially_refunded');
});

/** What the lists say of the orders: never another figure than the account. */
async function expectListed(owed: Record<string, number>): Promise<void> {
  // The account is checked first, then the ticket list against the same figures. The list is
  // compared as an object, so its order does not matter here.
  await expectOwed(owed);
  const { orders } = await readTickets({ storeId });
  const listed = orders.filter((order) => order.customerId === customerId && isOwing(order));
  expect(Object.fromEntries(listed.map((order) => [order.id, order.dueCents]))).toEqual(owed);
}

test('a Sales Rep reads the debts of their own book alone, whoever made the sale', async () => {
  const saleId = await sell('on_account');
  await sync();
  const repId = DEMO_PEOPLE.yaw.id;
  // Moves the customer to another owner, or to none for null, and then asks what the rep's list
  // shows.
  const listedFor = async (owner: string | null) => {
    await transferOwnership(storeId, customerId, owner);
    const { orders } = await readTickets({ storeId, repId });
    return orders.filter(isOwing).some(({ id }) => id === saleId);
  };
  // The calls run one after another because each changes the owner of the same customer. The sale
  // was made by the cashier throughout; it shows only while the rep owns the customer.
  expect([await listedFor(repId), await listedFor(null), await listedFor(cashierId)]).toEqual([true, false, false]);
});

/**
 * Pays through the cloud from a separate sign-in and names the customer but no sale. The device
 * under test learns of the money at its next sync, so callers must sync before they check.
 */
async function payByPhone(amount_cents: number): Promise<void> {
  await cloud.configure({ wallet_outcomes: true });
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents, customer_id: customerId };
  const till = await cloud.signIn();
  // The second request needs the proof that this one returns for the same wallet.
  const { registration_proof } = await till.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  const charge = await till.succeed('POST', '/payments/direct-receive', { ...wallet, registration_proof });
  expect(charge).toMatchObject({ status: 'paid' });
}

test('whoever pays the whole account by phone is asked for nothing, on two tills', async () => {
  const [older, newer] = [await sell('on_account'), await sell('cod', LATER)];
  await sync();
  // Of the 13000, the older sale takes 10000 and the newer one 3000, which leaves 7000 to be asked
  // for.
  await payByPhone(13000);
  await sync();
  await expectListed({ [newer]: 7000 });
  await payByPhone(7000);
  await sync();
  await expectListed({});
  await newDevice();
  await expectListed({});
  expect([await stateOf(older), await stateOf(newer)]).toEqual(['paid', 'paid']);
});

test('a deposit covers the next order, and its rest is all that is asked for', async () => {
  // Nothing is owed yet, so the 4000 waits as credit and lowers the next sale of 10000 to 6000.
  await pay(4000, null);
  const saleId = await sell('on_account');
  await sync();
  await expectListed({ [saleId]: 6000 });
  await pay(6000, null);
  await sync();
  await expectListed({});
});

test('cash beyond a sale pays the oldest debt, which is owed again when the sale is voided', async () => {
  const older = await sell('on_account');
  // The customer hands over 15000 for a sale of 10000, and the extra 5000 halves the older debt.
  // Voiding the sale must undo that part too, so the older sale owes 10000 again.
  const saleId = await sell('cash', { amountReceived: 15000, debtCleared: 5000 });
  await sync();
  await expectListed({ [older]: 5000 });
  await voidSaleWithAccount(saleId);
  await sync();
  await expectListed({ [older]: 10000 });
});

test('store credit for an order that another till has been paid for stays the customer’s, and nobody reviews it', async () => {
  await pay(10000, null);
  const saleId = await sell('on_account');
  await sync();
  const creditLines = [{ saleId, amountCents: 10000 }];
  await recordCustomerSettlement({ storeId, customerId, idempotencyKey: 'k', creditLines });
  expect(await stateOf(saleId)).toBe('paid');

  const other = await cloud.signIn();
  // Another till's payment of 4000 on the same sale, pushed to the cloud before this device syncs
  // its use of store credit.
  const [payment, share] = [newSyncUuid(), newSyncUuid()];
  const theirs = { store_id: storeId, customer_id: customerId };
  const paid = { ...theirs, id: payment, type: 'payment', amount_cents: -4000 };
  // The payment goes first because the share refers to it by id. On the account the payment is
  // negative; the share of it is positive.
  await other.push({ entity_type: 'credit_transactions', payload: paid });
  const part = { ...theirs, id: share, credit_transaction_id: payment, sale_id: saleId, amount_cents: 4000 };
  await other.push({ entity_type: 'payment_allocations', payload: part });
  await sync();
  expect(await db.first('SELECT status FROM use_credit_allocations')).toEqual({ status: 'reversed' });
  // The credit no longer counts for the sale and only the other till's 4000 does, so it falls back
  // from paid to partially paid.
  expect(await stateOf(saleId)).toBe('partially_paid');
  // Another till may know the share from before the cloud was set back.
  await sync();
  expect(await cloud.rows('use_credit_allocations', {})).toMatchObject([{ status: 'reversed' }]);
});

test('an update ends what the build before it had left in Review of store credit that was gone', async () => {
  await pay(10000, null);
  const saleId = await sell('on_account');
  await sync();
  const creditLines = [{ saleId, amountCents: 10000 }];
  await recordCustomerSettlement({ storeId, customerId, idempotencyKey: 'k', creditLines });
  // Puts the queued entry by hand into the state that an earlier build would have left behind,
  // since nothing else in this test makes it fail.
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review',
    last_error = 'The customer has no store credit left for this order' WHERE entity_type = 'use_credit_allocations'`);
  await sync();
  expect(await db.first('SELECT status FROM use_credit_allocations')).toEqual({ status: 'reversed' });
  // No entry of any type may be left waiting or failed, so nobody is asked to look at it.
  expect(await db.all(`SELECT entity_type FROM sync_queue WHERE sync_status <> 'synced'`)).toEqual([]);
});
