// Card and mobile money against the local cloud. A new flow for the same subject is what a reload leaves.
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getRow, upsertRow } from '#db/rows.ts';
import { nowMs } from '#lib/time.ts';
import { resolveStoreTaxConfig } from '#lib/trade/money/tax-config.ts';
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { durableStorage } from '#platform/durable-storage.ts';
import { useToastStore } from '#platform/toast.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { createMomoFlow, type MomoTerms } from '#services/sales/payments/online/momo-flow.ts';
import {
  makeWayForPayment,
  mayPayAgain,
  mayVoidSale,
  openCharges,
} from '#services/sales/payments/online/open-charges.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { clearCart, EMPTY_CART_CHECKOUT, useCartStore } from '#state/cart-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { wireSyncEngine } from '../../../start/sync.ts';
import { buildCartLine } from '../cart/line.ts';
import { updateQuantity } from '../cart/quantities.ts';
import { SALE_STANDS_MESSAGE } from '../cart/standing.ts';
import { withQuantity } from '../cart/unit.ts';
import { chargeCard, finishMobileMoneySale, verifyCard } from './gateway-actions.ts';
import { settleLeftCharges } from './left-charges.ts';
import type { Payment } from './payment.ts';
import { toSaleLine } from './sale-lines.ts';
import { buildCheckoutFields, buildPaymentMetadata } from './sale-metadata.ts';
import { leaveCharge, payCash } from './tender-actions.ts';

useTestDatabase();
const cloud = useTestCloud();
const storeId = DEMO_OUTLETS.adum.id;
const tax = resolveStoreTaxConfig({ country_code: 'GH' });
/**
 * Two units at 5000 make the 10000 that most terms below use, and the 2 is what soldOnce expects
 * to leave the stock.
 */
const rice = withQuantity(
  buildCartLine({ id: demoProductId('NP-101'), name: 'Rice', price_cents: 5000, discount_cap: null }, null),
  2,
);
const items = [toSaleLine(rice, tax, null)];
const CHARGE = { method: 'POST', path: '/payments/direct-receive' };
let device: TestDevice;
let dialogs: string[];
/**
 * The text of the button that the cashier presses on the next sheet. Tests change it to agree to a
 * warning.
 */
let answer: string;

beforeEach(async () => {
  device = resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs();
  // The mobile money tests count on the last digit of the wallet number to decide the outcome: 1
  // pays at once, 2 declines, 3 keeps waiting.
  await cloud.configure({ wallet_outcomes: true });
  // These tests count charges and payouts, so the demo business's own must go.
  for (const table of ['charges', 'payout_profiles', 'payouts']) cloud.cloud.db.run(`DELETE FROM ${table}`);
  useSyncAttentionStore.setState({ lastSyncAt: nowMs() });
  dialogs = [];
  answer = 'Cancel';
  // Titles are collected in order, so a test can tell which warnings came up and how often. If no
  // button carries the answer, the first one is pressed.
  registerActionSheet((request) => {
    if (!request) return;
    dialogs.push(request.title);
    answerActionSheet(request.buttons.find(({ text }) => text === answer) ?? request.buttons[0]);
  });
});
// Takes the spy off durableStorage again, which would otherwise make saving fail in later tests.
afterEach(() => void vi.restoreAllMocks());

const charges = () => cloud.rows('charges');

/**
 * Matching against a list of one also fixes its length, so a sale that moved stock twice fails
 * here.
 */
async function soldOnce(id: string) {
  expect(await cloud.rows('inventory_adjustments', { reference_id: id })).toMatchObject([{ quantity_change: -2 }]);
  return cloud.row('sales', id);
}

/**
 * A negative balance is store credit and a positive one is debt: -3000 gives the customer 3000 to
 * spend. The ids are fixed, so later ledger entries in a test use c2.
 */
async function customerWith(balance: number) {
  const id = 'saver';
  await cloud.change('customers', 'create', { id, name: 'Saver', phone: '0209998887' });
  await cloud.change('credit_transactions', 'create', { id: 'c1', customer_id: id, amount_cents: balance });
  return id;
}

/**
 * Puts the rice on the till as cart-1 and builds the payment from that same cart, so that the sale
 * id, the goods and the metadata agree. Calling it again resets the quantity to 2 under the same
 * sale id.
 */
async function sale(customerId: string | null = null): Promise<Payment> {
  useCartStore.setState({
    storeId,
    saleId: 'cart-1',
    items: [rice],
    checkout: { ...EMPTY_CART_CHECKOUT, customerId },
  });
  const cart = useCartStore.getState();
  // Tests that pass an id create the customer in the cloud and download the store before they get
  // here.
  const customer = customerId ? await getCustomerById(customerId) : null;
  const cashier = { id: DEMO_PEOPLE.akosua.id, username: 'akosua' };
  return {
    amount: 10000,
    currency: 'GHS',
    metadata: buildPaymentMetadata({ storeId, cashier, customer, cart, tax }),
    checkoutFields: buildCheckoutFields(customer, cart),
    items,
    customer,
    fulfillmentMode: 'take_now',
    applyCredit: true,
    chequesEnabled: false,
  };
}

describe('mobile money', () => {
  const terms: MomoTerms = {
    amountCents: 10000,
    currency: 'GHS',
    storeId,
    items,
    taxCents: items[0]?.tax_cents,
    fulfillmentMode: 'take_now',
  };

  // The subject is cart:1 on every call, so a second flow meets whatever charge the first one left
  // behind.
  function open(phone = '0244000000') {
    const flow = createMomoFlow('cart:1', { phone });
    return {
      ...flow,
      state: flow.store.getState,
      // A prompt relies on the check before it, so both get the same terms.
      async charge(given = terms) {
        await flow.check(given);
        await flow.prompt(given);
      },
      // The cloud's clock moves before the poll, because a waiting wallet approves or declines
      // only after some time. With 0 the flow polls without any time passing.
      async wait(ms = 4000) {
        await cloud.advanceClock(ms);
        await flow.poll();
        return flow.store.getState().phase;
      },
    };
  }

  // Each row holds the last digit, the phase after the charge, the phase after a wait, the number
  // of charges in the cloud and a piece of the message. Digits 4 and 6 are turned down at entry,
  // so no charge is counted for them.
  test.each([
    [0, 'waiting', 'paid', 1, null],
    [1, 'paid', 'paid', 1, null],
    [2, 'waiting', 'failed', 1, 'did not approve'],
    [3, 'waiting', 'waiting', 1, 'approve the prompt'],
    [4, 'entry', 'entry', 0, 'not active'],
    [5, 'review', 'review', 1, 'Do not charge again'],
    [6, 'entry', 'entry', 0, 'not registered'],
    [7, 'waiting', 'paid', 1, null],
  ])('a wallet ending in %d: %s, then %s', async (digit, first, last, count, message) => {
    const flow = open(`024400000${digit}`);
    await flow.charge();
    // Array elements are evaluated from left to right, so the first phase is read before the wait
    // moves the clock.
    expect([flow.state().phase, await flow.wait()]).toEqual([first, last]);
    // A null in the table is compared as null. Otherwise the message only has to contain the given
    // piece.
    expect(flow.state().message).toEqual(message && expect.stringContaining(message));
    expect(await charges()).toHaveLength(count);
    const paid = flow.handOver();
    // The first handOver gives the payment and the second gives null, so one payment cannot be
    // finished twice from this flow. A charge under review is handed over as well, and its sale
    // must exist too.
    expect([paid !== null, flow.handOver()]).toEqual([['paid', 'review'].includes(last), null]);
    if (paid)
      expect(await soldOnce(paid.saleId)).toMatchObject({
        buyer_payment_status: 'paid',
        store_funds_status: 'in_escrow',
        tax_breakdown: { components: items[0]?.metadata.tax_components },
      });
  });

  test('who owes a part, as store credit was spent while the prompt was out, is named on the receipt', async () => {
    const customerId = await customerWith(-3000);
    wireSyncEngine();
    await downloadAndBootstrapStore(storeId);
    const memo = await sale(customerId);
    // finishMobileMoneySale finds the charge through the cart on the till, which sale() has set to
    // cart-1, so the subject has to carry that id.
    const flow = createMomoFlow('cart:cart-1', { phone: '0244000000' });
    // The prompt asks for 7000 because 3000 of credit should cover the rest. Then 2000 of that
    // credit is spent before the approval, which leaves 1000 applied and 2000 owed.
    const asked = { ...terms, customerId, amountCents: 7000, saleTotalCents: 10000, memo };
    await flow.check(asked);
    await flow.prompt(asked);
    await cloud.change('credit_transactions', 'create', { id: 'c2', customer_id: customerId, amount_cents: 2000 });
    await cloud.advanceClock(4000);
    await flow.poll();
    expect(await finishMobileMoneySale(flow.handOver()!)).toMatchObject({
      record: { part_paid: true, metadata: { creditApplied: 1000, debtAmount: 2000, amountReceived: 7000 } },
    });
  });

  // In one case the request is lost on its way to the cloud, in the other only the answer is. The
  // till cannot tell them apart, so both must end with one charge.
  test.each(['before', 'after'] as const)(
    'a charge lost %s the cloud is taken up after a reload, also offline',
    async (drop) => {
      await cloud.addRule({ when: CHARGE, do: { drop } });
      await open().charge();
      const flow = open('');
      device.setOnline(false);
      // Without a connection the poll learns nothing. The phase has to stay at waiting, since
      // falling back to entry would invite a second charge.
      expect(await flow.wait(0)).toBe('waiting');
      device.setOnline(true);
      // One poll takes the charge up again with no time passing, and the next comes after the
      // clock has moved, when it is approved.
      await flow.wait(0);
      expect(await flow.wait()).toBe('paid');
      expect(await charges()).toHaveLength(1);
    },
  );

  test('a decline brings a new key; going back to the same number does not', async () => {
    const flow = open('0244000002');
    await flow.charge();
    flow.back();
    // The first prompt is still out, so this one must not become a charge of its own, and the
    // count below stays at 1.
    await flow.charge();
    expect([await flow.wait(), (await charges()).length]).toEqual(['failed', 1]);
    flow.back();
    // The first charge has failed and can no longer be paid, so the same number may be charged
    // anew and the count goes to 2.
    await flow.charge();
    expect([flow.state().phase, (await charges()).length]).toEqual(['waiting', 2]);
  });

  test("another number is prompted only on the cashier's word while the first may still approve", async () => {
    const flow = open('0244000003');
    await flow.charge();
    flow.back();
    flow.setPhone('0244000001');
    await flow.charge();
    // The sheet was answered with Cancel, so the second wallet was not charged.
    expect([dialogs, (await charges()).length]).toEqual([['Earlier payment still open'], 1]);
    answer = 'Take another payment';
    flow.back();
    flow.setPhone('0244000001');
    await flow.charge();
    // Wallet 1 pays at once while wallet 3 keeps waiting, so this phase proves that the second
    // prompt went out.
    expect(flow.state().phase).toBe('paid');
  });

  test('a changed number or amount, an expired proof and a full disk all charge nothing', async () => {
    const flow = open();
    // Each of these runs between check and prompt and spoils one thing that the prompt depends on:
    // the number, the amount, the age of the proof, or the place where the charge is saved. The
    // full disk comes last because its mock stays in force until the test ends.
    const spoilers = [
      () => flow.setPhone('0244000001'),
      () => flow.check({ ...terms, amountCents: 500 }),
      () => cloud.advanceClock(301_000),
      () => vi.spyOn(durableStorage, 'saved').mockRejectedValue(new Error('Full')),
    ];
    for (const spoil of spoilers) {
      await flow.check(terms);
      // Some spoilers return a promise and others may not, and await takes both.
      await spoil();
      await flow.prompt(terms);
      // The device must keep no open charge either, or an attempt that charged nothing would bar
      // the next payment.
      expect([flow.state().phase, await charges(), openCharges()]).toEqual(['entry', [], []]);
    }
  });

  test('a payment that was seen paid stays paid when the line goes down', async () => {
    await open('0244000001').charge();
    device.setOnline(false);
    // With the line down, both answers can come only from what the device has kept about the
    // charge.
    expect([open().state().phase, await makeWayForPayment('cart:1')]).toEqual(['paid', 'paid']);
  });

  test("a cart that is rung up again prompts the same wallet only on the cashier's word", async () => {
    await open().charge();
    // The subject differs but the wallet is the same, and the charge of cart:1 may still be
    // approved. Cancel therefore leaves the count at 1.
    const again = createMomoFlow('cart:2', { phone: '0244000000' });
    await again.check(terms);
    await again.prompt(terms);
    expect([dialogs, (await charges()).length]).toEqual([['Earlier payment still open'], 1]);
  });

  test('a paid charge that nobody finished bars other money only until the cashier has been told', async () => {
    await open('0244000001').charge();
    expect(await mayPayAgain('cart:1')).toBe(false);
    answer = 'Take another payment';
    // openCharges is read after the cashier has agreed, and by then the paid charge has been
    // dropped from the list.
    expect([await mayPayAgain('cart:1'), openCharges()]).toEqual([true, []]);
  });

  test('a void waits for a prompt that the customer may still approve, not for money that it gives back', async () => {
    await open().charge();
    expect([await mayVoidSale('cart:1'), dialogs]).toEqual([false, ['Earlier payment still open']]);
    answer = 'Void anyway';
    // Only the first of these calls asks. The second passes without a sheet, which the count of 2
    // dialogs confirms.
    expect([await mayVoidSale('cart:1'), await mayVoidSale('cart:1')]).toEqual([true, true]);
    expect(dialogs).toHaveLength(2);
    // This charge is paid at once and a void gives the money back, so no third dialog appears.
    await open('0244000001').charge();
    expect([await mayVoidSale('cart:1'), dialogs.length]).toEqual([true, 2]);
  });

  test('a sale that the till objects to prompts nobody', async () => {
    const flow = open();
    await flow.charge({ ...terms, findProblem: async () => 'Below the minimum order.' });
    expect([flow.state().message, await charges()]).toEqual(['Below the minimum order.', []]);
  });

  test("a coupon's sale is recorded at what was charged, with its discount and less tax", async () => {
    const flow = open('0244000001');
    const coupon = { couponCode: 'AKWAABA5', notes: 'With a coupon' };
    // The discount of 500 is the 10000 of the goods less the 9500 charged. The tax of 1583 is
    // handed over with the terms and must arrive unchanged.
    await flow.charge({ ...terms, amountCents: 9500, taxCents: 1583, ...coupon });
    const { saleId } = flow.handOver()!;
    expect(await soldOnce(saleId)).toMatchObject({
      total_cents: 9500,
      tax_cents: 1583,
      discount_cents: 500,
      notes: 'With a coupon',
      buyer_payment_status: 'paid',
    });
    expect((await cloud.row('transactions', saleId)).metadata).toMatchObject({ coupon_code: 'AKWAABA5' });
  });

  test('an event about the sale does not show "Paid" by itself', async () => {
    const flow = open('0244000003');
    await flow.charge();
    // The event says in_escrow, yet the phase stays at waiting, and the last request has to be a
    // verify: the flow asks the cloud instead of believing the event.
    await flow.hear({ id: flow.state().charge?.saleId, changes: { store_funds_status: 'in_escrow' } });
    expect([flow.state().phase, device.requests.at(-1)?.path]).toEqual([
      'waiting',
      expect.stringContaining('/verify/'),
    ]);
  });

  // In the first row 3000 of credit and 7000 from the wallet pay for 10000, so the balance goes
  // from -3000 to 0. In the second a debt of 3000 less a payment of 2000 leaves 1000.
  test.each([
    ['with store credit', -3000, { amountCents: 7000, saleTotalCents: 10000 }, 0],
    ['onto an account', 3000, { amountCents: 2000, items: [] }, 1000],
  ])('%s the cloud writes the ledger', async (_, before, change, after) => {
    const customerId = await customerWith(before);
    await open('0244000001').charge({ ...terms, customerId, ...change });
    expect(await cloud.row('customers', customerId)).toMatchObject({ credit_balance_cents: after });
  });

  test('money on an account is held, and paid out once by somebody who may', async () => {
    const flow = open('0244000001');
    // Without items the charge is a payment onto the account, and it is listed among the collected
    // money instead of as a sale.
    await flow.charge({ ...terms, items: [], customerId: await customerWith(3000) });
    const selection = { storeId, items: [{ type: 'collect' as const, id: flow.handOver()!.paymentRef }] };
    // The end lies one second ahead, so that a payment made just now falls inside the range.
    const held = async () =>
      (await paymentService.listCollectEscrow(storeId, { endDate: new Date(nowMs() + 1000) })).payments;
    expect(await held()).toMatchObject([{ amount_cents: 10000, payout_status: 'held', customer_name: 'Saver' }]);
    // The first user gets no preview. The same selection goes through below, once abena has signed
    // in and a payout profile exists.
    expect(await paymentService.previewPayoutPosEscrowBatch(selection)).toMatchObject({ success: false });

    await signInAs('abena');
    expect(await paymentService.getStorePayoutProfile(storeId)).toBeNull();
    const account = { account_name: 'Shop', account_number: '0244111222', mobile_network: 'mtn-gh' };
    await (await cloud.signIn('abena')).succeed('PUT', `/stores/${storeId}/payout-profile`, account);
    const { preview } = await paymentService.previewPayoutPosEscrowBatch(selection);
    // The batch names the profile from the preview, and submit adds the expected amount. An amount
    // that does not match, such as 1 against 10000, is turned down.
    const batch = { ...selection, idempotencyKey: 'k', expectedProfileId: preview!.payout_profile!.id };
    const submit = (expectedAmountCents: number) =>
      paymentService.payoutPosEscrowBatch({ ...batch, expectedAmountCents });
    expect((await submit(1)).message).toContain('has changed');
    // Both calls carry the key 'k', so the second returns the batch of the first and pays nothing
    // more.
    expect((await submit(10000)).batch?.id).toBe((await submit(10000)).batch!.id);
    // The payment is already part of a batch, so paying it out singly as well has to fail.
    await expect(paymentService.payoutPosCollectEscrow(selection.items[0]!.id, storeId)).rejects.toThrow('under way');
    await paymentService.reconcileEscrowPayoutBatches(storeId);
    await paymentService.reconcileEscrowPayoutBatches(storeId);
    expect(await held()).toMatchObject([{ payout_status: 'paid' }]);
  });
});

describe('card', () => {
  const charge = (payment: Payment) => chargeCard(payment, 'ama@example.com');
  // Plays the customer in the checkout window. The reference is that of the first open charge, so
  // a card must have been charged before this is called.
  const customerDoes = (what: string) =>
    cloud.call('POST', `/payments/checkout/${openCharges()[0]?.reference}/${what}`);
  // Exact cash for the sale of 10000, so there is no change and no credit or debt to settle.
  const cash = {
    amountReceived: 10000,
    change: 0,
    creditApplied: 0,
    newCredit: 0,
    debtCleared: 0,
    changeToCredit: false,
    balanceByCheque: false,
  };

  test('an open charge is verified before any other payment, and outlives a lost answer', async () => {
    const payment = await sale();
    expect(await charge(payment)).toEqual({ kind: 'needs_verifying' });
    expect(await verifyCard()).toMatchObject({ message: 'Waiting for the customer to approve' });
    // The customer may still pay the open charge, and the cashier answers Cancel, so neither a
    // second card nor cash goes ahead.
    expect([await charge(payment), await payCash(payment, cash)]).toEqual([{ kind: 'stopped' }, { kind: 'stopped' }]);
    await customerDoes('pay');
    await cloud.addRule({ when: { path: '/payments/verify/*' }, do: { status: 500 } });
    // A server error is no definite failure, so the charge has to survive this refusal. Cash is
    // then stopped as already paid, and the last verify finishes the sale.
    expect(await verifyCard()).toMatchObject({ kind: 'refused' });
    expect(await payCash(payment, cash)).toEqual({ kind: 'already_paid', method: 'card' });
    const [{ id }, ...others] = await charges();
    expect([await verifyCard(), others]).toMatchObject([{ record: { id, payment_reference: id } }, []]);
    expect(await soldOnce(id)).toMatchObject({ total_cents: 10000, buyer_payment_status: 'paid' });
  });

  test('the goods stand as the card was charged for them, until that is given up or has failed', async () => {
    await charge(await sale());
    const quantityAfter = (quantity: number) => {
      // A refused change leaves the cart as it was and shows a toast, so the quantity is read back
      // from the store.
      updateQuantity(rice.id, quantity);
      return useCartStore.getState().items[0]?.quantity;
    };
    expect([quantityAfter(3), useToastStore.getState().message]).toEqual([2, SALE_STANDS_MESSAGE]);
    await customerDoes('decline');
    // The till learns of the decline a little later, so the change is tried until it is let
    // through.
    await vi.waitFor(() => expect(quantityAfter(3)).toBe(3));
    // Ringing up the sale again puts the quantity back to 2, which is why the next line starts
    // from 2.
    await charge(await sale());
    answer = 'Take another payment';
    expect([quantityAfter(3), await leaveCharge(), quantityAfter(3)]).toEqual([2, null, 3]);
  });

  test("the receipt is the sale's, whatever the gateway calls its payment", async () => {
    await charge(await sale());
    await customerDoes('pay');
    // The sale id in the answer differs from the charge's id, so the test shows which of them
    // becomes the record's id and which its payment reference.
    await cloud.addRule({ when: { path: '/payments/verify/*' }, do: { merge: { sale_id: 'sale-9' } } });
    const [{ id }] = await charges();
    expect(await verifyCard()).toMatchObject({ record: { id: 'sale-9', payment_reference: id } });
  });

  test('a card that is paid while the cashier reads the warning stops the cash', async () => {
    const payment = await sale();
    await charge(payment);
    // Here the customer pays between the warning and the cashier's answer. What the till knew when
    // it asked is out of date by then, so payCash has to look again before it takes the cash.
    registerActionSheet(async (request) => {
      if (!request) return;
      await customerDoes('pay');
      answerActionSheet(request.buttons.find(({ text }) => text === 'Take another payment'));
    });
    expect(await payCash(payment, cash)).toEqual({ kind: 'already_paid', method: 'card' });
  });

  test('a card that was given up and then paid returns to its cart if nothing else paid for it', async () => {
    const payment = await sale();
    await charge(payment);
    answer = 'Take another payment';
    // Receiving 1 for a sale of 10000 is refused, but by then the card has been given up. The cart
    // is still unpaid, so the late card payment can return to it.
    expect((await payCash(payment, { ...cash, amountReceived: 1 })).kind).toBe('refused');
    await customerDoes('pay');
    // Moves the paid charge back to the cart, where the next payCash meets it.
    await settleLeftCharges(storeId);
    expect(await payCash(payment, cash)).toEqual({ kind: 'already_paid', method: 'card' });
  });

  test('store credit that grew after the charge stays with the customer', async () => {
    const id = await customerWith(-3000);
    wireSyncEngine();
    await downloadAndBootstrapStore(storeId);
    await charge(await sale(id));
    await upsertRow('credit_transactions', { id: 'c2', customer_id: id, store_id: storeId, amount_cents: -9000 });
    // The balance is written along with its ledger entry: -3000 and -9000 make -12000. The sale
    // may use only the 3000 it was charged for, so -9000 remains.
    await upsertRow('customers', { id, credit_balance_cents: -12000 });
    await customerDoes('pay');
    expect(await verifyCard()).toMatchObject({ record: { metadata: { creditApplied: 3000 } } });
    expect(await getRow('customers', id)).toMatchObject({ credit_balance_cents: -9000 });
  });

  test('no card is asked for once another window has taken cash', async () => {
    const payment = await sale();
    // A transaction under the cart's sale id plays the cash sale of the other window.
    await upsertRow('transactions', { id: 'cart-1', store_id: storeId, total_cents: 10000 });
    expect([await charge(payment), openCharges()]).toEqual([{ kind: 'sold_elsewhere', saleId: 'cart-1' }, []]);
  });

  test('a declined card frees the cart', async () => {
    await charge(await sale());
    await customerDoes('decline');
    // The list is read after verifyCard has finished, so its being empty shows that the failure
    // dropped the charge.
    expect([(await verifyCard()).kind, openCharges()]).toEqual(['refused', []]);
  });

  // The third host merely begins like the name of the local machine, so a check of how the address
  // starts would let it through.
  test.each(['javascript:alert(1)', 'http://pay.example.com/x', 'http://localhost.evil.com/', 'file:///etc/passwd'])(
    '%s is not opened',
    async (authorization_url) => {
      await cloud.addRule({ when: { path: '/payments/initiate' }, do: { merge: { payment: { authorization_url } } } });
      expect(await charge(await sale())).toMatchObject({ message: expect.stringContaining('not secure') });
    },
  );

  test('store credit that shrank after the charge leaves a debt, and a cleared cart loses no paid sale', async () => {
    const id = await customerWith(-3000);
    wireSyncEngine();
    await downloadAndBootstrapStore(storeId);
    await charge(await sale(id));
    // Of the 3000 in credit that the charge counted on, 2000 goes elsewhere, which leaves a
    // balance of -1000.
    await upsertRow('credit_transactions', { id: 'c2', customer_id: id, store_id: storeId, amount_cents: 2000 });
    await upsertRow('customers', { id, credit_balance_cents: -1000 });
    await customerDoes('pay');
    // The cart is still on the till, so its charge is not a left one and the cashier hears
    // nothing.
    await settleLeftCharges(storeId);
    expect(dialogs).toEqual([]);
    // With the cart gone the next run takes the charge up and saves the sale from what was kept
    // with it.
    clearCart();
    await settleLeftCharges(storeId);
    expect([dialogs, openCharges()]).toEqual([['An earlier payment went through'], []]);
    const saved = await getRow('transactions', 'cart-1');
    expect(JSON.parse(saved!.metadata!)).toMatchObject({
      amountReceivedCents: 7000,
      creditApplied: 1000,
      debtAmount: 2000,
    });
    // The remaining 1000 of credit is used up and the missing 2000 becomes debt, so the balance
    // goes from -1000 to 2000.
    expect(await getRow('customers', id)).toMatchObject({ credit_balance_cents: 2000 });
  });
});
