// What a row of each report of the library holds. The compiler asks for those of a new report.
import { VISIT_TENDERS } from '#lib/trade/field/visit-tenders.ts';
import {
  cents,
  date,
  flag,
  integer,
  type Members,
  maybe,
  note,
  number,
  oneOf,
  orMore,
  orNull,
  type Shape,
  text,
  time,
} from '../contract/words.ts';
import type { ReadReportId } from './readers.ts';

/**
 * A share has one decimal, so 1 of 3 reads 33.3. It is null where the whole is zero or below, as
 * when returns outweigh the sales of a period.
 */
const share = { share_pct: orNull(number) };
const outlet = { store_id: text, store_name: text };
const customer = { customer_id: text, customer_name: text };
const rep = { agent_id: text, agent_name: text };

/** What it cost is left out for whoever may not see that. */
const cost = maybe(cents);

/**
 * What figuresOf sums up for a day, an outlet or the whole period. Rows and KPIs both spread it,
 * so a figure added here is asked of each report that does.
 */
const figures = {
  net_merchandise_cents: cents,
  visit_count: integer,
  basket_cents: cents,
  returns_cents: cents,
  discounts_cents: cents,
};

const sales = { visit_count: integer, net_merchandise_cents: cents, average_ticket_cents: cents, ...share };

/**
 * A visit counts once in a row however many of its lines fall there, but again in the row of each
 * other product or category it holds. Bread and milk on one ticket make two rows of one visit, so
 * the rows must not be summed for the number of visits.
 */
const lines = {
  quantity: number,
  sold: note(text, 'that unit by unit: 2 box · 5 pcs'),
  visit_count: integer,
  net_merchandise_cents: cents,
  ...share,
};

const product = { product_id: orNull(text), product: text };
const ofProduct = { ...product, sku: orNull(text), ...lines };
const ofCategory = { category: text, ...lines };
const ofTender = { name: text, visit_count: integer, net_merchandise_cents: cents, ...share };
const ofChannel = { channel: text, ...sales };
const ofOutlet = { ...outlet, ...figures, ...share };

/**
 * Stock below zero keeps its quantity but is worth nothing: -3 at 500 cents has a value of 0.
 * Goods without a known cost also come to a cost value of 0, and cost_available tells the two
 * apart.
 */
const stock = {
  ...product,
  sku: orNull(text),
  quantity: number,
  unit: note(orNull(text), 'of all quantities'),
  threshold: number,
  cost_available: maybe(flag),
  unit_cost_cents: cost,
  unit_price_cents: cents,
  estimated_cost_value_cents: cost,
  estimated_value_cents: cents,
  ...outlet,
};
/**
 * The overrides have to follow the spread, since the later key wins. Depot rows carry neither
 * field, as their query selects no threshold and names the depot in store_name.
 */
const inStock = {
  ...stock,
  threshold: maybe(number),
  store_id: note(maybe(text), 'left out for a depot, which is listed unless outlets are chosen'),
};
/**
 * withDepot puts the same figure on the row of each outlet: 12 cartons in the depots read 12 at
 * both of two outlets, and summing the rows would make 24 of them.
 */
const inDepot = { in_depot: note(number, 'the same goods in all depots') };
/**
 * With 20 sold in 10 days and 7 left, the pace is 2 a day: cover_days is 3, rounded down, and
 * reorder_quantity is 21, which fills up to 14 days. Nothing sold gives null, so cover_reorder
 * drops such rows, and those of dead_stock have no other value.
 */
const cover = { ...stock, sold_quantity: number, cover_days: orNull(integer), reorder_quantity: integer };

/**
 * The sign depends on the report: stock_movements shows goods that leave below zero, while
 * shrinkage turns its losses round. Four lost pieces read -4 in the one and 4 in the other.
 */
const movement = {
  movement_id: text,
  at: time,
  date,
  product: text,
  adjustment_type: text,
  location: orNull(text),
  staff_name: orNull(text),
  reason: orNull(text),
  quantity: number,
  unit: orNull(text),
  estimated_cost_value_cents: cost,
  ...outlet,
};

/**
 * A cancelled shipment costs 0, and received_cost_cents stays 0 until the status is received or
 * completed. A transfer between two chosen outlets is listed once, under whichever of them was
 * read first.
 */
const shipment = {
  reference: orNull(text),
  at: time,
  date,
  status: text,
  total_cost_cents: cost,
  received_cost_cents: cost,
  ...outlet,
};

const debt = { ...customer, ...outlet, outstanding_cents: cents };

const funds = {
  sale_id: text,
  at: time,
  date,
  customer_name: text,
  status: text,
  channel: text,
  amount_cents: cents,
  hold_reason: orNull(text),
  ...outlet,
};

const speed = { cycle_hours: orNull(number) };

const repMoney = {
  van_sale_cents: note(cents, 'goods handed over on that day, also of an order that was booked before'),
  returned_cents: note(cents, 'what came back of van sales on that day, whenever they were made'),
  collected_cents: note(cents, 'a cheque on the day it cleared'),
  booked_cents: note(cents, 'on the day of the booking, also once it is delivered'),
};

/**
 * takings_cents is not van_sale_cents plus collected_cents: a van sale of 5000 that is paid with
 * 5000 on the spot adds 5000 to it, not 10000. The same set serves the rows and the KPIs of
 * agent_visits.
 */
const repFigures = {
  visit_count: integer,
  strike_rate: note(orNull(number), 'per cent of the visits that brought something'),
  avg_dwell_seconds: orNull(integer),
  ...repMoney,
  takings_cents: note(
    cents,
    'van sales and collected money; a sale and the money that pays it count once, on the day of whichever came first',
  ),
};

/**
 * Holds no day of its own: whoever spreads it adds date or business_date, and recorded_at is plain
 * text to the minute.
 */
const atVisit = { visit_id: text, ...rep, ...customer, ...outlet, recorded_at: note(text, 'YYYY-MM-DD HH:MM') };
const activity = { activity_id: text, ...atVisit };

/**
 * In these spreads the later key wins, so an exception stands after what it changes. That is how
 * top_customers lets customer_id be null, for the row that gathers an outlet's sales without a
 * customer.
 */
export const REPORT_ROWS: Record<ReadReportId, Shape> = {
  command_dashboard: { date, ...figures },
  daily_summary: { date, ...figures },
  outlet_compare: ofOutlet,
  product_sales: ofProduct,
  category_sales: ofCategory,
  channel_mix: ofChannel,
  payment_mix: ofTender,
  sales_by_hour: { hour: note(text, 'HH:00'), ...sales },
  top_customers: { ...customer, customer_id: orNull(text), ...outlet, last_purchase_at: date, ...sales },
  sales_by_cashier: { cashier_id: orNull(text), cashier_name: text, ...sales },
  returns_discounts: { date, ...outlet, discounts_cents: cents, returns_cents: cents },
  tax_report: {
    date,
    ...outlet,
    tax_vat_cents: cents,
    tax_nhil_cents: cents,
    tax_getfund_cents: cents,
    tax_other_cents: cents,
    net_cents: cents,
  },
  cogs_estimated: {
    ...product,
    quantity: number,
    unit: orNull(text),
    cost_available: maybe(flag),
    unit_cost_cents: cost,
    estimated_cogs_cents: cost,
    cost_coverage_pct: maybe(number),
  },

  debtors: { ...debt, age_label: text },
  credit_aging: { ...debt, unaged: cents, bucket: text, aging_method: text, aging_method_label: text },
  institution_book: {
    customer_id: text,
    institution_name: text,
    ...outlet,
    moq_cents: cents,
    visit_count: integer,
    net_merchandise_cents: cents,
    avg_order_cents: cents,
    outstanding_cents: cents,
  },
  funds_status: funds,
  escrow_board: funds,
  listed_channel_escrow: funds,

  stock_on_hand: inStock,
  stock_valuation: inStock,
  low_stock: { ...stock, ...inDepot },
  cover_reorder: { ...cover, ...inDepot },
  dead_stock: cover,
  stock_movements: movement,
  shrinkage: movement,
  transfers: { transfer_id: text, source: orNull(text), destination: orNull(text), ...shipment },
  purchase_orders: { consignment_id: text, supplier_name: orNull(text), ...shipment },

  fulfilment_cycle_time: {
    sale_id: text,
    at: time,
    date,
    customer_name: text,
    amount_cents: cents,
    batch_id: orNull(text),
    batch_code: orNull(text),
    status: text,
    on_time: flag,
    ...speed,
    ...outlet,
  },
  batch_sla: {
    batch_id: text,
    batch_code: orNull(text),
    reference: orNull(text),
    status: text,
    order_count: integer,
    sla_pct: orNull(number),
    ...speed,
    ...outlet,
  },

  agent_visits: note(
    { ...rep, date, store_id: text, ...repFigures },
    'What is voided, cancelled or bounces later is below zero on that later day, and a day that is over changes only by what a device sends late.',
  ),
  field_agent_run: note(
    {
      id: note(text, 'of the visit'),
      ...rep,
      ...customer,
      ...outlet,
      date,
      arrived_at: note(orNull(text), 'HH:MM'),
      departed_at: note(orNull(text), 'HH:MM'),
      dwell_seconds: orNull(integer),
      latitude: orNull(number),
      longitude: orNull(number),
      ...repMoney,
      sold_cents: note(cents, 'handed over at the stop or booked there'),
    },
    'What an order brought stands at the stop that delivered it.',
  ),
  agent_no_sale_reasons: { reason: text, reason_label: text, visit_count: integer },
  field_target_attainment: {
    ...rep,
    ...outlet,
    visit_count: integer,
    attendance_pct: orNull(number),
    attendance_goal_pct: orNull(number),
    visits_pct: orNull(number),
    visits_goal_pct: orNull(number),
    productive_pct: orNull(number),
    productive_goal_pct: orNull(number),
  },
  field_merchandising: {
    ...activity,
    date,
    product: note(text, 'their names, with commas between them'),
    quantity: integer,
    photo_count: integer,
    photo_links: note(text, 'with blanks between them'),
  },
  field_merchandising_gallery: {
    photo_id: text,
    ...activity,
    photo_index: integer,
    photo_url: text,
    business_date: date,
  },
  field_stock_count: { ...activity, date, product: orNull(text), quantity: number, unit: orNull(text) },
  field_visit_collections: {
    collection_id: text,
    ...atVisit,
    type: oneOf(...Object.keys(VISIT_TENDERS)),
    tender: oneOf(...Object.values(VISIT_TENDERS)),
    cheque_status: orNull(text),
    amount_cents: cents,
    business_date: date,
  },

  pivot_builder: note(
    orMore({
      row_key: text,
      row_label: text,
      is_total: flag,
      net_merchandise_cents: cents,
      tx_count: integer,
      basket_cents: cents,
      units: number,
      returns_cents: cents,
      stock_value_cents: maybe(cents),
      soh_qty: orNull(number),
    }),
    'Also each of `row_dims` with its name, and each column under its `key`. Dimensions are outlet, category, product, cashier (of a return: who sold it), channel, week and party_type, three an axis.',
  ),
};

/**
 * The products are the first five, cut after the shares were worked out over all of them, so these
 * shares need not add up to 100. In outlet_days an outlet has an entry just for days on which it
 * had a ticket.
 */
const rankings = {
  outlets: [ofOutlet],
  products: [ofProduct],
  categories: [ofCategory],
  tenders: note([ofTender], 'empty without reports:view_financial'),
  channels: [ofChannel],
  outlet_days: [{ date, store_id: text, net_merchandise_cents: cents }],
} as const;

/** Of the whole period. The other reports have none. */
export const REPORT_KPIS: Partial<Record<ReadReportId, Members>> = {
  command_dashboard: { ...figures, outstanding: cents, rankings },
  daily_summary: figures,
  product_sales: figures,
  category_sales: figures,
  channel_mix: figures,
  payment_mix: figures,
  sales_by_hour: figures,
  sales_by_cashier: figures,
  top_customers: figures,
  credit_aging: { outstanding_cents: cents },
  agent_visits: repFigures,
};
