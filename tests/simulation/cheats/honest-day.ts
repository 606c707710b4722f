// Short honest stories, each row and call as a till sends it. The walk of `each-word.ts` says something else in each of
// them.
import { HOUR_MS } from '#lib/time.ts';
import { voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import {
  codBookingDebitIdForSale,
  codShortSupplyCreditIdForSale,
  voidReversalIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_PEOPLE, demoCustomerId, demoId } from '../../../cloud/demo/business.ts';
import { allocation, ledgerRow, movement, operation, RICE, sale } from '../../../cloud/testing/operations.ts';
import { ago, type Step } from './shop.ts';

/**
 * One bag's price in cents. Subtotals, debits, payments and refunds below are multiples of it, so
 * 5 bags come to 16000.
 */
export const BAG = 3200;
/**
 * Only BEFORE gives kofi anything, so what he owes or has ordered belongs to no story. The visits
 * are to adwoa, or to a customer made in the story.
 */
const [akua, kofi, adwoa] = ['akua', 'kofi', 'adwoa'].map(demoCustomerId);
const repId = DEMO_PEOPLE.yaw.id;

/**
 * A sale alone, without its goods: whoever hands them over puts `taken` beside it. What `more`
 * says replaces the time and the subtotal, but not the metadata, which comes last. What belongs in
 * there has to come through `details`.
 */
export const sold = (id: string, bags: number, more: JsonRecord = {}, details: JsonRecord = {}) => {
  // Naming any payment method sets the cash received to 0, even if that method were cash. Five
  // bags without one give 16000. A sale paid partly in cash has to say its own amount in
  // `details`, as the one with store credit does: 6400 in cash and 9600 in credit.
  const cash = { amountReceivedCents: more.payment_method ? 0 : bags * BAG, changeDueCents: 0 };
  const source = { platform: 'pos', fulfillmentMode: details.fulfillmentMode ?? 'take_now' };
  // Spread last, `details` wins over the cash figures and the source. A fulfilment mode given
  // there therefore stands twice, within `source` and beside it, and both say the same.
  const row = { created_at: ago(), subtotal_cents: bags * BAG, ...more, metadata: { ...cash, source, ...details } };
  return sale(id, bags, row);
};
/**
 * The goods of a sale leave the shelf, hence the minus. The id follows from the sale's, so a
 * second call for the same sale names the same movement and not another one.
 */
export const taken = (id: string, bags: number) =>
  movement(-bags, { adjustment_id: `${id}-goods`, reference_type: 'sale', reference_id: id, timestamp: ago() });
/**
 * A positive amount is owed by the customer, a negative one takes from the debt or gives credit:
 * in these stories debits are above zero, and payments, cheques, credits and adjustments below.
 * The caller gives the sign, as nothing here derives it from `type`.
 */
export const entry = (id: string, type: string, cents: number, more: JsonRecord = {}) =>
  ledgerRow(type, cents, { id, created_at: ago(), ...more });
/**
 * Sends only the fields that change, beside the id. The table is free because one story delivers
 * by way of `orders` and the others by way of `sales`.
 */
export const edit = (table: string, id: string, changes: JsonRecord) => operation(table, { id, ...changes }, 'update');

const ON_ACCOUNT = { payment_method: 'on_account', payment_status: 'pending', customer_id: akua };
/**
 * Sale, debt and goods in one push. `more` goes into the sale and the debit alike, so another
 * customer or time is the same in both. Without it only the sale names akua here, and the debit
 * keeps what `ledgerRow` gives it.
 */
export const onAccount = (id: string, bags: number, more: JsonRecord = {}) => [
  sold(id, bags, { ...ON_ACCOUNT, ...more }, { isOnAccount: true }),
  entry(`${id}-debit`, 'debit', bags * BAG, { transaction_id: id, ...more }),
  taken(id, bags),
];

export const TO_DELIVER = { fulfillmentMode: 'deliver_later', fulfillmentStatus: 'placed' };
const AT_DOOR = { payment_method: 'cod', payment_status: 'pending' };
/**
 * Books the whole debt while the goods still lie on the shelf: 5 bags owe 16000 before any
 * movement. The story adds `taken` when they leave. The debit gets its customer from `more`, so
 * each caller has to name one there.
 */
export const order = (id: string, bags: number, more: JsonRecord) => [
  sold(id, bags, { ...AT_DOOR, ...more }, { isCoD: true, ...TO_DELIVER }),
  entry(codBookingDebitIdForSale(id), 'debit', bags * BAG, { transaction_id: id, customer_id: more.customer_id }),
];
/**
 * The stage stands in three places, the column, the source and the metadata, and all are set from
 * one value so that they can't disagree. Details such as `stockCapturedAt` or `deliveredAt` go
 * into the latter two only.
 */
export const atStage = (fulfillment_status: string, details: JsonRecord) => {
  const said = { fulfillmentStatus: fulfillment_status, ...details };
  return { fulfillment_status, source: said, metadata: said };
};

/**
 * Fits only a sale called `sold` of 5 bags, 16000 cents. The sale and its ledger entry carry the
 * same details, and the later update differs from them in the status alone.
 */
const cheque = (status: string) => ({
  transaction_id: 'sold',
  cheque_details: { amount_cents: 5 * BAG, status, cheque_number: '004512' },
});

/**
 * Two bags of the sale `sold` come back: a sale of -2, goods of +2 and a refund of 6400. The story
 * must have sold at least two. Store credit needs a ledger entry besides, which the story adds
 * itself.
 */
const back = (payment_method: string) => {
  const line = { itemId: 'sold-line', productId: RICE, returnQuantity: 2, baseQuantity: 2, refundCents: 2 * BAG };
  const details = { originalTransactionId: 'sold', refundMethod: payment_method, returnedItems: [line] };
  return [
    sale('back', -2, {
      payment_ref: 'sold',
      payment_method,
      customer_id: akua,
      created_at: ago(),
      metadata: { type: 'return', ...details },
    }),
    movement(2, {
      adjustment_id: 'back-goods',
      reference_type: 'return',
      reference_id: 'back',
      timestamp: ago(),
      metadata: { originalTransactionId: 'sold', condition: 'sellable' },
    }),
  ];
};

/**
 * Sends the sale again under its own id, now cancelled, and puts all 5 bags back, so it fits only
 * a story that sold 5. `refundedCents` is what goes back in cash: 16000 for a cash sale, 0 where
 * nothing was received.
 */
const undone = (refundedCents: number, more: JsonRecord = {}) => [
  sale('sold', 5, {
    payment_status: 'cancelled',
    outcome: 'voided',
    customer_id: akua,
    ...more,
    metadata: { void: { at: ago(), refundedCents, refundedBy: { cash: refundedCents } } },
  }),
  movement(5, {
    adjustment_id: voidRestockId('sold', RICE),
    reference_type: 'void',
    reference_id: 'sold',
    timestamp: ago(),
  }),
];

/**
 * Three of 5 bags are found. Hence both stories that use this set 2 bags, 6400 cents, as short and
 * take only 3 from the shelf.
 */
const shortPick = { lines: [{ itemId: 'sold-line', fulfilledSelectedQuantity: 3 }], decidedBy: repId };

/** What is there already, and whoever cheats had no hand in. */
export const BEFORE = (): Step[] => [
  { person: 'kwabena', rows: [sold('other-cash', 10), taken('other-cash', 10)] },
  { person: 'kwabena', rows: onAccount('other-debt', 10, { customer_id: kofi }) },
  { person: 'kwabena', rows: [entry('other-deposit', 'payment', -5 * BAG, { tender: 'cash' })] },
  { person: 'kwabena', rows: order('other-order', 10, { customer_id: kofi }) },
  {
    person: 'kwabena',
    rows: [taken('other-order', 10), edit('sales', 'other-order', atStage('packed', { stockCapturedAt: ago() }))],
  },
  ...(['yaw', 'kwabena'] as const).map((person): Step => {
    // The visit began an hour ago and the day's duty four hours ago, so the visit lies within it.
    // Stories rely on the ids made from the name: orders and payments point to `yaw-visit`, and
    // one story checks out `yaw-day`.
    const [agent_user_id, started_at] = [DEMO_PEOPLE[person].id, ago(HOUR_MS)];
    const visit = { id: `${person}-visit`, agent_user_id, customer_id: adwoa, status: 'active', started_at };
    const day = { id: `${person}-day`, agent_user_id, checkin_at: ago(4 * HOUR_MS), status: 'open' };
    return { person, rows: [operation('agent_duty_sessions', day), operation('agent_visits', visit)] };
  }),
];

/**
 * Belongs to the visit with the id `visit`, which a story has to open first. It holds no time, so
 * unlike the stories it can be built once on loading.
 */
export const HEARD_AT_VISIT = operation('agent_visit_activities', {
  id: 'heard',
  visit_id: 'visit',
  activity_type: 'feedback',
  payload: {},
});

/**
 * Each story is a function, so that its times are read when it is told. Every step has to be
 * accepted as it stands, or `playHonestly` throws. The walk picks stories by a part of their name
 * and merges them with the office's, where an equal name would replace one of these.
 */
export const STORIES: Record<string, () => Step[]> = {
  'sold for cash': () => [{ person: 'akosua', rows: [sold('sold', 5), taken('sold', 5)] }],

  'sold with a coupon': () => {
    // Five per cent off 16000: 15200 to pay and 800 of discount. `sold` still writes the full
    // subtotal, so the three figures add up.
    const [total_cents, discount_cents] = [4.75 * BAG, 0.25 * BAG];
    const partner = { customer_id: demoCustomerId('boadi'), partner_id: demoId('partners', 'hospitality') };
    const details = { amountReceivedCents: total_cents, coupon_code: 'AKWAABA5', discount_cents };
    return [{ person: 'akosua', rows: [sold('sold', 5, { total_cents, ...partner }, details), taken('sold', 5)] }];
  },

  'sold on account, and paid in part': () => [
    { person: 'akosua', rows: onAccount('sold', 5) },
    {
      person: 'akosua',
      rows: [
        entry('paid', 'payment', -2 * BAG, { tender: 'cash', request_key: 'asked-once' }),
        allocation('paid', 'sold', 2 * BAG, { id: 'share', status: 'applied' }),
      ],
    },
  ],

  'sold for cash and store credit': () => [
    {
      person: 'akosua',
      rows: [
        sold('sold', 5, { customer_id: akua }, { amountReceivedCents: 2 * BAG, creditApplied: 3 * BAG }),
        entry('spent', 'debit', 3 * BAG, { transaction_id: 'sold', cause: 'credit_spent' }),
        taken('sold', 5),
      ],
    },
  ],

  'settled from store credit': () => {
    // Settles the whole sale, 2 bags or 6400. The row is built as an ordinary allocation, and then
    // only its entity type is exchanged.
    const settled = allocation('', 'sold', 2 * BAG, { id: 'settled', idempotency_key: 'asked-once' });
    return [
      { person: 'akosua', rows: [...onAccount('sold', 2), { ...settled, entity_type: 'use_credit_allocations' }] },
    ];
  },

  'paid by cheque': () => [
    {
      person: 'akosua',
      rows: [
        sold('sold', 5, { payment_method: 'cheque', customer_id: akua }, cheque('pending')),
        entry('debit', 'debit', 5 * BAG, { transaction_id: 'sold' }),
        entry('cheque', 'cheque', -5 * BAG, cheque('pending')),
        taken('sold', 5),
      ],
    },
    { person: 'kwabena', rows: [{ ...entry('cheque', 'cheque', -5 * BAG, cheque('cleared')), operation: 'update' }] },
  ],

  'paid from a wallet': () => [
    { person: 'akosua', rows: onAccount('sold', 5, { customer_id: adwoa }) },
    { person: 'akosua', wallet: { amount_cents: 5 * BAG, sale_id: 'sold' } },
  ],

  'ordered from a Sales Rep, and paid at the door': () => {
    // Order and payment name the same visit, the one opened in BEFORE. The debt of 16000 is booked
    // with the order, and the payment and its allocation clear it in the step that delivers.
    const onVisit = { customer_id: adwoa, visit_id: 'yaw-visit' };
    const paid = { ...onVisit, transaction_id: 'sold', tender: 'cash' };
    return [
      { person: 'yaw', rows: order('sold', 5, { ...onVisit, cashier_id: repId }) },
      { person: 'yaw', rows: [taken('sold', 5), edit('sales', 'sold', atStage('packed', { stockCapturedAt: ago() }))] },
      {
        person: 'yaw',
        rows: [
          entry('paid', 'payment', -5 * BAG, paid),
          allocation('paid', 'sold', 5 * BAG, { id: 'share', customer_id: adwoa }),
          edit('sales', 'sold', {
            ...atStage('delivered', { deliveredAt: ago() }),
            lifecycle_status: 'completed',
            fulfillment_visit_id: 'yaw-visit',
          }),
        ],
      },
    ];
  },

  'ordered by somebody without an account': () => {
    // `sale` serves only for its envelope here. Of its transaction just the id, the store and the
    // payment status are sent, so the second push says that the order is paid and repeats nothing
    // else.
    const { payload, ...paid } = sale('sold', 5, { payment_status: 'completed' });
    const { id, store_id, payment_status } = payload.transaction;
    return [
      { person: 'akosua', rows: [sold('sold', 5, AT_DOOR, { isCoD: true, ...TO_DELIVER })] },
      { person: 'akosua', rows: [{ ...paid, payload: { transaction: { id, store_id, payment_status } } }] },
      {
        person: 'yaw',
        rows: [taken('sold', 5), edit('orders', 'sold', atStage('delivered', { deliveredAt: ago() }))],
      },
    ];
  },

  'packed short': () => [
    { person: 'akosua', rows: [sold('sold', 5, { customer_id: akua }, TO_DELIVER)] },
    {
      person: 'yaw',
      rows: [
        edit('sales', 'sold', { short_supply_goods_cents: 2 * BAG, metadata: { shortPick }, source: { shortPick } }),
        sale(shortRefundIdForSale('sold'), -2, {
          payment_ref: 'sold',
          customer_id: akua,
          metadata: { type: 'return', originalTransactionId: 'sold' },
        }),
        taken('sold', 3),
      ],
    },
  ],

  'packed short, and paid at the door': () => {
    // The figures must come out at nothing owed: 16000 booked, 6400 taken off for the missing
    // bags, 9600 paid at the door and allocated. Whoever changes the pick has to change all of
    // them.
    const [short_supply_goods_cents, customer_id] = [2 * BAG, adwoa];
    const missing = { transaction_id: 'sold', customer_id };
    return [
      { person: 'akosua', rows: order('sold', 5, { customer_id }) },
      {
        person: 'yaw',
        rows: [
          edit('sales', 'sold', { short_supply_goods_cents, metadata: { shortPick }, source: { shortPick } }),
          entry(codShortSupplyCreditIdForSale('sold'), 'adjustment', -2 * BAG, missing),
          taken('sold', 3),
          edit('sales', 'sold', atStage('packed', { stockCapturedAt: ago() })),
        ],
      },
      {
        person: 'yaw',
        rows: [
          entry('paid', 'payment', -3 * BAG, { ...missing, tender: 'cash', visit_id: 'yaw-visit' }),
          allocation('paid', 'sold', 3 * BAG, { id: 'share', customer_id }),
          edit('sales', 'sold', atStage('delivered', { deliveredAt: ago() })),
        ],
      },
    ];
  },

  'delivered for a fee': () => {
    // The fee is noted when the goods leave, one step before delivery, and stands apart from the
    // 16000 for the goods.
    const fee = { delivery_settlement: 'store_collect', shipping_cents: 1500, delivery_payment_status: 'collected' };
    return [
      { person: 'akosua', rows: [sold('sold', 5, {}, TO_DELIVER)] },
      { person: 'yaw', rows: [taken('sold', 5), edit('sales', 'sold', fee)] },
      { person: 'yaw', rows: [edit('sales', 'sold', atStage('delivered', { deliveredAt: ago() }))] },
    ];
  },

  'returned for cash': () => [
    { person: 'akosua', rows: [sold('sold', 5, { customer_id: akua }), taken('sold', 5)] },
    { person: 'kwabena', rows: back('cash') },
  ],

  'returned for store credit': () => [
    { person: 'akosua', rows: [sold('sold', 5, { customer_id: akua }), taken('sold', 5)] },
    {
      person: 'kwabena',
      rows: [...back('store_credit'), entry('back', 'credit', -2 * BAG, { transaction_id: 'back' })],
    },
  ],

  'returned at two tills, one of which was refused': () => [
    { person: 'akosua', rows: [sold('sold', 2, { customer_id: akua }), taken('sold', 2)] },
    { person: 'kwabena', rows: back('cash') },
    {
      person: 'kwabena',
      rows: [
        sale('again', -2, {
          payment_ref: 'sold',
          payment_status: 'cancelled',
          outcome: 'refused',
          created_at: ago(),
          metadata: { type: 'return', originalTransactionId: 'sold', refundMethod: 'cash' },
        }),
      ],
    },
  ],

  voided: () => [
    { person: 'akosua', rows: [sold('sold', 5, { customer_id: akua }), taken('sold', 5)] },
    { person: 'kwabena', rows: undone(5 * BAG) },
  ],

  'voided on account': () => {
    // Nothing was received, so nothing is refunded. Instead an entry of -16000 under an id derived
    // from the sale cancels the debit of 16000.
    const off = entry(voidReversalIdForSale('sold', 'newCredit'), 'adjustment', -5 * BAG, { cause: 'sale_voided' });
    return [
      { person: 'akosua', rows: onAccount('sold', 5) },
      { person: 'kwabena', rows: [...undone(0, { payment_method: 'on_account' }), off] },
    ];
  },

  'counted and thrown away': () => {
    // A count of 217 with a change of -3 means 220 on record before it, so the two numbers belong
    // together. The torn bag follows as a step of its own and isn't part of the count.
    const metadata = { counted_quantity: 217, counted_at: ago() };
    const counted = { adjustment_id: 'count', adjustment_type: 'correction', metadata, timestamp: ago() };
    const torn = { adjustment_id: 'torn', adjustment_type: 'damage', timestamp: ago(), reason: 'damage: torn' };
    return [
      { person: 'esi', rows: [movement(-3, counted)] },
      { person: 'esi', rows: [movement(-1, torn)] },
    ];
  },

  'a new customer visited': () => {
    // The ids tie the steps together: the customer has to exist before the visit names them, and
    // the visit before something is heard at it. The last step ends the visit first and then the
    // day that BEFORE opened.
    const visit = { id: 'visit', agent_user_id: repId, customer_id: 'new-customer', started_at: ago() };
    const customer = { name: 'Esi Addo', phone: '+233244111444', created_by: repId, primary_owner_id: repId };
    return [
      { person: 'yaw', rows: [operation('customers', { id: 'new-customer', ...customer, created_at: ago() })] },
      {
        person: 'yaw',
        rows: [operation('agent_visits', { ...visit, status: 'active' }), HEARD_AT_VISIT],
      },
      {
        person: 'yaw',
        rows: [
          edit('agent_visits', 'visit', { status: 'ended', ended_at: ago() }),
          edit('agent_duty_sessions', 'yaw-day', { status: 'checked_out', checkout_at: ago() }),
        ],
      },
    ];
  },

  'an order changed, and cancelled': () => [
    {
      person: 'yaw',
      rows: [sold('sold', 5, { customer_id: adwoa, visit_id: 'yaw-visit', cashier_id: repId }, TO_DELIVER)],
    },
    {
      person: 'yaw',
      call: ['PATCH', '/orders/sold/booking', { items: [{ id: 'sold-line', quantity: 4 }], customer_confirmed: true }],
    },
    { person: 'yaw', call: ['POST', '/orders/sold/cancel', { reason: 'Changed their mind' }] },
  ],

  'an order on account that grows, and is delivered': () => [
    {
      person: 'akosua',
      rows: [
        sold('sold', 5, { ...ON_ACCOUNT, customer_id: adwoa }, TO_DELIVER),
        entry('debt', 'debit', 5 * BAG, { transaction_id: 'sold', customer_id: adwoa }),
      ],
    },
    {
      person: 'kwabena',
      call: ['PATCH', '/orders/sold/booking', { items: [{ id: 'sold-line', quantity: 8 }], customer_confirmed: true }],
    },
    { person: 'yaw', rows: [taken('sold', 8), edit('sales', 'sold', atStage('delivered', { deliveredAt: ago() }))] },
  ],

  'an order delivered by calls': () => [
    { person: 'akosua', rows: [sold('sold', 5, AT_DOOR, { isCoD: true, ...TO_DELIVER })] },
    { person: 'akosua', call: ['POST', '/payments/sales/sold/settle-cash'] },
    { person: 'yaw', rows: [taken('sold', 5)] },
    {
      person: 'yaw',
      call: ['PATCH', '/orders/sold/status', { fulfillment_status: 'delivered', delivered_at: ago() }],
    },
  ],

  'stock changed by calls': () => [
    {
      person: 'esi',
      call: ['POST', '/inventory/adjust', { product_id: RICE, adjustment_type: 'damage', quantity_change: -2 }],
    },
  ],
};
