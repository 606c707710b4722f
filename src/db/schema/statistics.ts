import type { Index } from './declare.ts';
import { type TableName, tableOf } from './index.ts';

/** Tables that grow with the trade, and what they hold in a shop that is some years old. */
const ROWS = {
  transactions: 250_000,
  transaction_items: 500_000,
  sales: 250_000,
  sale_items: 500_000,
  sale_returns: 5000,
  fiscal_events: 250_000,
  money_movements: 300_000,
  inventory_adjustments: 500_000,
  credit_transactions: 50_000,
  payment_allocations: 50_000,
  paid_sales: 50_000,
  payment_balance_allocations: 5000,
  use_credit_allocations: 5000,
  orders: 20_000,
  order_items: 50_000,
  agent_visits: 20_000,
  agent_visit_activities: 20_000,
  customers: 10_000,
} satisfies Partial<Record<TableName, number>>;

/** How many values stand in a column, where few do or one of them is common. */
const VALUES: [column: RegExp, count: number][] = [
  [/^(?:store|merchant)_id$/, 1],
  [/^(?:synced|\w*status|\w*type)$/, 3],
  [/^location_id$/, 4],
  [/(?:user|owner|cashier)_id$/, 20],
  [/^customer_id$/, 1000],
];
/** Of any other column, a value stands in so many rows. */
const ROWS_OF_A_VALUE = 10;

/** An index with a condition is there for the few rows that meet it. */
const FEW = 0.01;
const HOLDS_MOST = ['idx_sales_delivered', 'idx_sales_cashier'];

/** With few values in front SQLite may go through an index once for each, in search of the second column. */
const MOST_TURNS = 4;

function countsOf(rows: number, { name, on, unique, where }: Index): string {
  const all = where && !HOLDS_MOST.includes(name) ? rows * FEW : rows;
  const columns = on.split(/,\s*(?![^(]*\))/);
  let alike = all;
  const counts = columns.map((column, i) => {
    const values = VALUES.find(([names]) => names.test(column))?.[1];
    const isKey = unique && i === columns.length - 1;
    alike = isKey ? 1 : Math.max(1, Math.ceil(values ? alike / values : Math.min(alike / 10, ROWS_OF_A_VALUE)));
    return alike;
  });
  const isInTurns = all / (counts[0] ?? 1) <= MOST_TURNS;
  return [all, ...counts, ...(isInTurns ? [] : ['noskipscan'])].join(' ');
}

/**
 * What SQLite goes by when it chooses an index: for each, the rows of its table, and how many share the first column, the
 * first two… It does not count them itself. On the day when a till is set up these tables are all but empty, and in a shop
 * without Sales Reps no sale has a visit: it would then read the whole table for whatever is asked, for years.
 */
export const STATISTICS = Object.entries(ROWS).flatMap(([table, rows]) => {
  const { primaryKey, indexes } = tableOf(table as TableName);
  const key = { name: `sqlite_autoindex_${table}_1`, on: primaryKey.join(', '), unique: true };
  // The table's own comes last: SQLite takes a row of an index that is not there yet for the whole table.
  return [...indexes, key].map((index) => ({ tbl: table, idx: index.name, stat: countsOf(rows, index) }));
});
