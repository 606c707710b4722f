// What a Sales Rep's "Van + collected" is the sum of: van sales, collections and, the other way round, money that is in
// both. Each stands on its own day, so that two ranges of days come to the same as the range over both.

import { movesBalanceSql } from '../money/ledger-rows.ts';
import { CLEARS_LATER } from '../money/payment-methods.ts';
import { type Asked, cameInAt, datedMoneySql, type MoneyKind, SOLD, wasSoldSql } from './dated-money-sql.ts';

/** Over a collection `ct`. */
const OF_COLLECTION = `money_movements WHERE sale_id = COALESCE(ct.transaction_id, ct.id) AND entry_id = ct.id`;

const HAD_COME_IN = `(SELECT SUM(cents) FROM ${OF_COLLECTION} AND at <= moved.at) > 0`;

const HAS_GONE_AGAIN = `EXISTS (SELECT 1 FROM ${OF_COLLECTION} AND kind = 'payment_back')`;

const PAID_BEFORE = `(SELECT COALESCE(SUM(earlier.amount_cents), 0) FROM payment_allocations earlier
    JOIN credit_transactions paid ON paid.id = earlier.credit_transaction_id
  WHERE earlier.sale_id = s.id AND earlier.deleted_at IS NULL AND earlier.status = 'applied'
    AND ${cameInAt('paid')} || earlier.id < ${cameInAt('ct')} || share.id)`;

/**
 * A charge takes from an account, and anything else brings money to it. An adjustment undoes one of the two, as a void
 * does, and makes it less. Only an order that was never charged to the account brings money when it is cancelled.
 */
const IS_TAKEN = `iif(entry.type <> 'adjustment', entry.amount_cents > 0,
  entry.amount_cents < 0 AND (entry.transaction_id IS NULL OR EXISTS (SELECT 1 FROM credit_transactions charge
    WHERE charge.transaction_id = entry.transaction_id AND charge.type = 'debit' AND charge.deleted_at IS NULL)))`;

/** On which a collection may have paid a sale that it does not name. */
const ACCOUNTS = `SELECT customer_id FROM credit_transactions
    WHERE type = 'debit' AND transaction_id IN (SELECT saleId FROM moved WHERE kind = 'van')
  UNION SELECT customer_id FROM credit_transactions
    WHERE type IN ${CLEARS_LATER.list} AND id IN (SELECT entryId FROM moved)`;

/**
 * The oldest credit is spent first. Think of all that was charged as a line, end to end, and of all that was paid as another
 * beside it: a charge is paid by what lies next to it. Both are laid from their ends, since the balance is known and a phone
 * has not every old row.
 */
const LINES = `SELECT id, customer_id, sale_id, cause, created_at, isTaken, size,
    iif(isTaken, 0, 0 - balance) + size - SUM(size) OVER (
      PARTITION BY customer_id, isTaken ORDER BY at DESC, id DESC ROWS UNBOUNDED PRECEDING) AS until
  FROM (SELECT *, iif(isTaken, amount_cents, 0 - amount_cents) AS size FROM (
    SELECT entry.id, entry.customer_id, entry.transaction_id AS sale_id, entry.cause, entry.created_at, entry.amount_cents,
      ${cameInAt('entry')} AS at, ${IS_TAKEN} AS isTaken, c.credit_balance_cents AS balance
    FROM customers c CROSS JOIN credit_transactions entry ON entry.customer_id = c.id
    WHERE c.id IN (${ACCOUNTS}) AND ${movesBalanceSql('entry')}))`;

const BESIDE = '(min(paid.until, spent.until) - max(paid.until - paid.size, spent.until - spent.size))';

/** Money that lay on the account when the sale was charged to it. What a cheque is to pay stays out of that. */
const fromAccount = (first: string, second: string) => ({
  cents: `min(${BESIDE}, ${SOLD})`,
  from: `account ${first} CROSS JOIN account ${second} ON paid.customer_id = spent.customer_id
      AND spent.isTaken AND NOT paid.isTaken AND paid.created_at < spent.created_at AND ${BESIDE} > 0
    CROSS JOIN credit_transactions ct ON ct.id = paid.id
    CROSS JOIN sales s ON s.id = spent.sale_id
      AND (s.payment_method NOT IN ${CLEARS_LATER.list} OR spent.cause = 'credit_spent')`,
});

const ofMoved = (sale: string, entry: string): string =>
  `(moved.kind = 'van' AND ${sale} = moved.saleId OR ${entry} = moved.entryId)`;

/** How a collection `ct` pays a sale `s`, one of which has `moved`, and with how much. */
const WAYS_TO_PAY = [
  {
    // What was paid ahead for goods that were missing is no part of the sale: of 25 and 15 for an order that came to 20,
    // the 20 of the first count. A share goes with its payment.
    cents: `iif(s.short_supply_goods_cents > 0, max(0, min(share.amount_cents, ${SOLD} - ${PAID_BEFORE})), share.amount_cents)`,
    from: `payment_allocations share ON ${ofMoved('share.sale_id', 'share.credit_transaction_id')}
        AND share.deleted_at IS NULL
      CROSS JOIN credit_transactions ct ON ct.id = share.credit_transaction_id
        AND (share.status = 'applied' OR share.status = 'reversed' AND ${HAS_GONE_AGAIN})
      CROSS JOIN sales s ON s.id = share.sale_id`,
  },
  {
    // A cheque that was taken with the sale has no share.
    cents: `min(ABS(ct.amount_cents), ${SOLD})`,
    from: `credit_transactions ct ON ${ofMoved('ct.transaction_id', 'ct.id')} AND ct.type IN ${CLEARS_LATER.list}
      CROSS JOIN sales s ON s.id = ct.transaction_id`,
  },
  fromAccount(`spent ON moved.kind = 'van' AND spent.sale_id = moved.saleId`, 'paid'),
  // A cheque may have cleared since.
  fromAccount('paid ON paid.id = moved.entryId', 'spent'),
];

export type TakingsKind = MoneyKind | 'twice' | 'between';

const repOf = (visit: string): string => `(SELECT agent_user_id FROM agent_visits WHERE id = ${visit})`;

/**
 * The rows of `datedMoneySql`, and after them what each has in common with money that counted before: of the kind "twice",
 * or "between" where one rep has sold and another collected. It comes off with the second of sale and payment, whenever the
 * first one was, and is back when one of the two is undone.
 */
export const takingsSql = (asked: Asked, ...others: Exclude<MoneyKind, 'van' | 'collected'>[]): string => `
  WITH moved AS MATERIALIZED (${datedMoneySql(asked, 'van', 'collected', ...others)}), account AS MATERIALIZED (${LINES})
  SELECT * FROM moved UNION ALL ${WAYS_TO_PAY.map(
    ({ cents, from }) => `SELECT iif(${repOf('s.visit_id')} IS ${repOf('ct.visit_id')}, 'twice', 'between'), moved.at,
        0 - moved.sign * ${cents}, 0 - moved.sign, moved.visitId, moved.saleId, moved.entryId, moved.stopId, moved.bookedAt
      FROM moved CROSS JOIN ${from}
      WHERE ${asked.sale} AND ${asked.entry} AND iif(moved.kind = 'van', ${HAD_COME_IN}, ${wasSoldSql('moved.at')})`,
  ).join(' UNION ALL ')}`;
