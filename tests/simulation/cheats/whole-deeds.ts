// What a shop's people do to one sale: whole deeds, each as a till sends it, but in any order. So some are said by a till
// that has not heard of the others, or says so.
import { MINUTE_MS } from '#lib/time.ts';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import {
  decidedRefundCreditId,
  returnClearedDebtId,
  returnCreditTakenBackId,
  voidReversalIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { DEMO_PEOPLE, demoCustomerId } from '../../../cloud/demo/business.ts';
import {
  allocation,
  movement,
  operation,
  RICE,
  returnOf,
  sale,
  shortRefundOf,
  voided,
} from '../../../cloud/testing/operations.ts';
import { atStage, BAG, edit, entry, sold, TO_DELIVER, taken } from './honest-day.ts';
import { chancesOf } from './random-day.ts';
import { ago, IN_CHARGE, type Person, type Step } from './shop.ts';

/** `at`: when it is done. */
type Deed = (at: string) => Step;

/**
 * Both are cents, as BAG is what one bag costs: the sale is always ten bags, and half of it is
 * five. Debts, payments and refunds below are built from these two, so they add up with the
 * quantities.
 */
const [WHOLE, HALF] = [10 * BAG, 5 * BAG];
const customer_id = demoCustomerId('yaa');
/** Somebody whom nobody here knows yet. */
const NEW = { customer_id: 'new-customer' };
const VISIT = { customer_id, visit_id: 'yaw-visit' };
const REP = { ...VISIT, cashier_id: DEMO_PEOPLE.yaw.id };

/**
 * Rows given together make one step of one person, in the order in which they are listed.
 */
const by =
  (person: Person) =>
  (...rows: PushedOperation[]): Step => ({ person, rows });
const [cashier, rep, manager] = [by('akosua'), by('yaw'), by('kwabena')];
const call = (person: Person, method: string, path: string, body = {}): Step => ({
  person,
  call: [method, path, body],
});

const PENDING = { payment_status: 'pending' };
const ON_ACCOUNT = { ...PENDING, payment_method: 'on_account' };
const AT_DOOR = { ...PENDING, payment_method: 'cod' };
/**
 * The rest has to be said as a debt of WHOLE - 10_000 beside it, or the sale and the account do
 * not add up.
 */
const IN_PART = { isPartial: true, amountReceivedCents: 10_000 };
/**
 * The two halves make up WHOLE, so nothing of the price is left open.
 */
const HALF_FROM_CREDIT = { creditApplied: HALF, amountReceivedCents: HALF };

/**
 * Every first deed gives its sale the id "sold", so a further deed can speak of it whichever was
 * picked. An order brings no movement of goods: they leave with a later packing. What `details`
 * says wins over TO_DELIVER.
 */
const order = (more: JsonRecord, details: JsonRecord = {}) => sold('sold', 10, more, { ...TO_DELIVER, ...details });
/**
 * `more` comes last, so NEW can put another customer in the place of the known one.
 */
const atCounter = (more: JsonRecord = {}, details: JsonRecord = {}) =>
  sold('sold', 10, { customer_id, ...more }, details);
/**
 * It always has the id "debt". When it is sent late, or for another customer, it is thus the same
 * entry again and not a second one.
 */
const debt = (cents = WHOLE, more: JsonRecord = {}) =>
  entry('debt', 'debit', cents, { customer_id, transaction_id: 'sold', ...more });
/**
 * This serves both as details of the sale and as fields of the account entry, so the two agree on
 * amount, number and status. Clearing or bouncing sends the entry again with nothing but another
 * status.
 */
const cheque = (status: string) => ({
  customer_id,
  transaction_id: 'sold',
  cheque_details: { amount_cents: WHOLE, status, cheque_number: '004512' },
});
const goods = () => taken('sold', 10);

/**
 * None of these needs the time, so they leave out `at`. Where store credit pays half, the deposit
 * of -HALF comes first and the debt of HALF for the credit spent follows, which leaves the account
 * at 0. One order on account lacks its debt on purpose, since a further deed may bring it later.
 */
const FIRST: Record<string, Deed> = {
  'ordered on account': () => rep(order({ ...REP, ...ON_ACCOUNT }), debt()),
  'ordered on account, without the debt': () => rep(order({ ...REP, ...ON_ACCOUNT })),
  'ordered, to be paid at the door': () => rep(order({ ...REP, ...AT_DOOR })),
  'ordered at the counter, to be paid at the door': () => cashier(order({ customer_id, ...AT_DOOR })),
  'ordered by nobody known, to be paid at the door': () => cashier(order(AT_DOOR)),
  'ordered and paid': () => rep(order(REP)),
  'ordered and paid at the counter': () => cashier(order({ customer_id })),
  'ordered, not paid yet': () => rep(order({ ...REP, ...PENDING })),
  'ordered and paid in part': () => rep(order(REP, IN_PART), debt(WHOLE - 10_000, VISIT)),
  'ordered, half from store credit': () =>
    cashier(
      entry('deposit', 'payment', -HALF, { customer_id }),
      order({ customer_id }, HALF_FROM_CREDIT),
      debt(HALF, { cause: 'credit_spent' }),
    ),
  'sold for cash': () => cashier(atCounter(), goods()),
  'sold on account': () => cashier(atCounter(ON_ACCOUNT), debt(), goods()),
  'sold on account to somebody new': () => cashier(atCounter({ ...ON_ACCOUNT, ...NEW }), goods()),
  'sold from store credit to somebody new': () =>
    cashier(atCounter(NEW, { creditApplied: WHOLE, amountReceivedCents: 0 }), goods()),
  'sold and paid in part': () => cashier(atCounter({}, IN_PART), debt(WHOLE - 10_000), goods()),
  'sold for a cheque': () =>
    cashier(
      atCounter({ payment_method: 'cheque' }, cheque('pending')),
      debt(),
      entry('cheque', 'cheque', -WHOLE, cheque('pending')),
      goods(),
    ),
  'sold from the van': () => rep(sold('sold', 10, REP), goods()),
  'sold from the van on account': () => rep(sold('sold', 10, { ...REP, ...ON_ACCOUNT }), debt(), goods()),
};

/**
 * The line was sold with ten, so 15 asks for more while 8 and 4 take some away. It is a call and
 * no row, so it is said under the route of the order.
 */
const booked = (quantity: number): Step =>
  call('yaw', 'PATCH', '/orders/sold/booking', { items: [{ id: 'sold-line', quantity }], customer_confirmed: true });
/**
 * This tells only how many of the ten were found, and moves no goods. Packing 4 leaves six
 * missing, which is what the refunds of the missing pay back.
 */
const packedWith = (fulfilledSelectedQuantity: number, decidedAt: string): Step =>
  rep(
    edit('sales', 'sold', {
      metadata: { shortPick: { lines: [{ itemId: 'sold-line', fulfilledSelectedQuantity }], decidedAt } },
    }),
  );
/**
 * Always six bags, also when nobody has said that any were missing or when none were packed at
 * all: the deeds are picked without regard to each other.
 */
const missing = (created_at: string, payment_method: string) =>
  shortRefundOf('sold', 6, { customer_id, created_at, payment_method });

/**
 * A payment lowers what the customer owes, so its cents are negated here and callers give a
 * positive amount. It is cash unless `more` names another tender.
 */
const paid = (id: string, cents: number, more: JsonRecord = {}) =>
  entry(id, 'payment', -cents, { customer_id, tender: 'cash', ...more });
/**
 * With this a payment belongs to the sale. Without it the money stays free on the account, until a
 * share of it is put to the sale.
 */
const FOR_IT = { transaction_id: 'sold' };
/**
 * Putting the money to the sale and taking it off again share one id, so the second changes the
 * status of the first. It draws on the payment "free", which either the counter or the rep may
 * have taken, or nobody yet.
 */
const share = (status: string) => allocation('free', 'sold', HALF, { id: 'share', customer_id, status });
/**
 * Another sale of five bags, with nothing received: HALF is taken from store credit, and the debit
 * of HALF uses up that credit on the account. The id differs between counter and visit, so both
 * can happen in one plan.
 */
const bought = (id: string, more: JsonRecord) => [
  sold(id, 5, { customer_id, ...more }, { creditApplied: HALF, amountReceivedCents: 0 }),
  entry(`${id}-debt`, 'debit', HALF, { customer_id, transaction_id: id, cause: 'credit_spent' }),
  taken(id, 5),
];

/** Half of it, under the way as its id. */
const back = (way: string, created_at: string, more: JsonRecord = {}) => [
  returnOf('sold', 5, { id: way, customer_id, created_at, payment_method: way, ...more }),
  ofReturn(way, 5),
];
/**
 * The signed number of bags is part of the id, so goods that come back and goods that go out again
 * under one return stay two movements. An exchange gives "replacement-5" for the five returned and
 * "replacement--5" for the five handed over.
 */
const ofReturn = (id: string, bags: number) =>
  movement(bags, {
    adjustment_id: `${id}-${bags}`,
    reference_type: 'return',
    reference_id: id,
    metadata: { originalTransactionId: 'sold', condition: 'sellable' },
  });
/**
 * It has the id that `back` gives a return of the same way, and so speaks of that one. It moves no
 * goods or money by itself: whoever refuses a return that gave store credit adds those rows.
 */
const refused = (way: string, created_at: string) =>
  returnOf('sold', 5, {
    id: way,
    customer_id,
    created_at,
    payment_method: way,
    payment_status: 'cancelled',
    outcome: 'refused',
  });
/**
 * The return keeps finance_review as its id and its payment method. The way that was chosen, the
 * time and the cents stand in its metadata only, and store credit needs an entry on the account
 * besides.
 */
const decided = (way: string, at: string) =>
  returnOf('sold', 5, {
    id: 'finance_review',
    customer_id,
    payment_method: 'finance_review',
    metadata: { type: 'return', decidedRefund: { at, way, cents: HALF } },
  });

/**
 * The whole sale is said again as voided, and all ten bags come back whatever was returned before.
 * Where half was already paid back, HALF is refunded now and HALF is given as heard of, together
 * WHOLE.
 */
const undone = (at: string, refundedBy: JsonRecord, heardCents = 0) => [
  sale('sold', 10, { customer_id, outcome: 'voided', ...voided(at, refundedBy, heardCents) }),
  movement(10, { adjustment_id: voidRestockId('sold', RICE), reference_type: 'void', reference_id: 'sold' }),
];

/**
 * Each of these supposes the sale "sold", and some also suppose another deed, such as the money
 * that is put to it, but nothing makes sure that it came before. A deed may only build its step:
 * BY_OTHERS calls every one of them on loading, just to learn who does it, so the person must not
 * depend on the time.
 */
const FURTHER: Record<string, Deed> = {
  'booked 15': () => booked(15),
  'booked 8': () => booked(8),
  'booked 4': () => booked(4),
  'packed 4': (at) => packedWith(4, at),
  'packed none': (at) => packedWith(0, at),
  'the missing refunded in cash': (at) => rep(missing(at, 'cash')),
  'the missing refunded to a wallet': (at) => rep(missing(at, 'mobile_money')),
  'the missing refunded as store credit': (at) => {
    // Six bags, as in `missing`, so the credit is worth what the refund says. The id of the refund
    // serves as the id of the entry and as what it belongs to.
    const [id, cents] = [shortRefundIdForSale('sold'), 6 * BAG];
    return rep(missing(at, 'store_credit'), entry(id, 'credit', -cents, { customer_id, transaction_id: id }));
  },
  // The goods leave in the same step as the change of stage, which is what the next deed leaves
  // out.
  packed: (at) => rep(goods(), edit('sales', 'sold', atStage('packed', { stockCapturedAt: at }))),
  'packed without its goods': (at) => manager(edit('sales', 'sold', atStage('packed', { stockCapturedAt: at }))),
  delivered: (deliveredAt) => rep(edit('sales', 'sold', atStage('delivered', { deliveredAt }))),
  'packed and delivered': (at) =>
    rep(goods(), edit('sales', 'sold', atStage('delivered', { stockCapturedAt: at, deliveredAt: at }))),

  'paid on the account': () => cashier(paid('paid', WHOLE, FOR_IT)),
  'half paid on the account': () => cashier(paid('half', HALF, FOR_IT)),
  'half paid to the rep': () => rep(paid('at-visit', HALF, { ...FOR_IT, ...VISIT })),
  'money left at the counter': () => cashier(paid('free', HALF)),
  'money left with the rep': () => rep(paid('free', HALF, VISIT)),
  'that money put to it': () => cashier(share('applied')),
  'that money taken off it': () => cashier(share('reversed')),
  'half settled from store credit': () =>
    cashier({ ...allocation('', 'sold', HALF, { id: 'used', customer_id }), entity_type: 'use_credit_allocations' }),
  'settled in cash': () => call('akosua', 'POST', '/payments/sales/sold/settle-cash'),
  'settled in cash with the rep': () => call('yaw', 'POST', '/payments/sales/sold/settle-cash'),
  'paid from a wallet': () => ({ person: 'akosua', wallet: { amount_cents: WHOLE, sale_id: 'sold' } }),
  'half paid from a wallet': () => ({ person: 'akosua', wallet: { amount_cents: HALF, sale_id: 'sold' } }),
  'noted as paid': () => cashier(sale('sold', 10, { customer_id })),
  'its debt sent late': () => cashier(debt()),
  'somebody new charged for it': () => cashier(debt(WHOLE, NEW)),
  'somebody new added': () =>
    cashier(operation('customers', { id: NEW.customer_id, name: 'Efua', phone: '+233244000111' })),
  'more bought from store credit': () => cashier(...bought('more', {})),
  'more bought from store credit on the visit': () => rep(...bought('van', REP)),
  'a cheque given for it': () =>
    cashier(
      entry('cheque', 'cheque', -WHOLE, cheque('pending')),
      allocation('cheque', 'sold', WHOLE, { id: 'promised', customer_id, status: 'pending' }),
    ),
  'the cheque cleared': () => manager({ ...entry('cheque', 'cheque', -WHOLE, cheque('cleared')), operation: 'update' }),
  'the cheque bounced': () => manager({ ...entry('cheque', 'cheque', -WHOLE, cheque('bounced')), operation: 'update' }),

  // A call carries no time of its own. The cancellation without a network is a row instead, and
  // has to say when it was done.
  cancelled: () => call('yaw', 'POST', '/orders/sold/cancel', { reason: 'Changed their mind' }),
  'cancelled by the manager': () => call('kwabena', 'POST', '/orders/sold/cancel', { reason: 'Changed their mind' }),
  'cancelled without a network': (cancelled_at) =>
    rep(operation('order_cancellations', { sale_id: 'sold', reason: 'Changed their mind', cancelled_at })),

  'half returned for cash': (at) => manager(...back('cash', at)),
  'half returned to a wallet': (at) => manager(...back('mobile_money', at)),
  'half returned, to be decided': (at) => manager(...back('finance_review', at)),
  'half returned for store credit': (at) =>
    manager(
      ...back('store_credit', at),
      entry('store_credit', 'credit', -HALF, { customer_id, transaction_id: 'store_credit' }),
    ),
  'half returned off the debt': (at) =>
    manager(
      ...back('off', at, { total_cents: 0, metadata: { type: 'return', outstandingReductionCents: HALF } }),
      entry(returnClearedDebtId('off'), 'adjustment', -HALF, { customer_id, ...FOR_IT, cause: 'goods_returned' }),
    ),
  'half exchanged': (at) =>
    manager(
      ...back('replacement', at, { total_cents: 0, metadata: { type: 'return', refundMethod: 'replacement' } }),
      ofReturn('replacement', -5),
    ),
  'the return for cash refused': (at) => manager(refused('cash', at)),
  'the return for store credit refused': (at) => {
    // Both sides of the return are undone: the debit of HALF meets the earlier credit of -HALF,
    // and -5 bags meet the 5 that came back. Without the return before it, these rows stand alone.
    const id = returnCreditTakenBackId('store_credit');
    return manager(
      refused('store_credit', at),
      entry(id, 'debit', HALF, { customer_id, transaction_id: 'store_credit' }),
      ofReturn('store_credit', -5),
    );
  },
  'decided: cash': (at) => manager(decided('cash', at)),
  'decided: store credit': (at) => {
    // The id is derived from the return, so deciding twice for store credit names the same entry
    // twice.
    const id = decidedRefundCreditId('finance_review');
    return manager(
      decided('store_credit', at),
      entry(id, 'credit', -HALF, { customer_id, transaction_id: 'finance_review' }),
    );
  },

  'voided for cash': (at) => manager(...undone(at, { cash: WHOLE })),
  'the rest voided for cash': (at) => manager(...undone(at, { cash: HALF }, HALF)),
  'voided to a wallet': (at) => manager(...undone(at, { mobile_money: WHOLE })),
  'voided, to be decided': (at) => manager(...undone(at, { finance_review: WHOLE })),
  'voided off the account': (at) => {
    // No money is handed out, so `refundedBy` is empty and the account gets -WHOLE instead.
    // Against a debt of WHOLE that leaves 0.
    const id = voidReversalIdForSale('sold', 'newCredit');
    return manager(
      ...undone(at, {}),
      entry(id, 'adjustment', -WHOLE, { customer_id, ...FOR_IT, cause: 'sale_voided' }),
    );
  },
};

const ALL = Object.entries(FURTHER);
/** Those that take nobody in charge. */
export const BY_OTHERS = ALL.filter(([, tell]) => !IN_CHARGE.includes(tell(ago()).person));

/** Three to five of them after a first, each a minute later. */
export function planDeeds(seed: number, deeds = ALL): Step[] {
  // Every choice is drawn from this one source: first how many, then the further deeds, and the
  // first deed last. Another order of draws, or another entry in a table, changes the plan that a
  // seed gives.
  const { pick } = chancesOf(seed);
  // The same deed may be drawn more than once, and is then said again at a later time.
  const further = Array.from({ length: pick(3, 4, 5) }, () => pick(...deeds));
  // The place in the list is the number of minutes. `ago` counts backwards, so a negative span
  // lies ahead: the first deed is done now, the fourth three minutes later.
  return [pick(...Object.entries(FIRST)), ...further].map(([deed, tell], minutes) => ({
    deed,
    ...tell(ago(-minutes * MINUTE_MS)),
  }));
}
