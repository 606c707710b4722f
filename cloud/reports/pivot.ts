/*
 * Builds a table of sales and stock figures, with rows and columns cut by dimensions that the
 * query names. Ticket lines and stock rows first become one list of facts, told apart by whether
 * they carry a ticket. That list is grouped once for the columns, once for the rows, and again by
 * column inside each row, and the measures are worked out afresh from the facts of each group.
 * Cells and columns meet through keys built the same way, so both must change together.
 */
import { startOfMondayWeekYmd } from '#lib/calendar/index.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { invalid } from '../core/refusal.ts';
import { average, commaList, groupsOf, type ReportReader, type ReportScope } from './scope.ts';
import { depotsBeside, goodsAt } from './stock-reports.ts';
import { centsOf, labelOf, linesOf, type Ticket, ticketsOf } from './tickets.ts';

const TOTAL = '__total__';
const MAX_AXIS_DIMS = 3;
/**
 * Must match what goodsValues fills in. Stock facts carry no other dimension, so a cut by week or
 * cashier leaves them out, and stock figures there are null instead of a false 0.
 */
const STOCK_DIMS = ['outlet', 'category', 'product'];
const DIMS = [...STOCK_DIMS, 'cashier', 'channel', 'week', 'party_type'];

export const MEASURE_FIELDS = {
  net_merchandise: 'net_merchandise_cents',
  tx_count: 'tx_count',
  basket: 'basket_cents',
  units: 'units',
  returns_cents: 'returns_cents',
  stock_value: 'stock_value_cents',
} as const;

/** A line of a ticket, or a product on a floor. */
interface Fact {
  /** By dimension. Two products or two people may have one name. */
  values: Record<string, [id: string, label: string]>;
  ticket?: Ticket;
  cents: number;
  units: number;
}

type Goods = { product_id: string | null; product: string; category: string };

const NO_GOODS = { product_id: null, product: 'No product', category: 'Uncategorized', cents: 0, base_quantity: 0 };

const goodsValues = (at: { store_id: string; store_name: string }, goods: Goods): Fact['values'] => ({
  outlet: [at.store_id, at.store_name],
  category: [goods.category, goods.category],
  product: [goods.product_id ?? goods.product, goods.product],
});

/** A ticket's total is shared among its lines to the pesewa, so that any cut adds up to the day close. */
function soldFacts(scope: ReportScope): Fact[] {
  const tickets = ticketsOf(scope);
  // Lines are matched by the ticket object itself. A copied ticket would find no lines and fall
  // back to NO_GOODS, which keeps its money but loses its products.
  const linesByTicket = Map.groupBy(linesOf(scope, tickets), (line) => line.ticket);
  return tickets.flatMap((ticket) => {
    const lines = linesByTicket.get(ticket) ?? [NO_GOODS];
    const week = startOfMondayWeekYmd(ticket.date);
    const ofTicket: Fact['values'] = {
      cashier: [ticket.cashier_id ?? '', ticket.cashier_name],
      channel: [ticket.channel, labelOf(ticket.channel)],
      week: [week, week],
      party_type: [ticket.party_type, labelOf(ticket.party_type)],
    };
    const whole = centsOf(lines);
    // Rounds the running total, not each share, so the shares add up exactly. A ticket of 100 over
    // three lines of 50 gives 33, 34 and 33. If the lines come to nothing, the first takes the
    // whole amount and the others 0.
    let [passed, shared] = [0, 0];
    return lines.map((line) => {
      passed += line.cents;
      const cents = (whole > 0 ? Math.round((ticket.cents * passed) / whole) : ticket.cents) - shared;
      shared += cents;
      const units = ticket.is_return ? -line.base_quantity : line.base_quantity;
      return { values: { ...goodsValues(ticket, line), ...ofTicket }, ticket, cents, units };
    });
  });
}

/**
 * Returns lower the net and the basket but not the ticket count: sales of 100 and 50 with a return
 * of -30 make 120 over 2 tickets. A ticket with several products counts once in each product's
 * row, so rows can add up to more than the total.
 */
function measuresOf(facts: readonly Fact[], hasStock: boolean) {
  const {
    sales = [],
    returns = [],
    stock = [],
  } = Object.groupBy(facts, ({ ticket }) => {
    if (!ticket) return 'stock';
    return ticket.is_return ? 'returns' : 'sales';
  });
  const unitsOf = (own: Fact[]) => roundQuantity(sumBy(own, (fact) => fact.units));
  const [net, count] = [centsOf(sales) + centsOf(returns), new Set(sales.map((fact) => fact.ticket)).size];
  return {
    net_merchandise_cents: net,
    tx_count: count,
    basket_cents: average(net, count),
    units: unitsOf([...sales, ...returns]),
    returns_cents: Math.abs(centsOf(returns)),
    stock_value_cents: hasStock ? centsOf(stock) : null,
    soh_qty: hasStock ? unitsOf(stock) : null,
  };
}

function chosen(query: ReportScope['query'], name: string, known: string[], max = known.length): string[] {
  const ids = commaList(query[name]);
  if (ids.length > max || ids.some((id) => !known.includes(id))) throw invalid(name, 'This layout cannot be built.');
  return ids;
}

/** The facts that have all of `dims`, in the order of their labels. */
function cut(facts: readonly Fact[], dims: string[]) {
  // Encoding keeps a '|' or ':' inside an id from being read as a separator. Without dimensions
  // every fact falls under 'all'.
  const keyOf = (fact: Fact) => dims.map((dim) => encodeURIComponent(fact.values[dim]?.[0] ?? '')).join('|') || 'all';
  const fitting = facts.filter((fact) => dims.every((dim) => fact.values[dim]));
  return groupsOf(fitting, keyOf)
    .map((own) => ({ key: keyOf(own[0]), labels: dims.map((dim) => own[0].values[dim]?.[1] ?? ''), facts: own }))
    .sort((a, b) => a.labels.join('\t').localeCompare(b.labels.join('\t')));
}

export const pivotReport: ReportReader = (scope) => {
  const { query } = scope;
  const rowDims = chosen(query, 'row_dims', DIMS, MAX_AXIS_DIMS);
  const colDims = chosen(query, 'col_dims', DIMS, MAX_AXIS_DIMS);
  const asked = chosen(query, 'measures', Object.keys(MEASURE_FIELDS));
  const measures = asked.length > 0 ? asked : ['net_merchandise'];
  const splitsStock = (dims: string[]) => dims.every((dim) => STOCK_DIMS.includes(dim));

  // Lets goodsValues treat a depot as an outlet of its own.
  const depots = depotsBeside(scope).map((row) => ({ ...row, store_id: row.depot_id }));
  const held = [...goodsAt(scope), ...depots]
    .filter(({ quantity }) => quantity > 0)
    .map(
      (row): Fact => ({ values: goodsValues(row, row), cents: row.estimated_cost_value_cents, units: row.quantity }),
    );
  const facts = [...soldFacts(scope), ...held];
  // What did not sell gets a row or a column only where stock was asked for.
  const shows = (part: { facts: Fact[] }) => measures.includes('stock_value') || part.facts.some((fact) => fact.ticket);
  const columnCuts = cut(facts, colDims).filter(shows);

  function figures(own: Fact[], hasStock: boolean): JsonRecord {
    const whole = measuresOf(own, hasStock);
    // Stock shows in a cell only if neither axis uses a sales dimension.
    const cells = cut(own, colDims).map(
      ({ key, facts }) => [key, measuresOf(facts, hasStock && splitsStock(colDims))] as const,
    );
    const entries = [...cells, [TOTAL, whole] as const].flatMap(([key, values]) =>
      Object.entries(MEASURE_FIELDS).map(([measure, field]) => [`${key}:${measure}`, values[field]]),
    );
    return { ...whole, ...Object.fromEntries(entries) };
  }

  const rows = (rowDims.length > 0 ? cut(facts, rowDims).filter(shows) : []).map(({ key, labels, facts }) => ({
    row_key: key,
    row_label: labels.join(' / '),
    is_total: false,
    ...Object.fromEntries(rowDims.map((dim, index) => [dim, labels[index]])),
    ...figures(facts, splitsStock(rowDims)),
  }));
  // Worked out from all facts and not by adding rows, so no ticket counts twice and stock that the
  // row cut left out is still included.
  const total = { row_key: TOTAL, row_label: 'Total', is_total: true, ...figures(facts, true) };
  return {
    columns: [...columnCuts, { key: TOTAL, labels: [] }].flatMap(({ key, labels }) =>
      measures.map((measure) => ({ key: `${key}:${measure}`, col_key: key, measure, labels })),
    ),
    rows: facts.length > 0 && shows({ facts }) ? [...rows, total] : [],
    totals: measuresOf(facts, true),
    basis: "After coupons and returns; units are base units; stock is today's, at cost",
  };
};
