// Two tills and one customer, who has a prompt on the phone and cash in hand.
import { beforeEach, expect, test, vi } from 'vitest';
import { nowIso } from '#lib/time.ts';
import * as alerts from '#platform/alerts.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { settleLeftCharges } from '#services/till/checkout/left-charges.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireAllocations } from '../../../../start/allocations.ts';
import { recordCustomerPaymentWithAllocations } from '../../allocations/customer-payments.ts';
import { voidSaleWithAccount } from '../../cancellation/void-with-account.ts';
import { settleOutstandingSalePayment } from '../../fulfillment/settlement.ts';
import { paymentService } from '../payment-service.ts';
import { createMomoFlow } from './momo-flow.ts';
import { listStoreCommerceReconciliationIssues } from './reconciliation-issues.ts';
import {
  chargeSubjectOf,
  type Debt,
  mayBookSale,
  mayCancelOrder,
  mayTakeGoodsBack,
  mayTakePayment,
  mayVoid,
} from './under-way.ts';

const { cloud, storeId, sync, newDevice, layAside, setOnline } = useSyncedDevice();
const cashierId = DEMO_PEOPLE.abena.id;
/**
 * The questions put to the cashier, in order, since the test began; answer is the text of the
 * button to press.
 */
let asked: string[];
let answer: string;

/**
 * Plays the cashier at the action sheet. Tests that expect questions on a new device register it
 * again there.
 */
function listen(): void {
  alerts.registerActionSheet((request) => {
    if (!request) return;
    asked.push(request.message ?? '');
    // Where no button bears the text in answer, the first one is pressed.
    alerts.answerActionSheet(request.buttons.find(({ text }) => text === answer) ?? request.buttons[0]);
  });
}

beforeEach(async () => {
  wireAllocations();
  await cloud.configure({ wallet_outcomes: true });
  // Charges from an earlier test could otherwise raise questions in this one.
  cloud.cloud.db.run('DELETE FROM charges');
  asked = [];
  answer = 'Cancel';
  listen();
});

/**
 * Books one item at 36.00 for later delivery. The sale id is made here, so it can be returned
 * before any sync; callers sync when the cloud has to know of the order.
 */
async function book(customer_id: string, method = 'cod'): Promise<string> {
  const saleId = crypto.randomUUID();
  const line = { product_id: demoProductId('NP-101'), quantity: 1, unit_price_cents: 3600, subtotal_cents: 3600 };
  const metadata = {
    store_id: storeId,
    cashier_id: cashierId,
    customer_id,
    fulfillmentMode: 'deliver_later',
    cartItems: [line],
    subtotal_cents: 3600,
    tax_cents: 0,
    total_cents: 3600,
  };
  await paymentService.processPayment(loosePayment({ saleId, method, amount: 3600, currency: 'GHS', metadata }));
  return saleId;
}

/** Owes 36 for one order. */
async function debtor(name: string) {
  // Both results point at the same 3600, once by its order and once by its customer. Neither names
  // the other, so a clash between them shows that the two were linked by the code under test.
  const { id: customerId } = await createCustomer({ store_id: storeId, name, created_by: cashierId });
  const saleId = await book(customerId, 'on_account');
  await sync();
  return { order: { storeId, saleId }, account: { storeId, customerId } };
}

/**
 * Takes a wallet payment as far as the prompt: the check comes first, and both steps get the same
 * terms. With the default number the flow is left waiting, while 0244000001 comes back paid at
 * once.
 */
async function prompt(debt: Debt, phone = '0244000000') {
  const terms = { ...debt, amountCents: 3600, currency: 'GHS', fulfillmentMode: 'take_now' };
  const flow = createMomoFlow(chargeSubjectOf(debt), { phone });
  await flow.check(terms);
  await flow.prompt(terms);
  return flow;
}

test('a customer who was added a moment ago is charged at once', async () => {
  const { id: customerId } = await createCustomer({ store_id: storeId, name: 'Esi New', created_by: cashierId });
  const flow = await prompt({ storeId, customerId });
  expect(flow.store.getState()).toMatchObject({ phase: 'waiting' });
  // The test never syncs, so the customer can only have reached the cloud on the way to the
  // prompt.
  expect(await cloud.row('customers', customerId)).toMatchObject({ name: 'Esi New' });
});

// Each row gives what the prompt was for, what the cash is for, where it is taken, and the
// question expected; null means that none is asked.
test.each([
  ['order', 'account', 'the same till', /^A mobile money payment of ₵36.00 for order #\w+ may still go through/],
  ['account', 'order', 'the same till', /on the customer's account may still go through/],
  ['order', 'account', 'another till', /for order #\w+, sent from another till, may still go through/],
  ['account', 'order', 'another till', /on the customer's account, sent from another till, may still go through/],
  ['account', 'account', 'another till, heard offline', null],
] as const)('a prompt for the %s, then cash for the %s at %s', async (prompted, paid, till, question) => {
  const debts = await debtor('Ama');
  // A second debtor with no prompt, to show that the question comes from Ama's charge and not from
  // just any open one.
  const others = await debtor('Kofi');
  await prompt(debts[prompted]);
  if (till !== 'the same till') await newDevice('kwabena');
  listen();
  // Without a line this till cannot hear of the prompt sent from the other, so the cash is taken
  // without a question.
  if (till.endsWith('offline')) setOnline(false);
  expect(await mayTakePayment(others[paid])).toBe(true);
  // The answer is still Cancel, so a question means a refusal.
  expect(await mayTakePayment(debts[paid])).toBe(question === null);
  // Exactly one question, so the payment for the other debtor raised none.
  expect(asked).toEqual(question ? [expect.stringMatching(question)] : []);
  answer = 'Take another payment';
  expect(await mayTakePayment(debts[paid])).toBe(true);
});

test('an order is undone, and goods are sold on account, without a question about a prompt for something else', async () => {
  const { order, account } = await debtor('Ama');
  // A second order of the same customer, which must stay free although the first one has a prompt.
  const other = { storeId, saleId: await book(account.customerId) };
  await sync();
  const undo = [mayVoid, mayTakeGoodsBack, mayCancelOrder];
  const answers = async () => [
    ...(await Promise.all(undo.map((may) => may(order)))),
    ...(await Promise.all(undo.map((may) => may(other)))),
    await mayBookSale(account),
  ];
  // The three refusals are for undoing the prompted order. The next three are for the other order,
  // and the last is for a new sale on account.
  const expected = [false, false, false, true, true, true, true];
  await prompt(order);
  expect(await answers()).toEqual(expected);
  await newDevice('kwabena');
  listen();
  // The charge is not on this till's disk, so the same answers must come from what the cloud
  // knows.
  expect(await answers()).toEqual(expected);
});

// Walk-in sales share one default customer. If that customer linked them as a real account does, a
// prompt for one order would bar payment for a stranger's.
test('two orders of walk-in customers have nothing to do with each other', async () => {
  const [walkIn] = await cloud.rows('customers', { store_id: storeId, is_default: 1 });
  const saleIds = [await book(walkIn.id), await book(walkIn.id)];
  await sync();
  await prompt({ storeId, saleId: saleIds[0], customerId: walkIn.id });
  const mayPay = (saleId?: string) => mayTakePayment({ storeId, saleId, customerId: walkIn.id });
  // The unprompted order is asked about first and is free; the prompted one is refused.
  expect([await mayPay(saleIds[1]), await mayPay(saleIds[0])]).toEqual([true, false]);
  await newDevice('kwabena');
  listen();
  expect([await mayPay(saleIds[1]), await mayPay(saleIds[0])]).toEqual([true, false]);
});

// The order owes 3600 and cash pays all of it while the prompt is open. When the wallet's 3600
// arrives nothing is owed, so the whole sum becomes credit.
test('money that arrives for a debt that is gone is said to be store credit, there and under Payment issues', async () => {
  const { order, account } = await debtor('Ama');
  const flow = await prompt(order);
  answer = 'Take another payment';
  expect(await mayTakePayment(account)).toBe(true);
  await settleOutstandingSalePayment({ ...order });
  await sync();
  // Moves the cloud's clock on, so that the prompt has been paid by the time the flow polls.
  await cloud.advanceClock(4000);
  await flow.poll();
  // Taking the cash gave the charge up, but it is still watched, and its end is told to the
  // cashier here.
  await settleLeftCharges(storeId);
  const said = '₵36.00 more than was owed, kept as store credit';
  expect(asked.at(-1)).toContain(said);
  expect(await listStoreCommerceReconciliationIssues(storeId)).toMatchObject([
    { amount_cents: 3600, summary: said, customer_name: 'Ama' },
  ]);
  await sync();
  // A negative balance is money that the customer has in credit.
  expect(await cloud.row('customers', account.customerId)).toMatchObject({ credit_balance_cents: -3600 });

  // The provider sends it back, and what stays on the account is the cash.
  await voidSaleWithAccount(order.saleId);
  await sync();
  // The issue is still listed as open after the void; its summary now says what became of the
  // money.
  expect(await listStoreCommerceReconciliationIssues(storeId)).toMatchObject([
    { summary: '₵36.00 more than was owed, given back since' },
  ]);
});

test('cash that two tills took for one order is said to be store credit at the second', async () => {
  // Silences the notice and records it, so that the test can tell at which till it appeared.
  const told = vi.spyOn(alerts, 'showInfo').mockImplementation(() => {});
  const { order, account } = await debtor('Ama');
  setOnline(false);
  await settleOutstandingSalePayment(order);
  // Puts the first till away with its payment unsent; takeUp brings it back later.
  const takeUp = layAside();
  setOnline(true);
  await newDevice('kwabena');
  await settleOutstandingSalePayment(order);
  await sync();
  // This till's cash reached the cloud first and paid the debt, so there is nothing to tell.
  expect(told).not.toHaveBeenCalled();
  await takeUp();
  await sync();
  // The first till's 3600 now arrives for an order that owes nothing, and the notice must come
  // once. Further arguments of the call are left out of the comparison.
  expect(told.mock.calls.map((call) => call.slice(0, 2))).toEqual([
    [
      expect.stringContaining('was paid already'),
      expect.stringContaining('₵36.00 more than was owed, kept as store credit.'),
    ],
  ]);
  expect(await cloud.row('customers', account.customerId)).toMatchObject({ credit_balance_cents: -3600 });
});

// The function is what the second till does while the first holds an unsent card payment of 3600.
// A pending cheque pays nothing yet, so the card just clears the debt and leaves 0; after a void
// nothing is owed, and the 3600 is credit.
test.each<[string, (order: { storeId: string; saleId: string }) => Promise<unknown>, number]>([
  [
    'took a cheque for it',
    (order) =>
      settleOutstandingSalePayment({
        ...order,
        amountCents: 1800,
        collectType: 'cheque',
        chequeDetails: { status: 'pending' },
      }),
    0,
  ],
  ['voided it', ({ saleId }) => voidSaleWithAccount(saleId), -3600],
])('what a card paid for an order lies in no drawer, also where another till %s', async (_, meanwhile, balance) => {
  const { order, account } = await debtor('Ama');
  // The day is cut from the ISO time, so the drawer is asked for in UTC to match.
  const today = nowIso().slice(0, 10);
  const drawer = async () => (await loadCashDrawer(storeId, today, today, 'UTC')).totalCents;
  // Compared with later instead of zero, as the drawer may already hold cash from other tests.
  const before = await drawer();
  setOnline(false);
  await settleOutstandingSalePayment({ ...order, collectType: 'card' });
  const takeUp = layAside();
  setOnline(true);
  await newDevice('kwabena');
  await meanwhile(order);
  await sync();
  // The second till is put away as well, so that its own drawer can be read after the first till's
  // payment has reached the cloud.
  const takeUpOther = layAside();
  await takeUp();
  await sync();
  await sync();
  expect(await cloud.row('customers', account.customerId)).toMatchObject({ credit_balance_cents: balance });
  const here = await drawer();
  await takeUpOther();
  await sync();
  // Both tills must agree with the figure from before, as neither the card nor what the other till
  // did adds cash.
  expect([here, await drawer()]).toEqual([before, before]);
});

// The 36.00 owed is paid off before the prompt is sent, so all 3600 from the wallet is credit.
// Unlike money for a debt that vanished while the prompt was open, this was asked for with nothing
// owed.
test('a deposit that was meant is no issue', async () => {
  const { account } = await debtor('Ama');
  // The payment is for the account as a whole, with no lines that tie it to an order.
  const payment = { ...account, amountCents: 3600, type: 'payment', allocationLines: [] } as const;
  await recordCustomerPaymentWithAllocations({ ...payment, notes: null, recordedBy: cashierId, chequeDetails: null });
  await sync();
  const flow = await prompt(account, '0244000001');
  expect([flow.store.getState().phase, flow.store.getState().charge]).toMatchObject(['paid', { creditedCents: 3600 }]);
  // The credit is as large as in the earlier test, yet nothing is listed for a member to resolve.
  expect(await listStoreCommerceReconciliationIssues(storeId)).toEqual([]);
});
