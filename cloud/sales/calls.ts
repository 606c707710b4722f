/*
 * Describes the calls about orders, bookings and batches as data: what each takes, what it replies
 * and what a refusal says. Nothing is carried out here. Each table is keyed by method and path,
 * and `satisfies CallShapes` checks its form without widening it, so the exact keys stay known to
 * whoever imports it. Columns and stages come from the schema and from the trade library, so a
 * change there reaches these shapes by itself, while the codes in the texts of refusals are plain
 * words that nobody checks.
 */
import { wordsOf } from '#db/schema/index.ts';
import { STAGE_ORDER } from '#lib/trade/orders/fulfillment-stage.ts';
import { columnsOf } from '../contract/rows.ts';
import {
  type CallShapes,
  cents,
  flag,
  integer,
  leftAlone,
  maybe,
  note,
  number,
  oneOf,
  orMore,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';

/**
 * Spread into bodies, and used whole as a query. The batch calls do without it, as their path
 * names the outlet.
 */
const outlet = { store_id: maybe(text) };

/**
 * One list serves both what may be asked for and what is replied. It is spread because `oneOf`
 * takes its words one by one.
 */
const STAGE = oneOf(...STAGE_ORDER);

/**
 * The reply of dispatch and of a change of status. The fields of a marketplace order pass through
 * one `map`, which makes each of them optional with the same note, so a new one needs only its
 * name and shape.
 */
const moved = {
  order: {
    id: text,
    version: integer,
    fulfillment_status: STAGE,
    ...Object.fromEntries(
      Object.entries({
        status: text,
        expected_delivery_at: time,
        escrow_status: text,
        payout_status: text,
        buyer_confirmation_required: flag,
        buyer_confirmed_at: time,
        buyer_confirmed_by: text,
        delivery_confirmation_status: text,
        delivery_confirmation_expires_at: time,
      }).map(([name, shape]) => [name, note(maybe(shape), 'of a marketplace order')]),
    ),
  },
};

/**
 * A sentence for the texts of refusals, unlike the list of the same name that cancellation.ts
 * imports.
 */
const CANCELLED = 'ORDER_CANCELLED: It was cancelled.';

/**
 * The codes under cancel are those that `cancelOrder` throws, so a code that is renamed there has
 * to be renamed here by hand. A second cancellation is no refusal: it replies with
 * `alreadyCancelled` true.
 */
export const orderCalls = {
  'PATCH /orders/:saleId/dispatch': {
    about: 'A marketplace order is on its way. Makes the code by which the buyer confirms the delivery.',
    body: { ...outlet, expected_delivery_at: time },
    reply: moved,
    refuses: { 409: CANCELLED },
  },
  'PATCH /orders/:saleId/status': {
    about: 'An order only moves forward.',
    body: {
      ...outlet,
      fulfillment_status: STAGE,
      expected_delivery_at: maybe(time),
      delivered_at: maybe(time),
      cod_override_reason: note(
        maybe(text),
        'why an owner or manager lets go of goods that are to be paid at the door; 3 to 500 characters',
      ),
      ...leftAlone({ status: maybe(text), notify_pickup_ready: maybe(flag) }),
    },
    reply: moved,
    refuses: {
      409: `COD_UNPAID_DELIVERY: It is to be paid at the door, or stands on nobody's account, and is still owed. COD_OVERRIDE_NOT_ALLOWED, COD_OVERRIDE_REASON_REQUIRED. DELIVERED_USE_RETURNS: It was taken home at the till. ${CANCELLED}`,
    },
  },
  'POST /orders/:saleId/cancel': {
    body: { ...outlet, reason: note(text, '3 to 200 characters') },
    reply: { success: flag, alreadyCancelled: flag },
    refuses: {
      409: 'PAID_CANCEL_REQUIRES_REFUND: It was paid online. PAID_CANCEL_NEEDS_CUSTOMER: Nobody has an account to which the money could go. CANCEL_FULFILLMENT_STARTED: From then on only owner and manager cancel. DELIVERED_USE_RETURNS. SALE_VOIDED.',
    },
  },
  'GET /returns/reasons/list': {
    reply: [{ code: text, label: text, is_restockable_default: flag, sort_order: integer }],
  },
  'POST /orders/:saleId/short-pick': {
    about: 'What is missing from a marketplace order, decided once.',
    body: {
      ...outlet,
      lines: [{ itemId: text, fulfilledSelectedQuantity: note(number, 'what there is, in the unit of the line') }],
    },
    reply: { success: flag },
    refuses: { 409: `It was decided already. ${CANCELLED}` },
  },
} satisfies CallShapes;

/**
 * Whole for a product that can be added, and optional on a line that is booked already, whose
 * product may no longer be sold.
 */
const sellRules = {
  min_sell_quantity: orNull(number),
  max_sell_quantity: orNull(number),
  is_fractional: flag,
  tax_exempt: flag,
};

/**
 * The rules come after the columns, so a rule would win over a column of the same name.
 */
const bookedLines = [
  {
    ...columnsOf('transaction_items'),
    ...Object.fromEntries(
      Object.entries(sellRules).map(([name, shape]) => [
        name,
        note(maybe(shape), 'unless the outlet stopped selling it'),
      ]),
    ),
  },
] as const;

const totals = { subtotal_cents: cents, tax_cents: cents, total_cents: cents };

/**
 * The edit sends back the whole list, not the changes. Of lines a and b, sending a alone with
 * quantity 3 sets a to 3 and removes b. A line that stays needs only `id` and `quantity`; a new
 * one names its product too.
 */
export const bookingCalls = {
  'GET /orders/:saleId/booking-edit-context': {
    about: 'An order on which nobody has started, and all that could be added to it.',
    query: outlet,
    reply: {
      items: bookedLines,
      products: note(
        [
          {
            ...sellRules,
            product_id: text,
            product_name: text,
            selected_uom_id: text,
            selected_uom_name: orNull(text),
            selected_uom_abbreviation: orNull(text),
            conversion_factor: number,
            unit_price_cents: note(cents, 'what this customer would pay today'),
            public_unit_price_cents: cents,
            price_source: oneOf('public', 'price_book'),
          },
        ],
        'each unit of each product',
      ),
      totals,
    },
  },
  'PATCH /orders/:saleId/booking': {
    body: {
      ...outlet,
      items: note(
        [
          orMore({
            id: text,
            quantity: number,
            product_id: note(maybe(text), 'of a new line'),
            selected_uom_id: note(maybe(text), 'of a new line; else the smallest unit'),
          }),
        ],
        'all lines: one that is left out is removed',
      ),
      customer_confirmed: note(flag, 'true'),
    },
    reply: {
      to_debt_cents: cents,
      to_store_credit_cents: note(cents, 'all that came off the account'),
      items: bookedLines,
      totals,
      version: integer,
    },
    refuses: {
      409: 'BOOKING_NOT_EDITABLE, BOOKING_NEEDS_CUSTOMER, BOOKING_NOT_CONFIRMED, BOOKING_EMPTY, BOOKING_PRODUCT_UNAVAILABLE, BOOKING_QUANTITY, CREDIT_LIMIT. `error` begins with the code too.',
    },
  },
} satisfies CallShapes;

/**
 * `status` has to stand after the spread, since it narrows that column to the words that the
 * schema allows.
 */
const batch = record('FulfillmentBatch', {
  ...columnsOf('fulfillment_batches'),
  status: oneOf(...wordsOf('fulfillment_batches', 'status')),
  order_count: integer,
});

/**
 * The same reply after picking, packing and reassigning as on reading, so no second call is needed
 * to see the result. `total_base_qty` is one sum per product, while `packs` keeps the units apart.
 */
const batchWithOrders = record('FulfillmentBatchWithOrders', {
  batch,
  items: [{ sale_id: text, status: text, customer_name: orNull(text), total_cents: cents }],
  pick_lines: [
    {
      product_id: orNull(text),
      product_name: orNull(text),
      total_base_qty: number,
      packs: note(text, 'as they were ordered: "2 crate · 5 btl"'),
      order_count: integer,
    },
  ],
});

/**
 * Named like the field that it fills: reassigning takes it as it stands, and making a batch
 * spreads it beside a 404.
 */
const refuses = { 403: 'Cashiers and Sales Reps assign orders to themselves only.' };

/**
 * A device may send a batch again under the `id` that it chose itself, and gets the same batch
 * rather than a second one.
 */
export const batchCalls = {
  'POST /stores/:storeId/fulfillment-batches': {
    about: 'The orders leave the batch that they were in. The same `id` again is the same batch.',
    body: {
      sale_ids: [text],
      assigned_to: note(text, 'a member of the outlet'),
      id: note(maybe(text), 'of a batch that a device made while it was offline'),
      code: maybe(text),
      notes: note(maybe(text), 'for whoever picks it'),
    },
    reply: { batch, sale_ids: [text] },
    refuses: { ...refuses, 404: 'sales_not_found: Some orders are not here yet.' },
  },
  'GET /stores/:storeId/fulfillment-batches': {
    query: { status: maybe(text), active: note(maybe(oneOf('0', '1')), '0: also those that are closed') },
    reply: { batches: [batch] },
  },
  'GET /stores/:storeId/fulfillment-batches/:batchId': { reply: batchWithOrders },
  'POST /stores/:storeId/fulfillment-batches/:batchId/mark-picked': {
    about: 'Its orders go to packing. Those that are further, or were cancelled, stay.',
    reply: batchWithOrders,
  },
  'POST /stores/:storeId/fulfillment-batches/:batchId/mark-packed': {
    about: 'Likewise to packed.',
    reply: batchWithOrders,
  },
  'PATCH /stores/:storeId/fulfillment-batches/:batchId/reassign': {
    body: { assigned_to: text },
    reply: batchWithOrders,
    refuses,
  },
} satisfies CallShapes;
