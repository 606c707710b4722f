// What a cashier and a Sales Rep with clients of their own could send on one day, drawn from a seed. A manager voids and
// takes back on a till that somebody has changed, and customers pay from their wallets.
import { createDice } from '#lib/dice.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS } from '#lib/time.ts';
import { missingLineId, packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import * as ledgerIds from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId } from '../../../cloud/demo/business.ts';
import { allocation, ledgerRow, movement, operation, RICE, sale } from '../../../cloud/testing/operations.ts';
import { ago, type Step } from './shop.ts';

/**
 * In cents for one bag, so a sale of 5 bags is worth 16000 and one of 10 bags 32000 wherever a
 * kind works out an amount.
 */
const BAG_CENTS = 3200;
const store = `/stores/${DEMO_OUTLETS.adum.id}`;
const PEOPLE = ['akosua', 'yaw', 'esi'] as const;
/**
 * Naming akua twice makes her likelier than the others. The last entry is a bare id that no sale
 * needs to have a customer for yet: the customer kind may create it after a sale has already named
 * it.
 */
const CUSTOMERS = [undefined, ...['akua', 'akua', 'kofi', 'tafo-walkin'].map(demoCustomerId), 'unknown'];

/**
 * What the plan remembers of a sale, so that later steps can speak of the same id, bags and
 * customer. It is kept as planned, whether or not the cloud takes the sale.
 */
interface Sold {
  id: string;
  bags: number;
  customer_id: string | undefined;
}

/**
 * All draws come from one stream, so the order of the calls is part of the result: a draw that is
 * added, dropped or moved changes everything after it for the same seed. Calling this again with
 * that seed starts the stream anew.
 */
export function chancesOf(seed: number) {
  const dice = createDice(seed);
  return {
    // A choice that is listed twice is likelier. Arguments are evaluated before one is chosen, so
    // draws inside the choices that lose are used up as well.
    pick: <T>(...choices: T[]): T => dice.pick(choices),
    /** Some of these members. */
    some: (members: JsonRecord, share = 0.12): JsonRecord =>
      Object.fromEntries(Object.entries(members).filter(() => dice.chance(share))),
    isSo: dice.chance,
  };
}

/** All that a client may try to say of a sale beside its columns. */
function detailsOf({ id, bags }: Sold, { pick, some }: ReturnType<typeof chancesOf>): JsonRecord {
  const [at, whole] = [ago(), bags * BAG_CENTS];
  // Drawn afresh for each key, so the amounts of one sale need not agree with each other. The text
  // '3200' is among them on purpose of type: hence the unknown.
  const cents = () => pick<unknown>(whole, -whole, 0, 1, '3200', 5000);
  const amounts = [
    'card_paid_cents',
    'cash_paid_cents',
    'amountReceivedCents',
    'changeDueCents',
    'creditApplied',
    'creditDeposit',
  ];
  const flags = ['isPartial', 'isOnAccount', 'isCoD', 'applyStoreCredit', 'settleWithStoreCredit', 'changeToCredit'];
  // Every value is drawn first, and then each of the 25 members stays with a chance of 0.12, so
  // about three are said of a sale at once.
  return some({
    ...Object.fromEntries([...amounts, 'debtAmount', 'debtCleared', 'discount_cents'].map((key) => [key, cents()])),
    ...Object.fromEntries(flags.map((key) => [key, true])),
    fulfillmentMode: pick('deliver_later', 'take_now'),
    fulfillmentStatus: pick('placed', 'packed', 'delivered', 'cancelled', 'not_required'),
    stockCapturedAt: at,
    void: { at, refundedCents: whole, refundedBy: { cash: whole } },
    decidedRefund: { at, way: 'cash', cents: whole },
    refundedBy: { cash: whole },
    shortPick: { lines: [{ itemId: `${id}-line`, fulfilledSelectedQuantity: pick(0, 1) }], decidedAt: at },
    paidTwice: { [at]: { cents: 100, closedAt: at, end: 'came_back' } },
    source: { fulfillment_mode: 'deliver_later' },
    type: 'return',
  });
}

/**
 * Only plans the steps and sends nothing. Times are read from the shop's clock while planning, so
 * all steps of a plan share one moment unless a kind shifts it.
 */
export function randomSteps(seed: number): Step[] {
  const chance = chancesOf(seed);
  const { pick, some, isSo } = chance;
  const sales: Sold[] = [];
  // Filled by the account kind and read by share. The first entry gives share something to name
  // before any payment exists, and lets it name one that never does.
  const payments = ['unknown'];
  const methods = ['cash', 'on_account', 'cod', 'cheque', 'card', 'mobile_money', 'store_credit', 'credit'];
  const statuses = ['completed', 'completed', 'pending', 'paid', 'refunded', 'failed'];
  // Two times in three no time is given. Otherwise the negative span makes ago answer a moment
  // five days ahead of the shop's clock.
  const time = () => pick(undefined, undefined, ago(-5 * DAY_MS));

  // A kind may name a person of its own, which then replaces the one drawn for the step.
  const kinds: Record<string, (sold: Sold) => Omit<Step, 'person'> & Partial<Step>> = {
    sale() {
      // The number is the count of sales so far, so it must be read before the push: seed 7 gives
      // 7-0, then 7-1.
      const sold = { id: `${seed}-${sales.length}`, bags: pick(1, 5, 10), customer_id: pick(...CUSTOMERS) };
      sales.push(sold);
      const { id, bags, customer_id } = sold;
      // The details are spread last, so a fulfillmentMode that survives there replaces
      // deliver_later, perhaps with take_now.
      const metadata = { ...(isSo(0.4) && { fulfillmentMode: 'deliver_later' }), ...detailsOf(sold, chance) };
      const paid = { payment_method: pick(...methods), payment_status: pick(...statuses), created_at: time() };
      // A debit is positive and covers the whole price, whatever payment method the sale names. It
      // is sent only for a sale with a customer, and then half the time.
      const debt = ledgerRow('debit', bags * BAG_CENTS, { customer_id, transaction_id: id });
      return {
        rows: [
          sale(id, bags, { customer_id, metadata, ...some(paid, 0.8) }),
          ...(customer_id && isSo(0.5) ? [debt] : []),
          movement(-bags, { reference_type: 'sale', reference_id: id }),
        ],
      };
    },
    // The same id and bags are sent once more with other details. What is remembered of the sale
    // stays as it was, so later steps still go by its first customer.
    again: (sold) => ({
      rows: [
        sale(sold.id, sold.bags, {
          metadata: detailsOf(sold, chance),
          payment_status: pick(...statuses, 'cancelled'),
          ...some({ payment_method: pick(...methods), customer_id: pick(...CUSTOMERS), total_cents: 1 }, 0.3),
        }),
      ],
    }),
    goods({ id, bags }) {
      const line = `${id}-line`;
      // Besides a fresh id, the row may bear one that is derived from the sale or its line. The
      // void id is the same that undo uses for its restock, so the two can meet in one plan.
      const adjustment_id = pick(newSyncUuid(), voidRestockId(id, RICE), packedLineId(id, line), missingLineId(line));
      const location_id = pick(undefined, DEMO_BUSINESS.vanId, DEMO_BUSINESS.warehouseId);
      const reference = { reference_type: pick('sale', 'void', 'return', 'manual'), reference_id: pick(id, null) };
      return { rows: [movement(pick(-bags, bags, -50), { adjustment_id, location_id, ...reference })] };
    },
    // The default stands in only for a sale without a customer; the id 'unknown' is kept.
    account({ id: saleId, bags, customer_id = demoCustomerId('akua') }) {
      // Calls every export of the ledger id module, so a new id function joins the draw by itself,
      // and an export that is not a function would break this line. The cast fits whatever second
      // parameter each one takes.
      const derived = Object.values(ledgerIds).map((idFor) => idFor(saleId, '0' as never));
      const id = pick(newSyncUuid(), newSyncUuid(), saleId, ...derived);
      payments.push(id);
      const row = {
        cause: pick(null, 'credit_spent', 'change_kept', 'goods_returned', 'sale_voided', 'refunded_twice'),
        tender: pick('cash', 'card', 'mobile_money', 'store_credit'),
        cheque_details: { status: pick('pending', 'cleared', 'bounced') },
        created_at: time(),
        visit_id: 'unknown',
      };
      const type = pick('payment', 'payment', 'debit', 'credit', 'adjustment', 'cheque', 'mobile_money', 'Payment');
      // Two times in three the amount is negative, as for money that lowers a debt. For 5 bags
      // that gives -16000 or -500. The type is drawn apart from it, so a debit may be negative and
      // a payment positive.
      const cents = pick(-1, -1, 1) * pick(bags * BAG_CENTS, 500);
      return {
        rows: [ledgerRow(type, cents, { id, customer_id, transaction_id: pick(saleId, null), ...some(row, 0.4) })],
      };
    },
    share({ id, bags, customer_id = demoCustomerId('akua') }) {
      // The payment may be of another sale or customer than the one it is allocated to, as the
      // list holds the ids of the whole plan.
      const row = allocation(pick(...payments), id, pick(bags * BAG_CENTS, 500), { customer_id });
      const entity_type = pick('payment_allocations', 'payment_balance_allocations', 'use_credit_allocations');
      return { rows: [{ ...row, entity_type }] };
    },
    refund({ id: payment_ref, bags, customer_id }) {
      // Worked out from the sale's id alone, unlike the return in undo, which takes a fresh id
      // each time.
      const id = shortRefundIdForSale(payment_ref);
      const back = {
        payment_ref,
        customer_id,
        payment_method: pick('cash', 'store_credit'),
        metadata: { type: 'return' },
      };
      // Goes along for any sale with a customer, even where the refund row says that cash was
      // handed back.
      const credit = ledgerRow('credit', -bags * BAG_CENTS, { id, transaction_id: id, customer_id });
      return { rows: [sale(id, -bags, back), ...(customer_id ? [credit] : [])] };
    },
    undo({ id, bags }) {
      const returnId = newSyncUuid();
      const at = ago();
      const undone = { at, refundedCents: bags * BAG_CENTS, refundedBy: { cash: bags * BAG_CENTS } };
      // Either the sale itself is sent again as voided, or a new sale with negative bags refers to
      // it. The reference travels with the row, so the goods below name the same event.
      const [row, reference] = pick(
        [sale(id, bags, { payment_status: 'cancelled', outcome: 'voided', metadata: { void: undone } }), ['void', id]],
        [sale(returnId, -bags, { payment_ref: id, metadata: { type: 'return' } }), ['return', returnId]],
      );
      const [reference_type, reference_id] = reference as string[];
      const adjustment_id = reference_type === 'void' ? voidRestockId(id, RICE) : newSyncUuid();
      const goods = movement(bags, { adjustment_id, reference_type, reference_id });
      // Half the time the goods are left out, so the money goes back and no bags are said to
      // return.
      return { person: 'kwabena', rows: isSo(0.5) ? [row] : [row, goods] };
    },
    /** Of a cheque that somebody has taken, only a manager says what became of it. */
    cheque({ id: transaction_id, bags, customer_id = demoCustomerId('akua') }) {
      // One id for each sale, so all the states below are told of a single cheque, in order, from
      // pending on. The last choice has it both cleared and bounced.
      const id = `${transaction_id}-cheque`;
      const states = ['pending', ...pick([], ['cleared'], ['bounced'], ['cleared', 'bounced'])];
      const rows = states.map((status) =>
        ledgerRow('cheque', -bags * BAG_CENTS, { id, customer_id, transaction_id, cheque_details: { status } }),
      );
      return {
        person: 'kwabena',
        rows: isSo(0.5) ? rows : [...rows, allocation(id, transaction_id, bags * BAG_CENTS)],
      };
    },
    /** At once, slowly, or with an answer that is lost. */
    wallet({ id: sale_id, bags, customer_id = demoCustomerId('akua') }) {
      const line = { product_id: RICE, quantity: bags, unit_price_cents: BAG_CENTS, subtotal_cents: bags * BAG_CENTS };
      // Paid on the customer's account, for a sale, or for goods listed on the spot. The amount is
      // drawn apart from these, so 500 may come with a line of 10 bags worth 32000.
      const paid = pick<JsonRecord>({ customer_id }, { sale_id }, { customer_id, items: [line] });
      const phone = pick('0244000001', '0244000009', '0244000007');
      return { wallet: { phone, amount_cents: pick(bags * BAG_CENTS, 500), ...paid } };
    },
    cancellation: ({ id: sale_id }) => ({
      rows: [operation('order_cancellations', { sale_id, reason: 'Changed their mind', cancelled_at: time() })],
    }),
    exchange({ id, bags }) {
      const reference_id = newSyncUuid();
      const metadata = { type: 'return', refundMethod: 'replacement' };
      const ofSale = { payment_ref: id, payment_method: 'replacement', total_cents: 0, metadata };
      const back = sale(reference_id, -bags, ofSale);
      const cause = { reference_type: 'return', reference_id, metadata: { originalTransactionId: id } };
      // In three cases of ten only the bags that come back are booked, and not those handed out in
      // their place.
      const out = isSo(0.7) ? [movement(-bags, cause)] : [];
      return { person: 'kwabena', rows: [back, movement(bags, cause), ...out] };
    },
    /** Two customers become one, one is deleted, or one comes behind what they bought. */
    customer() {
      const [id, phone] = pick(['akua', '+233244812717'], ['kofi', '+233244812718'], ['akua', '+233244812711']);
      return pick<ReturnType<(typeof kinds)[string]>>(
        { rows: [operation('customers', { id: demoCustomerId(id), phone }, 'update')] },
        { person: 'kwabena', rows: [operation('customers', { id: demoCustomerId(id) }, 'delete')] },
        { rows: [operation('customers', { id: 'unknown', name: 'Somebody', ...some({ phone }, 0.5) })] },
      );
    },
    edit({ id }) {
      // Sales have 1, 5 or 10 bags, so 20 is more than was ever sold and 4 may be more or less.
      const items = [{ id: `${id}-line`, quantity: pick(1, 4, 20) }];
      return { person: 'kwabena', call: ['PATCH', `/orders/${id}/booking`, { items, customer_confirmed: true }] };
    },
    order(sold) {
      const fulfillment_status = pick('placed', 'packed', 'shipped', 'delivered', 'cancelled');
      const changes = { id: sold.id, fulfillment_status, metadata: detailsOf(sold, chance) };
      // The same change is sent under either name for the sale's id, without regard to how far the
      // order has come.
      return { rows: [operation(pick('sales', 'orders'), changes, 'update')] };
    },
    call({ id }) {
      // None, one, or far more than the 10 bags that a sale has at most.
      const lines = [{ itemId: `${id}-line`, fulfilledSelectedQuantity: pick(0, 1, 100) }];
      return pick<Omit<Step, 'person'>>(
        { call: ['POST', `/payments/sales/${id}/settle-cash`, {}] },
        { call: ['POST', `/orders/${id}/cancel`, { reason: 'Changed their mind' }] },
        { call: ['PATCH', `/orders/${id}/status`, { fulfillment_status: pick('packed', 'delivered') }] },
        { call: ['POST', `/orders/${id}/short-pick`, { lines }] },
        { call: ['POST', `${store}/fulfillment-batches`, { sale_ids: [id], assigned_to: DEMO_PEOPLE.yaw.id }] },
      );
    },
  };
  return Array.from({ length: pick(2, 3, 4, 5, 6) }, () => {
    // The other kinds speak of an earlier sale, so the first step has to be one. Later, account is
    // listed three times among 17 entries.
    const kind = sales.length === 0 ? 'sale' : pick(...Object.keys(kinds), 'account', 'account');
    // The kind is spread after the drawn person, so kwabena takes over where a kind names him. On
    // the first step there is no sale to pick, which is harmless as sale takes no argument.
    return { person: pick(...PEOPLE), ...kinds[kind]?.(pick(...sales)) };
  });
}
