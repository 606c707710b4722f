/*
 * Declares what the calls for warehouses, stock, deliveries and transfers take, answer and refuse.
 * Each key is a method and a path. Shapes that several calls share stand above them as constants,
 * built from the columns of a table and then widened or narrowed by what is spread after them.
 * Nothing is carried out here: consignments.ts, for one, joins `consignmentCalls` to its handlers.
 * `satisfies` checks each group against `CallShapes` and still leaves the exact keys and shapes
 * known to the compiler.
 */
import { columnsOf, row } from '../contract/rows.ts';
import {
  asOpened,
  type CallShapes,
  cents,
  date,
  flag,
  integer,
  leftAlone,
  maybe,
  note,
  number,
  oneOf,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';

/**
 * One row of stock that came or went. Calls that touch two places at once, such as a release from
 * isolation, answer with two of them.
 */
const movement = row('inventory_adjustments');

/**
 * These four may be null in an answer. In the body of a call the same fields stand as `maybe`
 * instead.
 */
const place = { address_line1: orNull(text), phone: orNull(text), latitude: orNull(number), longitude: orNull(number) };

/**
 * The order matters: what is spread or named later replaces the column of the same name, so
 * `scope_tag` is narrowed to the one value that a warehouse of the business has.
 */
const WAREHOUSE = { ...columnsOf('inventory_locations'), ...place, scope_tag: oneOf('merchant') };

/**
 * The plain fields stay apart from the named record because the list by merchant spreads them and
 * adds `assigned_stores`.
 */
const warehouse = record('Warehouse', WAREHOUSE);

const baseUnits = note(number, 'in base units');

/**
 * Ends with a full stop, as other sentences are put behind it in the refusals of adjusting and
 * shipping.
 */
const NOT_ENOUGH = 'More than is there.';

/**
 * Amounts differ in their sign. An adjustment is signed: three damaged pieces are a
 * `quantity_change` of -3, and a warehouse that holds two refuses them with 409. A recount is not
 * held to that limit, since it says what is there. Write-off and release name their direction by
 * the path and take a plain `quantity_base`. A release answers with both of its movements, out of
 * isolation and onto the floor.
 */
export const stockCalls = {
  'GET /warehouses': {
    about: "The business's own. Without a right to warehouses, only those that the caller is assigned to.",
    reply: [warehouse],
  },
  'GET /merchants/:merchantId/warehouses': {
    reply: [{ ...WAREHOUSE, assigned_stores: note([{ id: text, name: text }], 'the outlets that draw on it') }],
  },
  'POST /warehouses': {
    about: 'The outlet that is named, or the only one there is, draws on it at once.',
    isRepeatable: true,
    body: {
      id: note(maybe(text), 'from the client; the same again is the same warehouse'),
      name: text,
      code: maybe(text),
      merchant_id: note(maybe(text), "else the current outlet's"),
      store_id: maybe(text),
      address_line1: maybe(text),
      phone: maybe(text),
      latitude: maybe(number),
      longitude: maybe(number),
    },
    reply: warehouse,
  },
  'PATCH /warehouses/:id': {
    about: 'Changes what is sent; null clears it.',
    body: {
      name: maybe(text),
      code: maybe(text),
      address_line1: maybe(text),
      phone: maybe(text),
      latitude: maybe(number),
      longitude: maybe(number),
      loaded: asOpened(),
    },
    reply: warehouse,
  },
  'GET /warehouses/outlets': {
    about: 'All outlets of the business, also those where the caller does not work.',
    reply: [{ id: text, name: text }],
  },
  'GET /warehouses/outlet-suppliers': {
    reply: [
      {
        id: text,
        vendor_name: text,
        contact_name: orNull(text),
        contact_phone: orNull(text),
        contact_email: orNull(text),
        store_url: orNull(text),
        created_at: time,
      },
    ],
  },
  'POST /inventory/adjust': {
    about: 'What is no count takes no more from a warehouse or a van than it holds.',
    isRepeatable: true,
    body: {
      product_id: text,
      store_id: maybe(text),
      location_id: note(maybe(text), "else the outlet's floor"),
      adjustment_type: oneOf('recount', 'damage', 'correction'),
      quantity_change: note(number, 'signed, in base units'),
      reason: maybe(text),
      metadata: maybe({
        counted_quantity: maybe(number),
        counted_at: note(maybe(time), "by the cloud's clock, or by the device's where `sent_at` stands beside it"),
        open_ms: note(
          maybe(integer),
          'of a line that was left at the record: how old what it showed at first had become',
        ),
        shown_quantity: note(maybe(number), 'of such a line: the record of the device'),
        count_id: note(maybe(text), 'the same for all that was counted together'),
      }),
      sent_at: note(maybe(time), "by the device's clock"),
      changed_at: note(maybe(time), "when a change was made that is no count, by the cloud's clock"),
      ...leftAlone({ location_type: maybe(text) }),
    },
    reply: {
      adjustment: movement,
      location_balance: {
        store_id: text,
        location_id: text,
        quantity_before: number,
        quantity_after: number,
        updated_at: time,
      },
    },
    refuses: { 409: `INSUFFICIENT_STOCK: ${NOT_ENOUGH} ALREADY_STOCKED: Somebody has opened the product there.` },
  },
  'GET /stores/:storeId/isolation': {
    about: 'Damaged and expired goods, which must not be sold.',
    reply: [
      {
        product_id: text,
        product_name: text,
        sku: orNull(text),
        barcode: orNull(text),
        quantity_base: number,
        packaging_type: orNull(text),
        units_per_package: integer,
      },
    ],
  },
  'POST /stores/:storeId/isolation/write-off': {
    isRepeatable: true,
    body: {
      product_id: text,
      quantity_base: note(number, 'whole, unless the product is sold in parts'),
      reason_type: oneOf('damage', 'loss'),
      notes: maybe(text),
    },
    reply: { adjustment: movement },
    refuses: { 409: NOT_ENOUGH },
  },
  'POST /stores/:storeId/isolation/release': {
    about: 'Back to the floor.',
    isRepeatable: true,
    body: { product_id: text, quantity_base: baseUnits, notes: maybe(text) },
    reply: { isolation_adjustment: movement, floor_adjustment: movement },
    refuses: { 409: NOT_ENOUGH },
  },
} satisfies CallShapes;

/**
 * Shared by the items of deliveries and transfers. The names are added to the columns of the line
 * so that a client can show it without looking up product and unit.
 */
const line = { ...columnsOf('shipment_lines'), product_name: text, sku: orNull(text), uom_name: orNull(text) };

/**
 * The answer of receiving a delivery and of both steps of a transfer. There can be more
 * adjustments than lines, because of those that even out a count, so they cannot be matched to the
 * lines by position.
 */
const moved = {
  success: flag,
  adjustments: note(
    [movement],
    'of all lines, each with what evens it out where a count had seen its goods; a repeat answers the first ones and moves nothing',
  ),
};

/**
 * The word before the colon is the code that `cancelConsignment` throws with its conflict. Clients
 * can tell the case by it, so the two have to stay the same.
 */
const ALREADY_MOVED = 'ALREADY_MOVED: The goods have moved already.';

/**
 * The two columns named after the table are those that `summary` in consignments.ts takes out of
 * each row. Whoever changes one list has to change the other.
 */
const order = {
  ...columnsOf('consignments', 'allocations', 'ordered_by'),
  status: oneOf('draft', 'ordered', 'received', 'cancelled'),
  vendor_name: orNull(text),
  total_cost: note(maybe(cents), 'left out for those who may not see costs'),
};

/**
 * `quantity_ordered` repeats the `quantity` of the line: ten cartons of 24 are 10 here, while
 * `base_quantity` says 240.
 */
const consignment = record('Consignment', {
  ...order,
  items: [{ ...line, cost_per_unit: maybe(cents), quantity_ordered: note(number, 'in the unit of the line') }],
});

/**
 * One shape for the plan as it is sent, as it is confirmed and as it is read again. A product may
 * stand in it several times, once for each outlet.
 */
const allocations = [{ product_id: text, store_id: text, quantity_base: number }] as const;

/**
 * Receiving a second time is no conflict and answers with the first movements; only a cancelled
 * delivery refuses. Cancelling works the other way round: a repeat gets the same answer, and a
 * received delivery refuses. Quantities are in the unit of the line, so half a carton of 24 is
 * sent as 0.5 and counts as 12 base units.
 */
export const consignmentCalls = {
  'GET /consignments': { query: { store_id: maybe(text) }, reply: [order] },
  'POST /consignments': {
    isRepeatable: true,
    body: {
      store_id: maybe(text),
      supplier_id: maybe(text),
      reference_number: maybe(text),
      expected_delivery_date: maybe(date),
      destination_location_id: note(maybe(text), "else the outlet's floor"),
      items: [
        {
          product_id: text,
          uom_id: note(maybe(text), 'else the base unit'),
          quantity_ordered: note(number, 'in that unit, fractions too'),
          cost_per_unit: maybe(cents),
        },
      ],
    },
    reply: consignment,
  },
  'GET /consignments/:id': { reply: consignment },
  'POST /consignments/:id/receive': {
    about:
      "Its costs become those of the delivered units and, divided by their size, the products'. Other units that have a cost get it times what they hold.",
    reply: moved,
    refuses: { 409: 'It was cancelled.' },
  },
  'POST /consignments/:id/cancel': {
    reply: { id: text, status: oneOf('cancelled') },
    refuses: { 409: ALREADY_MOVED },
  },
  'POST /consignments/:id/allocate': {
    about: 'A plan of which outlet gets what. The goods themselves move by transfers.',
    body: { allocations },
    reply: { allocations },
  },
  'GET /consignments/:id/allocations': { reply: { allocations } },
} satisfies CallShapes;

/**
 * Goods leave at 'shipped' and arrive at 'received', so in between they are at neither end.
 * `item_count` spares the list the lines themselves.
 */
const journey = {
  ...columnsOf('transfers'),
  status: oneOf('draft', 'pending', 'shipped', 'received', 'cancelled'),
  source_store_name: text,
  destination_store_name: text,
  source_location_name: text,
  destination_location_name: text,
  item_count: integer,
};

/**
 * The single transfer adds its lines to what the list shows. Their cost can be absent, so a client
 * must not count on it.
 */
const transfer = record('Transfer', { ...journey, items: [{ ...line, cost_per_unit: maybe(cents) }] });

/**
 * The order is fixed: receiving before shipping gets 409, and so does cancelling once goods have
 * moved. Shipping is where the stock of the source is checked: 12 pieces out of a place that holds
 * 10 are refused. The preview shows the other end, for example 4 before, 12 more, 16 after.
 */
export const transferCalls = {
  'GET /transfers': {
    query: { store_id: maybe(text), type: maybe(oneOf('outgoing', 'incoming')), status: maybe(text) },
    reply: [journey],
  },
  'POST /transfers': {
    isRepeatable: true,
    body: {
      source_store_id: maybe(text),
      destination_store_id: note(maybe(text), 'any outlet of the business'),
      source_location_id: maybe(text),
      destination_location_id: maybe(text),
      notes: maybe(text),
      items: [{ product_id: text, uom_id: maybe(text), quantity: note(number, 'in that unit, fractions too') }],
    },
    reply: transfer,
  },
  'GET /transfers/:id': { reply: transfer },
  'GET /transfers/:id/preview-receive': {
    reply: { items: [{ product_id: text, quantity_before: number, quantity_change: number, quantity_after: number }] },
  },
  'POST /transfers/:id/ship': { reply: moved, refuses: { 409: `${NOT_ENOUGH} Or it was cancelled.` } },
  'POST /transfers/:id/cancel': {
    reply: { id: text, status: oneOf('cancelled') },
    refuses: { 409: ALREADY_MOVED },
  },
  'POST /transfers/:id/receive': { reply: moved, refuses: { 409: 'It was not shipped yet.' } },
} satisfies CallShapes;
