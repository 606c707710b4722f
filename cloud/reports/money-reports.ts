// Who owes, and where the money of each sale stands.
import { counted } from '#lib/quantity.ts';
import { DAY_MS, parseTimeMs } from '#lib/time.ts';
import { movesBalanceSql } from '#lib/trade/money/ledger-rows.ts';
import { FUNDS_SETTLED } from '#lib/trade/money/store-funds.ts';
import { soldTotalSql } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { customerOwingSince } from '../customers/open-orders.ts';
import { average, type ReportReader, type ReportScope, readOutlets } from './scope.ts';
import { labelOf, SALE_STANDS, SOLD_IN_PERIOD } from './tickets.ts';

/** A cheque counts from the moment it cleared. */
const OWED_SQL = `SELECT t.customer_id, c.name AS customer_name, sum(t.amount_cents) AS outstanding_cents, @to AS until
  FROM credit_transactions t JOIN customers c ON c.id = t.customer_id
  WHERE c.store_id = @store AND c.deleted_at IS NULL AND ${movesBalanceSql('t')}
    AND coalesce(t.cheque_details ->> 'cleared_at', t.created_at) < @to
  GROUP BY t.customer_id HAVING sum(t.amount_cents) > 0`;

/**
 * Times are compared as text, and '9999' sorts after any ISO time of the years before it, so
 * nothing is cut off at the end. The scope is copied, and the caller's own period stays as it is.
 */
const untilNow = (scope: ReportScope): ReportScope => ({
  ...scope,
  outlets: scope.outlets.map((days) => ({ ...days, toIso: '9999' })),
});

/** Who owed at the end of the period, and for how many days by then. */
function debtsOf(scope: ReportScope) {
  const { cloud } = scope;
  const debts = readOutlets<{ customer_id: string; customer_name: string; outstanding_cents: number; until: string }>(
    scope,
    OWED_SQL,
  ).map(({ until, ...debt }) => {
    // The age is asked for with the same end and the same amount as the debt, so both describe one
    // moment. A null stays null and does not become 0 days, which would pass for a fresh debt.
    const sinceMs = parseTimeMs(
      customerOwingSince(cloud, debt.customer_id, { until, dueCents: debt.outstanding_cents }),
    );
    // A period that is still running is aged up to now and not to its end. With '9999' as the end,
    // this is now as well.
    const end = Math.min(cloud.now(), parseTimeMs(until) ?? cloud.now());
    // Counts full days: 47 hours are 1 day. A start after the end gives 0 and not a negative age.
    return { ...debt, days: sinceMs === null ? null : Math.max(0, Math.floor((end - sinceMs) / DAY_MS)) };
  });
  // Sorted after the outlets have been read, so the largest debts lead across them.
  return debts.sort((a, b) => b.outstanding_cents - a.outstanding_cents);
}

/**
 * Leaves the period of the scope aside and tells what is owed now.
 */
export const outstandingOf = (scope: ReportScope): number =>
  sumBy(debtsOf(untilNow(scope)), (debt) => debt.outstanding_cents);

/**
 * Null comes first, since null > 90 is false and such a debt would end up among the youngest.
 * Upper bounds belong to their bucket: 30 days is '0–30 days', 31 is '31–60 days', and 91 is 'Over
 * 90 days'.
 */
function bucketOf(days: number | null): string {
  if (days === null) return 'Unaged';
  if (days > 90) return 'Over 90 days';
  if (days > 60) return '61–90 days';
  return days > 30 ? '31–60 days' : '0–30 days';
}

/**
 * The condition goes into the SQL as text, so it must come from this code and use the aliases s, o
 * and c. The joins are left joins, which keep a sale that has no order or no customer.
 */
function fundsOf(scope: ReportScope, condition: string) {
  const sql = `SELECT s.id AS sale_id, s.placed_at AS at, coalesce(c.name, o.customer_name, 'Walk-in Customer') AS customer_name,
      s.store_funds_status AS status, s.channel, ${soldTotalSql('s')} AS amount_cents,
      coalesce(o.escrow_dispute_reason, o.escrow_hold_reason) AS hold_reason
    FROM sales s LEFT JOIN orders o ON o.id = s.id LEFT JOIN customers c ON c.id = s.customer_id WHERE ${condition}`;
  // Newest first, across the outlets. Status and channel get their labels after the query, so
  // conditions still work with the stored values.
  return readOutlets<{ at: string; status: string; channel: string }>(scope, sql)
    .sort((a, b) => b.at.localeCompare(a.at))
    .map((row) => ({ ...row, status: labelOf(row.status), channel: labelOf(row.channel) }));
}

const IS_HELD = `NOT ${FUNDS_SETTLED.sql('s.store_funds_status')}`;

/**
 * The keys are the ids of the reports. Using satisfies checks each reader and still lets the type
 * know the exact keys.
 */
export const MONEY_REPORTS = {
  // Shows debts as of now whatever period is asked for, and says so with isOfNow.
  debtors: (scope) => ({
    rows: debtsOf(untilNow(scope)).map(({ days, ...debt }) => ({
      ...debt,
      age_label: days === null ? 'Unaged' : counted(days, 'day'),
    })),
    isOfNow: true,
  }),

  // Keeps the end of the period, unlike debtors, so a past period shows the debts of that time.
  credit_aging(scope) {
    const method = { aging_method: 'oldest_open', aging_method_label: 'Oldest open order' };
    const rows = debtsOf(scope).map(({ days, ...debt }) => {
      // The whole debt counts as unaged if no open order explains it, and otherwise none of it.
      const unaged = days === null ? debt.outstanding_cents : 0;
      return { ...debt, unaged, bucket: bucketOf(days), ...method };
    });
    const outstanding_cents = sumBy(rows, (row) => row.outstanding_cents);
    return {
      rows,
      totals: { outstanding_cents, unaged: sumBy(rows, (row) => row.unaged) },
      kpis: { outstanding_cents },
      basis: 'Owed at the end of the period, aged by the oldest open order',
    };
  },

  institution_book(scope) {
    // Used for both the number of visits and their value, so the average divides figures of the
    // same sales.
    const sold = `FROM sales s WHERE s.customer_id = c.id AND ${SOLD_IN_PERIOD}`;
    // The minimum order is the one agreed with this outlet, else the institution's own, else 0.
    // SQLite's total() gives 0 where sum() would give null, so a customer without sales still has
    // a value. A credit balance below zero is shown as nothing owed.
    const rows = readOutlets<{ visit_count: number; net_merchandise_cents: number }>(
      scope,
      `SELECT c.id AS customer_id, coalesce(i.name, c.name) AS institution_name,
         coalesce((SELECT minimum_order_cents FROM institution_outlet_terms
           WHERE institution_id = i.id AND store_id = @store AND deleted_at IS NULL), i.minimum_order_cents, 0) AS moq_cents,
         (SELECT count(*) ${sold}) AS visit_count, (SELECT total(${soldTotalSql('s')}) ${sold}) AS net_merchandise_cents,
         max(0, c.credit_balance_cents) AS outstanding_cents
       FROM customers c LEFT JOIN institutions i ON i.id = c.institution_id
       WHERE c.store_id = @store AND c.deleted_at IS NULL AND (i.id IS NOT NULL OR c.party_type IN ('business', 'institution'))`,
    ).map((row) => ({ ...row, avg_order_cents: average(row.net_merchandise_cents, row.visit_count) }));
    return {
      rows: rows.sort((a, b) => b.net_merchandise_cents - a.net_merchandise_cents),
      basis: 'Sales before returns; what is owed, as of now',
    };
  },

  funds_status: (scope) => ({ rows: fundsOf(scope, SOLD_IN_PERIOD), basis: 'Before returns' }),
  // Lists held money whatever the period, since an old sale that is still held matters as much as
  // a new one.
  escrow_board: (scope) => ({
    rows: fundsOf(scope, `${SALE_STANDS} AND ${IS_HELD}`),
    isOfNow: true,
    basis: 'Money of sales. Payments on account that are held stand under Payouts',
  }),
  listed_channel_escrow: (scope) => ({ rows: fundsOf(scope, `${SOLD_IN_PERIOD} AND s.channel <> 'in_store'`) }),
} satisfies Record<string, ReportReader>;
