// The hands at a till: they fill the register's cart and take the money as its screens do. Part of the page's program.
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { getActiveVisit } from '#services/field/agent-visit-service.ts';
import { sellAtVisit } from '#services/field/visits/cart-visit.ts';
import { getLocalAgentBagLocationId } from '#services/inventory/van-stock.ts';
import { previewPosCouponTotals } from '#services/partners/pos-terms.ts';
import { loadOutletTax } from '#services/sales/outlet-tax.ts';
import { createMomoFlow, type MomoTerms } from '#services/sales/payments/online/momo-flow.ts';
import { forgetCharge } from '#services/sales/payments/online/open-charges.ts';
import { loadCustomerBook } from '#services/till/cart/partner-sync.ts';
import { setPartnerPricing } from '#services/till/cart/prices.ts';
import { filterPosSellableOptions } from '#services/till/cart/pricing.ts';
import { addToCart } from '#services/till/cart/quantities.ts';
import { CART_SUBJECT } from '#services/till/cart/standing.ts';
import { cartTotalCents } from '#services/till/cart/totals.ts';
import { type CashEntry, settleCash } from '#services/till/checkout/cash-tender.ts';
import { chargeCard, finishMobileMoneySale, verifyCard } from '#services/till/checkout/gateway-actions.ts';
import { closeOpenSale, saleIdOfCart } from '#services/till/checkout/open-sale.ts';
import {
  type CashThenCheque,
  chargeOf,
  type Payment,
  planFor,
  type TenderOutcome,
} from '#services/till/checkout/payment.ts';
import { toSaleLine } from '#services/till/checkout/sale-lines.ts';
import { buildCheckoutFields, buildPaymentMetadata, withCoupon } from '#services/till/checkout/sale-metadata.ts';
import { stockRefusal } from '#services/till/checkout/stock-check.ts';
import { bookCashOnDelivery, chargeOnAccount, payByCheque, payCash } from '#services/till/checkout/tender-actions.ts';
import { readRegisterProducts } from '#services/till/register/product.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';

/**
 * Also the single pause before a card is verified. A phone prompt is polled at most 60 times at
 * this distance, so a customer has about 60 × 2 s = 120 s, plus the time the polls take.
 */
const POLL_MS = 2000;

export interface Basket {
  storeId: string;
  customerId?: string;
  /**
   * `unit` has to equal an option's `uom_name` exactly; left out, the line is sold in the
   * product's base unit.
   */
  lines: { productId: string; quantity: number; unit?: string }[];
  /**
   * Has no effect together with `isFromVan`, and neither has `customerId`: openSale then returns
   * through sellAtVisit before it uses them.
   */
  isForLater?: boolean;
  /** From the rep's van, at the open visit. */
  isFromVan?: boolean;
  coupon?: string;
}

export type Tender = 'cash' | 'card' | 'mobile_money' | 'on_account' | 'cheque' | 'cod';

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function openSale({ storeId, customerId, isForLater, isFromVan }: Basket): Promise<void> {
  const { user } = useAuthStore.getState();
  if (!user) throw new Error('Nobody is signed in');
  useCartStore.setState({ storeId, userId: user.id });
  if (isFromVan) {
    const visit = await getActiveVisit(storeId, user.id);
    if (!visit) throw new Error('The rep is at no customer');
    return sellAtVisit(visit, await getLocalAgentBagLocationId(storeId, user.id), 'van_sale');
  }
  // The rest of `checkout` is kept, but a basket without a customer stores null, so that the buyer
  // of an earlier sale does not stay on this one.
  const { checkout } = useCartStore.getState();
  const fulfillmentMode = isForLater ? 'deliver_later' : 'take_now';
  useCartStore.setState({ checkout: { ...checkout, customerId: customerId ?? null, fulfillmentMode } });
  // A walk-in sets null on purpose: paymentOf works out the sale lines with the cart's partner
  // pricing, which must not be an earlier customer's.
  setPartnerPricing(customerId ? await loadCustomerBook(storeId, customerId) : null);
}

/** Leaves the sale in the cart, as the payment sheet is handed it. */
export async function ringUp(basket: Basket): Promise<Payment> {
  const { storeId, lines, coupon } = basket;
  // Comes before the lines, since addToCart is told neither the outlet nor the customer.
  await openSale(basket);
  const products = await readRegisterProducts(
    storeId,
    lines.map((line) => line.productId),
  );
  for (const { productId, quantity, unit } of lines) {
    const product = products.find(({ id }) => id === productId);
    if (!product) throw new Error(`The outlet does not sell ${productId}`);
    // With `unit: 'Carton'` this finds the option of that name, without a unit the one whose id is
    // `base_uom_id`. No match is passed on as null, and a falsy answer from addToCart throws with
    // the earlier lines still in the cart.
    const option = filterPosSellableOptions(product).find(({ uom_id, uom_name }) =>
      unit ? uom_name === unit : uom_id === product.base_uom_id,
    );
    if (!addToCart({ product, sellOption: option ?? null, quantityToAdd: quantity }))
      throw new Error(`${product.name} could not be added`);
  }
  const user = useAuthStore.getState().user;
  // The check is handed no lines, so it waits until the loop has added them all.
  const refusal = await stockRefusal(storeId, user?.id ?? '');
  if (refusal) throw new Error(refusal.message);
  return paymentOf(storeId, coupon);
}

/** Of what lies in the cart, maybe since before a reload. */
export async function paymentOf(storeId: string, coupon?: string): Promise<Payment> {
  // One snapshot, taken before the first await, feeds lines, metadata and total, so that they
  // describe the same cart.
  const cart = useCartStore.getState();
  const tax = await loadOutletTax(storeId);
  if (!tax) throw new Error('The till does not know the outlet');
  const customer = cart.checkout.customerId ? await getCustomerById(cart.checkout.customerId) : null;
  const items = cart.items.map((line) => toSaleLine(line, tax, cart.partnerPricing));
  const metadata = buildPaymentMetadata({ storeId, cashier: useAuthStore.getState().user, customer, cart, tax });
  const { customer_id, partner_id, subtotal_cents, total_cents } = metadata;
  const sale = { coupon_code: coupon, customer_id, partner_id, items, subtotal_cents, total_cents };
  const preview = coupon ? await previewPosCouponTotals(storeId, sale) : null;
  if (preview?.message) throw new Error(preview.message);
  // `amount` is the cart's total without the coupon; the discount travels in the metadata through
  // withCoupon.
  return {
    amount: cartTotalCents(cart.items),
    currency: 'GHS',
    metadata: withCoupon(
      metadata,
      coupon && preview ? { code: coupon, discountCents: preview.discountCents, validation: preview.validation } : null,
    ),
    checkoutFields: buildCheckoutFields(customer, cart),
    items,
    customer,
    fulfillmentMode: cart.checkout.fulfillmentMode,
    applyCredit: true,
    chequesEnabled: true,
  };
}

/** Follows the prompt on the customer's phone until the cloud has the money. */
export async function chargePhone(subject: string, phone: string, terms: MomoTerms) {
  const flow = createMomoFlow(subject, { phone, channel: 'mtn' });
  await flow.check(terms);
  await flow.prompt(terms);
  // Stops when the phase is no longer 'waiting', or after 60 polls. The loop does not judge the
  // result: handOver does, by giving nothing when there is no payment.
  for (let tries = 0; flow.store.getState().phase === 'waiting' && tries < 60; tries++) {
    await sleep(POLL_MS);
    await flow.poll();
  }
  const paid = flow.handOver();
  if (!paid) throw new Error(`The phone was not charged: ${flow.store.getState().message}`);
  return paid;
}

async function chargePhoneForSale(payment: Payment): Promise<TenderOutcome> {
  const { metadata, customer, items, currency, fulfillmentMode } = payment;
  // The phone is charged the plan's tender. When credit covers a part of the sale, the whole
  // charge is sent along as `saleTotalCents`.
  const plan = planFor(payment, 'mobile_money');
  // The subject carries the id of the sale in the cart, so takePayment may close that sale only
  // after this. The fixed number is used when there is no customer or no phone on record.
  const paid = await chargePhone(CART_SUBJECT + saleIdOfCart(), customer?.phone ?? '0244000009', {
    memo: payment,
    amountCents: plan.tenderCents,
    saleTotalCents: plan.partialCredit ? chargeOf(payment) : undefined,
    currency,
    storeId: metadata.store_id,
    customerId: customer?.id ?? null,
    visitId: metadata.visit_id,
    items,
    taxCents: metadata.tax_cents,
    fulfillmentMode,
  });
  return finishMobileMoneySale(paid);
}

export type CashOptions = Partial<CashEntry>;

const payCheque = (payment: Payment, split: CashThenCheque | null = null): Promise<TenderOutcome> =>
  payByCheque(payment, {
    form: { chequeNumber: '000123', bankCode: 'GCB', chequeDate: '2026-03-02', dueDate: '2026-03-09' },
    banksCount: 1,
    split,
  });

/**
 * Keyed by every Tender, so a tender added to the type does not compile until it has an entry
 * here.
 */
const TENDERS: Record<Tender, (payment: Payment, cash: CashOptions) => Promise<TenderOutcome>> = {
  async cash(payment, options) {
    const { creditAppliedCents: creditApplied, owedCents } = planFor(payment, 'cash');
    const chargeCents = chargeOf(payment);
    // By default the customer hands over the exact sum: a charge of 5000 with 1200 of credit
    // applied gives 3800. `options` is spread last, so { amountReceived: 2000, balanceByCheque:
    // true } replaces two defaults and leaves the other two.
    const amountReceived = chargeCents - creditApplied;
    const entry = { clearDebt: false, changeToCredit: false, balanceByCheque: false, amountReceived, ...options };
    const outcome = await payCash(payment, settleCash({ chargeCents, creditApplied, owedCents }, entry));
    // Cash that needs a cheque for the rest comes back with a split; the cheque's outcome then
    // counts for the whole sale.
    return outcome.kind === 'needs_cheque' ? payCheque(payment, outcome.split) : outcome;
  },
  async card(payment) {
    const started = await chargeCard(payment, 'buyer@example.com');
    // Any other outcome is final. Otherwise verifyCard is asked once after one pause, without a
    // retry.
    if (started.kind !== 'needs_verifying') return started;
    await sleep(POLL_MS);
    return verifyCard();
  },
  mobile_money: chargePhoneForSale,
  on_account: chargeOnAccount,
  cheque: (payment) => payCheque(payment),
  cod: bookCashOnDelivery,
};

/** The till must ask, and the cashier presses `answer`. */
async function answering<T>(answer: string, work: () => Promise<T>): Promise<T> {
  let isAsked = false;
  // When a sheet lacks the wanted button, its first button is pressed, so that `work` is not left
  // waiting for an answer. One matching sheet is enough, as `||=` never turns `isAsked` back to
  // false.
  const leave = registerActionSheet((request) => {
    const button = request?.buttons.find(({ text }) => text === answer);
    isAsked ||= Boolean(button);
    if (request) answerActionSheet(button ?? request.buttons[0]);
  });
  // `finally` takes the handler away also when `work` throws, or it would go on answering the
  // sheets of later payments.
  const result = await work().finally(leave);
  if (!isAsked) throw new Error(`The till did not offer "${answer}"`);
  return result;
}

/** Takes the money for the cart and empties it. Answers the sale's id. */
export async function takePayment(
  payment: Payment,
  tender: Tender,
  cash: CashOptions = {},
  answer?: string,
): Promise<string> {
  // A function and not a promise, because the sheet handler has to be registered before the tender
  // starts.
  const take = () => TENDERS[tender](payment, cash);
  const outcome = await (answer ? answering(answer, take) : take());
  // Throws before closeOpenSale, so a cart that was not paid is not closed here.
  if (outcome.kind !== 'sold') throw new Error(`Not sold: ${JSON.stringify(outcome)}`);
  closeOpenSale(outcome.record.items);
  return outcome.record.id;
}

/** A payment by phone on an order, as its ticket takes it. */
export async function collectByPhone(storeId: string, saleId: string, customerId: string, amountCents: number) {
  const subject = `sale:${saleId}`;
  const phone = (await getCustomerById(customerId))?.phone ?? '';
  const terms = { storeId, saleId, customerId, amountCents, currency: 'GHS', fulfillmentMode: 'take_now' };
  await chargePhone(subject, phone, terms);
  // Reached only after a successful charge; if chargePhone throws, the charge under this subject
  // is not forgotten here.
  forgetCharge(subject);
}
