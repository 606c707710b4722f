/*
 * Runs the till's tenders against the database of a stocked outlet and checks what they leave
 * behind: the outcome, the sale row, the customer's balance and the stock. `sale` fills the cart
 * store and derives a payment from it, `cash` settles an amount and hands it to `payCash`, and
 * `recordOf` unwraps the outcome. The cart store is shared between the tests and a payment is
 * checked against it, so a test that wants its own cart state sets it after calling `sale`.
 * Amounts are cents; a positive balance is debt, a negative one store credit.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getRow, upsertRow, upsertRows } from '#db/rows.ts';
import { nowMs } from '#lib/time.ts';
import { resolveStoreTaxConfig } from '#lib/trade/money/tax-config.ts';
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { setNetworkOnline } from '#platform/network.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { buildReceiptAccountNoteLines, buildReceiptStatus } from '#services/sales/receipt-data.ts';
import { EMPTY_CART_CHECKOUT, useCartStore } from '#state/cart-store.ts';
import type { CartCheckout, PartnerPricing } from '#state/cart-types.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { buildCartLine } from '../cart/line.ts';
import { withQuantity } from '../cart/unit.ts';
import { type CashEntry, settleCash } from './cash-tender.ts';
import { chargeCard } from './gateway-actions.ts';
import { closeOpenSale, dropCartIfSold } from './open-sale.ts';
import { chargeOf, type Payment, planFor, type TenderOutcome } from './payment.ts';
import { toSaleLine } from './sale-lines.ts';
import { buildCheckoutFields, buildPaymentMetadata, withCoupon } from './sale-metadata.ts';
import { bookCashOnDelivery, chargeOnAccount, completeWithCredit, payByCheque, payCash } from './tender-actions.ts';

const { db, stock } = useStockedOutlet();
const tax = resolveStoreTaxConfig({ country_code: 'GH' });
/**
 * Two at 5000 make the 10000 that the expected amounts below start from. Each sale of it takes 2
 * from stock, so a floor of 100 drops to 98.
 */
const milk = withQuantity(buildCartLine({ id: 'milk', name: 'Milk', price_cents: 5000, discount_cap: null }, null), 2);
/**
 * The spaces around the number are deliberate: the cheque test expects '001' in the saved details.
 */
const form = { chequeNumber: ' 001 ', bankCode: 'gcb', chequeDate: '2026-03-05', dueDate: '2026-04-05' };

beforeEach(async () => {
  useSyncAttentionStore.setState({ lastSyncAt: nowMs() });
  // `owing` starts 3000 in debt. `saver` has 3000 of credit, less than the cart costs, and `rich`
  // has 20000, more than it costs, so the two show credit that covers part of a sale and credit
  // that covers it all.
  const balances = { kojo: 0, owing: 3000, saver: -3000, rich: -20000, firm: 0 };
  await upsertRows(
    'customers',
    Object.entries(balances).map(([id, credit_balance_cents]) => ({
      id,
      name: id,
      store_id: 'adum',
      credit_balance_cents,
    })),
  );
});
// Some tests spy on `processPayment`; without this their failures would carry over into the tests
// that follow.
afterEach(() => void vi.restoreAllMocks());

/** A cart of 10000, as the sheet holds it. */
async function sale(customerId: string | null = null, checkout: Partial<CartCheckout> = {}): Promise<Payment> {
  // The visit and the partner pricing are cleared as well, because other tests put them into the
  // same store and would otherwise change this cart.
  useCartStore.setState({
    storeId: 'adum',
    items: [milk],
    activeVisit: null,
    partnerPricing: null,
    checkout: { ...EMPTY_CART_CHECKOUT, customerId, ...checkout },
  });
  const cart = useCartStore.getState();
  const customer = customerId ? await getCustomerById(customerId) : null;
  return {
    amount: 10000,
    currency: 'GHS',
    metadata: buildPaymentMetadata({ storeId: 'adum', cashier: { id: 'kofi', username: 'kofi' }, customer, cart, tax }),
    checkoutFields: buildCheckoutFields(customer, cart),
    items: [toSaleLine(milk, tax, null)],
    customer,
    fulfillmentMode: cart.checkout.fulfillmentMode,
    applyCredit: true,
    chequesEnabled: true,
  };
}

/**
 * Takes the same route as a cashier's entry: the plan says how much store credit goes in and what
 * is owed, `settleCash` divides the cash received, and `payCash` records the result. `options`
 * switches on one of the choices that are off by default.
 */
function cash(payment: Payment, amountReceived: number, options: Partial<CashEntry> = {}) {
  const { creditAppliedCents: creditApplied, owedCents } = planFor(payment, 'cash');
  const entry = { clearDebt: false, changeToCredit: false, balanceByCheque: false, amountReceived, ...options };
  return payCash(payment, settleCash({ chargeCents: chargeOf(payment), creditApplied, owedCents }, entry));
}

function recordOf(outcome: TenderOutcome) {
  // Throwing the whole outcome puts a refusal's message into the test report, which a failed
  // comparison of `kind` would not show.
  if (outcome.kind !== 'sold') throw new Error(JSON.stringify(outcome));
  return outcome.record;
}

const balanceOf = async (id: string) => (await getRow('customers', id))?.credit_balance_cents;
const salesCount = async () => (await db.all('SELECT id FROM sales')).length;

describe('cash', () => {
  // The columns are customer, cash received, options, change, balance afterwards and receipt
  // notes. For example, `owing` hands over 15000 for 10000: of the 5000 left over, 3000 clears the
  // debt and 2000 is change. `saver` hands over 5000: 3000 of credit brings the balance from -3000
  // to 0, and the missing 2000 takes it to 2000.
  test.each([
    ['kojo', 12000, {}, 2000, 0, []],
    ['kojo', 9000, {}, 0, 1000, ['1000 added to customer debit']],
    ['kojo', 9000, { changeToCredit: true }, 0, 1000, ['1000 added to customer debit']],
    ['kojo', 12000, { changeToCredit: true }, 0, -2000, ['2000 credited to customer account']],
    ['owing', 15000, {}, 5000, 3000, []],
    ['owing', 15000, { clearDebt: true }, 2000, 0, ['3000 cleared from customer debit']],
    ['owing', 11000, { clearDebt: true }, 0, 2000, ['1000 cleared from customer debit']],
    ['saver', 10000, {}, 3000, 0, ['Store credit applied: 3000']],
    ['saver', 5000, {}, 0, 2000, ['Store credit applied: 3000', '2000 added to customer debit']],
    ['rich', 0, {}, 0, -10000, ['Store credit applied: 10000']],
  ])('%s hands over %i %o', async (customer, received, options, change, balance, notes) => {
    const record = recordOf(await cash(await sale(customer), received, options));
    expect(record.metadata.change).toBe(change);
    expect(buildReceiptAccountNoteLines(record, String)).toEqual(notes);
    // Little cash alone does not make a sale partial: `rich` hands over 0 and is still completed,
    // since credit covers it. Nor does a balance alone: `owing` keeps an old debt after paying in
    // full.
    expect(buildReceiptStatus(record)).toBe(received < 10000 && balance > 0 ? 'Partial' : 'completed');
    expect(await balanceOf(customer)).toBe(balance);
    // The sale is booked at its full total and tax however it was paid; credit and debt move only
    // the balance.
    expect(await getRow('transactions', record.id)).toMatchObject({ total_cents: 10000, tax_cents: 1667 });
  });

  test('a cheque for the balance records nothing until it is taken, then one sale with all three parts', async () => {
    const payment = await sale('saver');
    const split = { cashReceived: 4000, creditApplied: 3000, chequeAmount: 3000 };
    // The charge of 10000 splits into 4000 in cash, 3000 of credit and 3000 left for the cheque.
    expect(await cash(payment, 4000, { balanceByCheque: true })).toEqual({ kind: 'needs_cheque', split });
    expect(await salesCount()).toBe(0);

    // These parts add up to 9000 against a charge of 10000, so the split no longer fits the sale
    // and has to be refused.
    const stale = { ...split, chequeAmount: 2000 };
    expect(await payByCheque(payment, { form, banksCount: 1, split: stale })).toMatchObject({ kind: 'refused' });
    const record = recordOf(await payByCheque(payment, { form, banksCount: 1, split }));
    expect(record.metadata).toMatchObject({ cheque_details: { cheque_number: '001', amount_cents: 3000 } });
    // The balance goes from -3000 to 3000: the credit is spent, and the cheque's 3000 counts as
    // owed until it clears.
    expect(await balanceOf('saver')).toBe(3000);
  });
});

// The last three columns are the sale's status, the balance afterwards and the stock left on the
// floor. `saver` ends at 7000 because the whole 10000 is added to -3000. Cash on delivery leaves
// the floor at 100, as booking it does not take the goods out yet.
test.each([
  ['on account', 'saver', chargeOnAccount, 'pending', 7000, 98],
  ['on account', 'rich', chargeOnAccount, 'completed', -10000, 98],
  ['on delivery', 'kojo', bookCashOnDelivery, 'pending', 10000, 100],
  ['by cheque', 'saver', (p: Payment) => payByCheque(p, { form, banksCount: 1, split: null }), 'completed', 7000, 98],
  ['by card', 'rich', (p: Payment) => completeWithCredit(p, 'card'), 'completed', -10000, 98],
])('%s for %s', async (_, customer, action, status, balance, floor) => {
  expect(recordOf(await action(await sale(customer))).status).toBe(status);
  expect([await balanceOf(customer), (await stock()).floor]).toEqual([balance, floor]);
});

/**
 * Each case is a function, so its cart and database changes happen inside its own test, after
 * `beforeEach` has set up the customers.
 */
const refusals: [string, () => Promise<TenderOutcome>][] = [
  ['Partial payments are not allowed for this customer', async () => cash(await sale(), 9000)],
  ['Select a named customer to charge On account.', async () => chargeOnAccount(await sale())],
  [
    'Select a named customer to take a cheque.',
    async () => payByCheque(await sale(), { form, banksCount: 1, split: null }),
  ],
  [
    'Select a bank',
    async () => payByCheque(await sale('kojo'), { form: { ...form, bankCode: '' }, banksCount: 1, split: null }),
  ],
  ['Payment configuration not loaded', async () => chargeCard(await sale(), 'ama@example.com')],
  [
    'No internet connection. Card payments require internet.',
    async () => {
      setNetworkOnline(false);
      return chargeCard(await sale(), 'ama@example.com');
    },
  ],
  [
    'This customer card belongs to another outlet. Pick the customer again from this outlet.',
    async () => {
      // The customer has to move before `sale` runs, since that is where the payment gets its copy
      // of the customer.
      await upsertRow('customers', { id: 'kojo', store_id: 'tafo' });
      return cash(await sale('kojo'), 10000);
    },
  ],
  [
    'The sale has just changed. Check the total and try again.',
    async () => {
      const payment = await sale();
      // The payment was made for two, and the cart now holds three.
      useCartStore.setState({ items: [withQuantity(milk, 3)] });
      return cash(payment, 10000);
    },
  ],
  ['The minimum order for Hotels is ₵150.00. Add ₵50.00 more.', () => sellUnderMinimum({ block: 1 })],
  [
    'Payment processing failed. Please try again.',
    async () => {
      // The database error must not reach the cashier: the action resolves to a refusal with a
      // general message instead of rejecting.
      vi.spyOn(paymentService, 'processPayment').mockRejectedValue(new Error('SQLITE_IOERR'));
      return cash(await sale(), 10000);
    },
  ],
];

/**
 * The cart's 10000 is 5000 short of the partner's minimum of 15000. `block` decides whether that
 * refuses the sale or lets it through.
 */
async function sellUnderMinimum({ block }: { block: number }): Promise<TenderOutcome> {
  await upsertRow('store_settings', { store_id: 'adum', block_partner_minimum_order: block });
  const payment = await sale('kojo');
  const partnerPricing = { partnerName: 'Hotels', effectiveMinimumOrderCents: 15000 } as PartnerPricing;
  // Set after `sale`, which resets the partner pricing to null.
  useCartStore.setState({ partnerPricing });
  return cash(payment, 10000);
}

test('an outlet that only warns of a partner’s minimum order sells under it', async () =>
  expect(await sellUnderMinimum({ block: 0 })).toMatchObject({ kind: 'sold' }));

test.each(refusals)('refuses and records nothing: %s', async (message, act) => {
  expect(await act()).toMatchObject({ kind: 'refused', message });
  // A refusal has to come before anything is written, so that the cashier can simply try again.
  expect(await salesCount()).toBe(0);
});

test.each([
  { block: 0, answer: 'Charge anyway', kind: 'sold' },
  { block: 0, answer: 'Cancel', kind: 'stopped' },
  { block: 1, answer: 'OK', kind: 'stopped' },
])('over the credit limit: $answer → $kind', async ({ block, answer, kind }) => {
  // A limit of 1000 lies below the 2000 that the sale would leave owing, so the question about the
  // limit comes up.
  await upsertRow('customer_profiles', { id: 'profile', kind: 'business', credit_limit_cents: 1000 });
  await upsertRow('customers', { id: 'saver', profile_id: 'profile' });
  await upsertRow('store_settings', { store_id: 'adum', block_business_credit_limit: block });
  // Stands in for the cashier by pressing the button with the given text as soon as a sheet is
  // requested. The request can be empty, hence the check.
  const unregister = registerActionSheet(
    (request) => request && answerActionSheet(request.buttons.find(({ text }) => text === answer)),
  );
  // 3000 of credit is spent as well, so 2000 would be owed.
  expect((await cash(await sale('saver'), 5000)).kind).toBe(kind);
  expect(await salesCount()).toBe(kind === 'sold' ? 1 : 0);
  unregister();
});

test('a coupon lowers the charge and its tax', async () => {
  const payment = await sale('kojo');
  // Only the metadata is replaced and the payment's `amount` stays at 10000, so the result shows
  // that the charge takes the coupon into account: 10000 less 4000 is 6000, of which 1000 is tax.
  const metadata = withCoupon(payment.metadata, { code: 'HOTEL', discountCents: 4000, validation: null });
  const { id, metadata: onReceipt } = recordOf(await cash({ ...payment, metadata }, 6000));
  expect(onReceipt.coupon_discount_cents).toBe(4000);
  expect(await getRow('transactions', id)).toMatchObject({ total_cents: 6000, tax_cents: 1000, subtotal_cents: 5000 });
  expect(await balanceOf('kojo')).toBe(0);
});

test('a sale on a visit takes its goods from the van', async () => {
  const payment = await sale('kojo', { fulfillSourceLocationId: 'floor' });
  // The checkout names the floor as its source, but the visit's bag location has to win. The visit
  // starts after `sale`, so the checkout fields are built again below.
  useCartStore.setState({ activeVisit: { visitId: 'v1', customerId: 'kojo', startedAt: '', bagLocationId: 'van' } });
  await cash({ ...payment, checkoutFields: buildCheckoutFields(payment.customer, useCartStore.getState()) }, 10000);
  expect(await stock()).toMatchObject({ floor: 100, van: 28 });
});

test('one cart sells once, and the same goods sell again to the next customer', async () => {
  const payment = await sale();
  // Both calls start before either has finished, as with a double press, and only one may write a
  // sale.
  await Promise.all([cash(payment, 10000), cash(payment, 10000)]);
  expect(await salesCount()).toBe(1);
  // Ends the open sale, so that equal goods in the next cart count as a new sale and not as a
  // repeat of this one.
  closeOpenSale(payment.items);
  await cash(await sale(), 10000);
  expect([await salesCount(), (await stock()).floor]).toEqual([2, 96]);
});

test.each([
  ['was recorded', true, { kind: 'sold', record: { metadata: { change: 2000 } } }],
  ['was not, and another window has sold the cart since', false, { kind: 'sold_elsewhere' }],
])('the answer to a payment gets lost: it %s', async (_, isRecorded, outcome) => {
  const payment = await sale();
  // The real function is kept before the spy replaces it, so the mock can still record a payment
  // without calling itself.
  const { processPayment } = paymentService;
  let payElsewhere = async () => {};
  // Only the first call loses its answer. The second `cash` reaches the real service if it gets
  // that far.
  vi.spyOn(paymentService, 'processPayment').mockImplementationOnce(async (request) => {
    const metadata = { ...request.metadata, cartItems: payment.items };
    if (isRecorded) await processPayment(request);
    else payElsewhere = async () => void (await processPayment({ ...request, metadata } as typeof request));
    throw new Error('No answer');
  });
  expect(await cash(payment, 12000)).toMatchObject({ kind: 'refused' });
  await payElsewhere();
  // In the recorded case the retry with 10000 returns the first sale, with the change of 2000 from
  // the 12000 handed over then, and does not sell again.
  expect(await cash(payment, 10000)).toMatchObject(outcome);
  expect(await salesCount()).toBe(1);
});

test('a cart that outlived its sale is emptied, and only that', async () => {
  // Refused, because a customer without a name can't pay in part. The cart is therefore unsold and
  // must be kept.
  await cash(await sale(), 9000);
  expect(await dropCartIfSold()).toBe(false);
  await cash(await sale(), 10000);
  expect(await dropCartIfSold()).toBe(true);
  expect(useCartStore.getState().items).toEqual([]);
});
