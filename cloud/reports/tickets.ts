// The sales and returns of a period, and their lines: what every sales report is summed from.

import { keyInWords } from '#lib/key-in-words.ts';
import { chosenLabelSql, LIVE_LABEL_SQL, shelfLabelSql } from '#lib/trade/goods/shelf-labels.ts';
import { BASE_UNIT_SQL, UNIT_SQL } from '#lib/trade/goods/unit-counts.ts';
import { METHOD_NAMES } from '#lib/trade/money/payment-methods.ts';
import { NEVER_COUNTED } from '#lib/trade/orders/called-off.ts';
import { leftBehindSql, soldCentsSql, soldQuantitySql, soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { sumBy } from '#lib/values.ts';
import { average, type ReportScope, readOutlets } from './scope.ts';

export interface Ticket {
  id: string;
  at: string;
  date: string;
  store_id: string;
  store_name: string;
  is_return: number;
  /** Goods and tax less discount, without delivery. Below zero for a return. */
  cents: number;
  discount_cents: number;
  /** Of a cash sale: taken on the card terminal afterwards. */
  card_cents: number;
  /** Store credit spent on it. */
  credit_cents: number;
  payment_method: string;
  channel: string;
  /** Whose sale it is, also once a manager has taken it back. */
  cashier_id: string | null;
  cashier_name: string;
  customer_id: string | null;
  customer_name: string;
  party_type: string;
}

export interface Line {
  ticket: Ticket;
  product_id: string | null;
  product: string;
  sku: string | null;
  category: string;
  /** As it was rung up: a carton counts as one. */
  quantity: number;
  unit: string;
  base_quantity: number;
  base_unit: string | null;
  /** Before coupons. */
  cents: number;
  unit_cost_cents: number | null;
}

/** SQL over the sale `s`. The returns of a sale that was voided later go with it. */
export const SALE_STANDS = `s.store_id = @store AND s.deleted_at IS NULL AND s.channel = coalesce(@channel, s.channel)
  AND NOT ${NEVER_COUNTED.sql('s.lifecycle_status')}`;

export const SOLD_IN_PERIOD = `${SALE_STANDS} AND s.placed_at >= @from AND s.placed_at < @to`;

const TICKETS = `ticket AS (
  SELECT s.id, s.placed_at AS at, 0 AS is_return, ${soldTotalSql('s')} AS cents, s.discount_cents, s.payment_method, s.channel,
    s.cashier_id, s.customer_id, coalesce(s.source ->> 'card_paid_cents', 0) AS card_cents,
    max(0, coalesce(s.source ->> 'creditApplied', 0) - ${leftBehindSql('s')}) AS credit_cents
  FROM sales s WHERE ${SOLD_IN_PERIOD}
  UNION ALL
  SELECT t.id, t.created_at, 1, -r.total_refund_cents, 0, t.payment_method, s.channel, s.cashier_id, s.customer_id, 0, 0
  FROM sale_returns r CROSS JOIN transactions t ON t.id = r.id CROSS JOIN sales s ON s.id = r.sale_id
  WHERE r.status = 'completed' AND t.deleted_at IS NULL AND t.created_at >= @from AND t.created_at < @to
    AND t.payment_method IS NOT 'replacement' AND ${SALE_STANDS})`;

/**
 * A sale to nobody in particular has the walk-in customer's id or none, depending on what recorded it. Where none has it,
 * their row goes without, as in the till's own report.
 */
const WALK_IN_ID = '(SELECT id FROM customers WHERE is_default AND id IN (SELECT customer_id FROM ticket))';

export const ticketsOf = (scope: ReportScope): Ticket[] =>
  readOutlets<Ticket>(
    scope,
    `WITH ${TICKETS} SELECT ticket.*, c.id AS customer_id, coalesce(${personNameSql('u')}, 'Unassigned') AS cashier_name,
       coalesce(c.name, 'Walk-in / unassigned') AS customer_name,
       iif(coalesce(c.is_default, 1), 'walk_in', coalesce(c.party_type, 'person')) AS party_type
     FROM ticket LEFT JOIN users u ON u.id = ticket.cashier_id LEFT JOIN customers c ON c.id = coalesce(ticket.customer_id, ${WALK_IN_ID})
     ORDER BY at`,
  );

/** SQL over the product `p`, as the outlet sorts it. */
export const CATEGORY_SQL = `coalesce((SELECT nullif(pc.name, '') FROM product_categories pc
  WHERE pc.id = ${shelfLabelSql(chosenLabelSql('@store'))} AND ${LIVE_LABEL_SQL}), 'Uncategorized')`;

const BASE_QUANTITY = 'coalesce(line.base_quantity, line.quantity)';

const lineSql = (quantity: string, baseQuantity: string, cents: string, lines: string) => `
  SELECT ticket.id AS ticket_id, line.product_id, coalesce(p.name, line.product_name, 'Product') AS product, p.sku,
    ${CATEGORY_SQL} AS category, ${quantity} AS quantity, ${cents} AS cents, ${baseQuantity} AS base_quantity,
    ${UNIT_SQL} AS unit, ${BASE_UNIT_SQL} AS base_unit,
    p.cost_cents AS unit_cost_cents
  FROM ticket ${lines} LEFT JOIN products p ON p.id = line.product_id WHERE line.deleted_at IS NULL`;

const LINES = [
  lineSql(
    soldQuantitySql('s'),
    soldQuantitySql('s', BASE_QUANTITY),
    soldCentsSql('s'),
    `CROSS JOIN sales s ON s.id = ticket.id AND NOT ticket.is_return CROSS JOIN sale_items line ON line.sale_id = s.id`,
  ),
  lineSql(
    'abs(line.quantity)',
    `abs(${BASE_QUANTITY})`,
    'abs(line.subtotal_cents)',
    'CROSS JOIN transaction_items line ON line.transaction_id = ticket.id AND ticket.is_return',
  ),
].join(' UNION ALL ');

/** The lines of those of the period's tickets that are given. Their figures are never below zero. */
export function linesOf(scope: ReportScope, tickets: readonly Ticket[]): Line[] {
  const byId = new Map(tickets.map((ticket) => [ticket.id, ticket]));
  return readOutlets<Omit<Line, 'ticket'> & { ticket_id: string }>(scope, `WITH ${TICKETS} ${LINES}`).flatMap(
    (line) => {
      const ticket = byId.get(line.ticket_id);
      return ticket && line.quantity > 0 ? { ...line, ticket } : [];
    },
  );
}

export const salesAmong = (tickets: readonly Ticket[]): Ticket[] => tickets.filter(({ is_return }) => !is_return);

export const centsOf = (items: readonly { cents: number }[]): number => sumBy(items, ({ cents }) => cents);

/** As the day close reckons them. */
export function figuresOf(tickets: readonly Ticket[]) {
  const [net, sales] = [centsOf(tickets), salesAmong(tickets)];
  return {
    net_merchandise_cents: net,
    visit_count: sales.length,
    basket_cents: average(net, sales.length),
    returns_cents: centsOf(sales) - net,
    discounts_cents: sumBy(sales, (sale) => sale.discount_cents),
  };
}

const LABELS: Record<string, string> = {
  ...METHOD_NAMES,
  in_store: 'In store',
  online_b2c: 'Online shoppers',
  online_b2b: 'Online companies',
  walk_in: 'Walk-in',
};

/** A stored word as people read it. */
export function labelOf(word: string | null): string {
  const text = word || 'unknown';
  return Object.hasOwn(LABELS, text) ? (LABELS[text] as string) : keyInWords(text);
}
