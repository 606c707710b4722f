// Each follows the till's report of the same name, so that one outlet's day reads the same in both.
import { roundQuantity } from '#lib/quantity.ts';
import { parseTimeMs } from '#lib/time.ts';
import { wallClock } from '#lib/time-zone.ts';
import { unitsText } from '#lib/trade/goods/unit-counts.ts';
import { returnedTaxSql } from '#lib/trade/money/refunds.ts';
import { shareTax } from '#lib/trade/money/tax.ts';
import { tenderShares } from '#lib/trade/money/tender-shares.ts';
import { leftBehindTaxSql } from '#lib/trade/orders/short-supply.ts';
import { asRecord, type JsonRecord, sumBy } from '#lib/values.ts';
import { outstandingOf } from './money-reports.ts';
import {
  average,
  groupsOf,
  percent,
  type ReportAnswer,
  type ReportReader,
  type ReportScope,
  readOutlets,
} from './scope.ts';
import {
  centsOf,
  figuresOf,
  type Line,
  labelOf,
  linesOf,
  SOLD_IN_PERIOD,
  salesAmong,
  type Ticket,
  ticketsOf,
} from './tickets.ts';

const AFTER_RETURNS = 'Returns come off on the day of the return';
const BEFORE_RETURNS = 'Before returns';
const WITHOUT_VOIDS = 'A voided sale counts nowhere, so a void still lowers the day of its sale';
const OF_LINES = 'Sums of sale lines, before coupons and returns';

/** What was sold, with the figures that lead from it to the net sales of other reports. */
function beforeReturns(scope: ReportScope, rowsOf: (sales: Ticket[]) => JsonRecord[]) {
  // The KPIs take in the returns and the rows leave them out, so the two need not agree: the rows
  // add up to what was sold, the KPIs to what remained of it.
  const tickets = ticketsOf(scope);
  return { rows: rowsOf(salesAmong(tickets)), kpis: figuresOf(tickets), basis: BEFORE_RETURNS };
}

/**
 * Shares are of the rows handed in, so rank before cutting or filtering: 300 and 100 give 75 and
 * 25. The map makes a new array, which the sort may reorder without touching the caller's.
 */
function ranked<T extends { net_merchandise_cents: number }>(rows: T[]) {
  const total = sumBy(rows, (row) => row.net_merchandise_cents);
  return rows
    .map((row) => ({ ...row, share_pct: percent(row.net_merchandise_cents, total) }))
    .sort((a, b) => b.net_merchandise_cents - a.net_merchandise_cents);
}

/**
 * The name comes from the last ticket of a group, so a group that spans several days or outlets
 * goes by the last of them. In linesBy it is the first line that gives the name.
 */
const salesBy = <T extends JsonRecord>(sales: Ticket[], keyOf: (sale: Ticket) => unknown, name: (last: Ticket) => T) =>
  groupsOf(sales, keyOf).map((own) => ({
    ...name(own.at(-1) as Ticket),
    visit_count: own.length,
    net_merchandise_cents: centsOf(own),
    average_ticket_cents: average(centsOf(own), own.length),
  }));

/**
 * Visits are counted by the ticket objects themselves, so the lines of one sale have to share one
 * object. Two lines of the same goods on one ticket add up in quantity and count as one visit.
 */
const linesBy = (lines: Line[], keyOf: (line: Line) => unknown, name: (first: Line) => JsonRecord) =>
  ranked(
    groupsOf(lines, keyOf).map((own) => ({
      ...name(own[0]),
      quantity: roundQuantity(sumBy(own, (line) => line.quantity)),
      sold: unitsText(own),
      visit_count: new Set(own.map((line) => line.ticket)).size,
      net_merchandise_cents: centsOf(own),
    })),
  );

/**
 * Goods without an id are told apart by name, and would otherwise fall together in one group.
 */
const productKey = (line: Line) => line.product_id ?? line.product;

const byProduct = (lines: Line[]) =>
  linesBy(lines, productKey, ({ product_id, product, sku }) => ({ product_id, product, sku }));

const byCategory = (lines: Line[]) =>
  linesBy(
    lines,
    (line) => line.category,
    ({ category }) => ({ category }),
  );

const byChannel = (sales: Ticket[]) =>
  ranked(
    salesBy(
      sales,
      (sale) => sale.channel,
      ({ channel }) => ({ channel: labelOf(channel) }),
    ),
  );

const byDay = (tickets: Ticket[]) =>
  groupsOf(tickets, (ticket) => ticket.date)
    .map((own) => ({ date: own[0].date, ...figuresOf(own) }))
    .sort((a, b) => b.date.localeCompare(a.date));

/**
 * Goes through the outlets and not the tickets, so an outlet that sold nothing still has its row.
 */
const byOutlet = ({ outlets }: ReportScope, tickets: Ticket[]) =>
  ranked(
    outlets.map(({ store }) => ({
      store_id: store.id,
      store_name: store.name,
      ...figuresOf(tickets.filter((ticket) => ticket.store_id === store.id)),
    })),
  );

/**
 * A sale may be split into several shares, so visits are the sum of their counts and not the
 * number of shares.
 */
function byTender(sales: Ticket[]) {
  const shares = sales.flatMap(({ payment_method: method, cents, card_cents: cardCents, credit_cents: creditCents }) =>
    tenderShares({ method, cents, cardCents, creditCents }),
  );
  return ranked(
    groupsOf(shares, (share) => share.method).map((own) => ({
      name: labelOf(own[0].method),
      visit_count: sumBy(own, (share) => share.count),
      net_merchandise_cents: centsOf(own),
    })),
  );
}

function ofLines(scope: ReportScope, rowsOf: (lines: Line[]) => JsonRecord[]): ReportAnswer {
  const tickets = ticketsOf(scope);
  const sales = salesAmong(tickets);
  // The visits have to come from the sales: a ticket with three products counts in three rows, and
  // their sum would say 3 visits instead of 1.
  return {
    rows: rowsOf(linesOf(scope, sales)),
    totals: { visit_count: sales.length },
    kpis: figuresOf(tickets),
    basis: OF_LINES,
  };
}

/**
 * Two spellings lead to one field, so their amounts are added up. A code that is not listed goes
 * to tax_other_cents.
 */
const TAX_FIELDS = new Map([
  ['VAT', 'tax_vat_cents'],
  ['NHIL', 'tax_nhil_cents'],
  ['GETFUND', 'tax_getfund_cents'],
  ['GET_FUND', 'tax_getfund_cents'],
]);

interface TaxedSale {
  at: string;
  tax_cents: number;
  left_behind_tax_cents: number;
  returned_tax_cents: number;
  breakdown: string | null;
}

function taxesOf({ breakdown, tax_cents, left_behind_tax_cents, returned_tax_cents }: TaxedSale) {
  const { components } = asRecord(breakdown);
  // Tax on goods that were left behind does not count as supplied: of 150 with 30 left behind, 120
  // is shared out.
  const supplied = shareTax(components, tax_cents - left_behind_tax_cents);
  if (supplied.length === 0) return [{ field: 'tax_other_cents', cents: tax_cents - left_behind_tax_cents }];
  // Shared by the same components as the supplied tax, because the two lists are matched by index
  // below. The cap keeps returns from taking off more tax than their sale had.
  const returned = shareTax(components, Math.min(returned_tax_cents, tax_cents));
  return supplied.map(({ code, cents }, index) => ({
    field: TAX_FIELDS.get(code) ?? 'tax_other_cents',
    cents: cents - (returned[index]?.cents ?? 0),
  }));
}

export const SALES_REPORTS = {
  command_dashboard(scope) {
    const tickets = ticketsOf(scope);
    const sales = salesAmong(tickets);
    const lines = linesOf(scope, sales);
    const rankings = {
      outlets: byOutlet(scope, tickets),
      products: byProduct(lines).slice(0, 5),
      categories: byCategory(lines),
      // As the payment mix, which needs this right.
      tenders: scope.holds('reports:view_financial') ? byTender(sales) : [],
      channels: byChannel(sales),
      outlet_days: groupsOf(tickets, (ticket) => ticket.date + ticket.store_id).map((own) => ({
        date: own[0].date,
        store_id: own[0].store_id,
        net_merchandise_cents: centsOf(own),
      })),
    };
    const kpis = { ...figuresOf(tickets), outstanding: outstandingOf(scope), rankings };
    return { rows: byDay(tickets), kpis, basis: AFTER_RETURNS };
  },

  daily_summary(scope) {
    const tickets = ticketsOf(scope);
    return { rows: byDay(tickets), kpis: figuresOf(tickets), basis: `${AFTER_RETURNS}. ${WITHOUT_VOIDS}` };
  },

  outlet_compare: (scope) => ({ rows: byOutlet(scope, ticketsOf(scope)), basis: AFTER_RETURNS }),
  product_sales: (scope) => ofLines(scope, byProduct),
  category_sales: (scope) => ofLines(scope, byCategory),
  channel_mix: (scope) => beforeReturns(scope, byChannel),
  payment_mix: (scope) => beforeReturns(scope, byTender),

  sales_by_hour(scope) {
    // Each sale is placed by its own outlet's clock: 14:35 there falls under 14:00, and outlets in
    // different zones meet in the same row.
    const zones = new Map(scope.outlets.map(({ store }) => [store.id, store.timezone]));
    const hourOf = (sale: Ticket) =>
      `${wallClock(parseTimeMs(sale.at) ?? 0, zones.get(sale.store_id)).time.slice(0, 2)}:00`;
    // Ranking is needed for the shares. The second sort then puts the hours in order, which works
    // as text since they have two digits.
    return beforeReturns(scope, (sales) =>
      ranked(salesBy(sales, hourOf, (sale) => ({ hour: hourOf(sale) }))).sort((a, b) => a.hour.localeCompare(b.hour)),
    );
  },

  top_customers(scope) {
    const name = ({ customer_id, customer_name, store_id, store_name, date }: Ticket) => ({
      customer_id,
      customer_name,
      store_id,
      store_name,
      last_purchase_at: date,
    });
    // Sales without a customer gather in one row for each outlet. A customer who bought at two
    // outlets has one row, under the outlet of the last ticket in the group.
    return beforeReturns(scope, (sales) => ranked(salesBy(sales, (sale) => sale.customer_id ?? sale.store_id, name)));
  },

  sales_by_cashier(scope) {
    const name = ({ cashier_id, cashier_name }: Ticket) => ({ cashier_id, cashier_name });
    const answer = beforeReturns(scope, (sales) => ranked(salesBy(sales, (sale) => sale.cashier_id, name)));
    return { ...answer, basis: `${BEFORE_RETURNS}. ${WITHOUT_VOIDS}` };
  },

  returns_discounts(scope) {
    const given = ticketsOf(scope).filter((ticket) => ticket.is_return || ticket.discount_cents > 0);
    const rows = groupsOf(given, (ticket) => ticket.date + ticket.store_id).map((own) => {
      const [{ date, store_id, store_name }, { discounts_cents, returns_cents }] = [own[0], figuresOf(own)];
      return { date, store_id, store_name, discounts_cents, returns_cents };
    });
    return { rows: rows.sort((a, b) => b.date.localeCompare(a.date)), basis: AFTER_RETURNS };
  },

  tax_report(scope) {
    // Returns are looked up by their sale and not by the period, so one made in April lowers the
    // March in which the goods were sold, and a period already read may still change.
    const sales = readOutlets<TaxedSale>(
      scope,
      `SELECT s.placed_at AS at, s.tax_cents, s.tax_breakdown AS breakdown, ${leftBehindTaxSql('s')} AS left_behind_tax_cents,
         (SELECT COALESCE(sum(${returnedTaxSql('t')}), 0) FROM sale_returns r JOIN transactions t ON t.id = r.id
           WHERE r.sale_id = s.id AND r.status = 'completed') AS returned_tax_cents
       FROM sales s WHERE ${SOLD_IN_PERIOD}`,
    );
    const rows = groupsOf(sales, (sale) => sale.date + sale.store_id).map((own) => {
      const [{ date, store_id, store_name }, taxes] = [own[0], own.flatMap(taxesOf)];
      // The field tax_getfund_cents comes up twice here with the same sum, and Object.fromEntries
      // keeps one of them. That is why net_cents is taken from the taxes: adding up these sums
      // would count it twice.
      const sums = [...TAX_FIELDS.values(), 'tax_other_cents'].map((name) => [
        name,
        centsOf(taxes.filter(({ field }) => field === name)),
      ]);
      return { date, store_id, store_name, ...Object.fromEntries(sums), net_cents: centsOf(taxes) };
    });
    return { rows: rows.sort((a, b) => b.date.localeCompare(a.date)), basis: 'A return counts on the day of its sale' };
  },

  cogs_estimated(scope) {
    const lines = linesOf(scope, ticketsOf(scope));
    const rows = groupsOf(lines, productKey).map((own) => {
      const { product_id, product, unit_cost_cents, base_unit } = own[0];
      // Base units let boxes and single pieces add up, and returned lines count below zero: 24
      // sold and 4 returned leave 20, which at 150 cents cost 3000.
      const quantity = roundQuantity(sumBy(own, (line) => (line.ticket.is_return ? -1 : 1) * line.base_quantity));
      const cost_available = unit_cost_cents !== null;
      const estimated_cogs_cents = Math.round(quantity * (unit_cost_cents ?? 0));
      const cost_coverage_pct = cost_available ? 100 : 0;
      return {
        product_id,
        product,
        quantity,
        unit: base_unit,
        cost_available,
        unit_cost_cents,
        estimated_cogs_cents,
        cost_coverage_pct,
      };
    });
    // Weighed by money and not by the number of products: with lines of 900 cents that have a cost
    // and 100 that have none, the coverage is 90.
    const covered = centsOf(lines.filter((line) => line.unit_cost_cents !== null));
    return {
      rows: rows.sort((a, b) => b.estimated_cogs_cents - a.estimated_cogs_cents),
      totals: { cost_coverage_pct: percent(covered, centsOf(lines)) },
      basis: "Base units sold less returned, at today's cost",
    };
  },
} satisfies Record<string, ReportReader>;
