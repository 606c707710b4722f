// What a Sales Rep's "Van + collected" is the sum of: van sales, collections and, the other way round, money that is in
// both. Each stands on its own day, so that two ranges of days come to the same as the range over both.

import { BEYOND_SALE } from '../money/ledger-cause.ts';
import { MAY_STAY_OPEN, movesBalanceSql } from '../money/ledger-rows.ts';
import { CLEARS_LATER } from '../money/payment-methods.ts';
import { wordGroup } from '../word-group.ts';
import {
  type Asked,
  CALLED_OFF_AT,
  cameInAt,
  datedMoneySql,
  hasStood,
  type MoneyKind,
  SOLD,
  UNDONE_AFTERWARDS,
  wasSoldSql,
} from './dated-money-sql.ts';

const NO_CHARGE = wordGroup('credit_spent', ...BEYOND_SALE.words);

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

const ofMoved = (sale: string, entry: string): string =>
  `(moved.kind = 'van' AND ${sale} = moved.saleId OR ${entry} = moved.entryId)`;

/** On which a collection may have paid a sale that it does not name. */
const ACCOUNTS = `SELECT own.customer_id FROM moved CROSS JOIN credit_transactions own
  ON ${ofMoved('own.transaction_id', 'own.id')} AND own.type IN ${MAY_STAY_OPEN.list}`;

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

/** How a collection `ct` pays a sale `s`, one of which has `moved`, and with how much. */
const PAYS_BY_NAME = [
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
];

const PAYS_FROM_ACCOUNT = [
  fromAccount(`spent ON moved.kind = 'van' AND spent.sale_id = moved.saleId`, 'paid'),
  // A cheque may have cleared since.
  fromAccount('paid ON paid.id = moved.entryId', 'spent'),
];

/** What a customer still owed on a sale at `time`, by the money that names it. */
const openAt = (
  saleId: string,
  time: string,
): string => `max(0, (SELECT COALESCE(SUM(own.amount_cents), 0) FROM credit_transactions own
    WHERE own.transaction_id = ${saleId} AND ${movesBalanceSql('own')} AND ${cameInAt('own')} < ${time}
      AND COALESCE(own.cause, '') NOT IN ${NO_CHARGE.list}
      AND NOT EXISTS (SELECT 1 FROM payment_allocations WHERE credit_transaction_id = own.id AND deleted_at IS NULL))
  - (SELECT COALESCE(SUM(part.amount_cents), 0) FROM payment_allocations part
      JOIN credit_transactions paid ON paid.id = part.credit_transaction_id
    WHERE part.sale_id = ${saleId} AND part.deleted_at IS NULL AND part.status = 'applied' AND ${cameInAt('paid')} < ${time}))`;

/**
 * What a Sales Rep has collected for a van sale stays on the account when that is voided. There it pays what the customer
 * owes on other sales, the oldest first. What they owe and what was freed are two lines again, up to the newest sale.
 */
const COVERED = `
  undone AS MATERIALIZED (
    SELECT s.id, s.customer_id, ${CALLED_OFF_AT} AS at
    FROM (SELECT DISTINCT customer_id FROM account WHERE cause = 'sale_voided') c
      CROSS JOIN sales s ON s.customer_id = c.customer_id AND s.visit_id IS NOT NULL AND ${UNDONE_AFTERWARDS}
    WHERE EXISTS (SELECT 1 FROM payment_allocations WHERE sale_id = s.id) OR s.payment_method IN ${CLEARS_LATER.list}),
  freeing AS MATERIALIZED (
    SELECT 'van' AS kind, undone.id AS saleId, NULL AS entryId, customer_id, at,
      c.credit_balance_cents - ${openAt('undone.id', 'at')} - (SELECT COALESCE(SUM(since.amount_cents), 0) FROM credit_transactions since
        WHERE since.customer_id = c.id AND ${movesBalanceSql('since')} AND ${cameInAt('since')} >= at) AS owed
    FROM undone JOIN customers c ON c.id = customer_id),
  freed AS MATERIALIZED (
    SELECT *, SUM(size) OVER (PARTITION BY undoneId ORDER BY entryId ROWS UNBOUNDED PRECEDING) - owed AS until
    FROM (${PAYS_BY_NAME.map(
      ({ cents, from }) => `SELECT moved.saleId AS undoneId, moved.owed, ct.id AS entryId, ${cents} AS size
        FROM freeing moved CROSS JOIN ${from}
          CROSS JOIN agent_visits sold ON sold.id = s.visit_id
          CROSS JOIN agent_visits taken ON taken.id = ct.visit_id AND taken.agent_user_id = sold.agent_user_id
        WHERE moved.owed > 0 AND ${HAD_COME_IN}`,
    ).join(' UNION ALL ')})),
  owing AS MATERIALIZED (
    SELECT *, size - SUM(size) OVER (PARTITION BY undoneId ORDER BY placed_at DESC, saleId DESC ROWS UNBOUNDED PRECEDING) AS until
    FROM (SELECT freeing.saleId AS undoneId, at, s.id AS saleId, s.placed_at, ${openAt('s.id', 'at')} AS size
      FROM freeing CROSS JOIN sales s ON s.customer_id = freeing.customer_id AND s.id <> freeing.saleId
        AND s.placed_at < at AND ${hasStood('at')} WHERE freeing.owed > 0)),
  covered AS MATERIALIZED (
    SELECT undoneId, at, saleId, entryId, min(freed.until, owing.until) - max(freed.until - freed.size, owing.until - owing.size) AS cents
    FROM freed JOIN owing USING (undoneId)
    WHERE min(freed.until, owing.until) > max(freed.until - freed.size, owing.until - owing.size))`;

const FREES = `(moved.kind = 'van' AND moved.sign < 0 AND moved.saleId = covered.undoneId)`;

/** Such money is in both sums from then on, until the other sale is voided too or the money is gone. */
const ofCovered = {
  cents: `iif(${FREES}, -1, 1) * covered.cents`,
  from: `covered ON ${FREES} OR moved.at > covered.at AND ${ofMoved('covered.saleId', 'covered.entryId')}
    CROSS JOIN credit_transactions ct ON ct.id = covered.entryId
    CROSS JOIN sales s ON s.id = covered.saleId AND (NOT ${FREES} OR ${wasSoldSql('covered.at')})`,
};

export type TakingsKind = MoneyKind | 'twice' | 'between';

const repOf = (visit: string): string => `(SELECT agent_user_id FROM agent_visits WHERE id = ${visit})`;

/**
 * The rows of `datedMoneySql`, and after them what each has in common with money that counted before: of the kind "twice",
 * or "between" where one rep has sold and another collected. It comes off with the second of sale and payment, whenever the
 * first one was, and is back when one of the two is undone.
 */
export const takingsSql = (asked: Asked, ...others: Exclude<MoneyKind, 'van' | 'collected'>[]): string => `
  WITH moved AS MATERIALIZED (${datedMoneySql(asked, 'van', 'collected', ...others)}), account AS MATERIALIZED (${LINES}),
    ${COVERED}
  SELECT * FROM moved UNION ALL ${[...PAYS_BY_NAME, ...PAYS_FROM_ACCOUNT, ofCovered]
    .map(
      ({ cents, from }) => `SELECT iif(${repOf('s.visit_id')} IS ${repOf('ct.visit_id')}, 'twice', 'between'), moved.at,
        0 - moved.sign * ${cents}, 0 - moved.sign, moved.visitId, moved.saleId, moved.entryId, moved.stopId, moved.bookedAt
      FROM moved CROSS JOIN ${from}
      WHERE ${asked.sale} AND ${asked.entry} AND iif(moved.kind = 'van', ${HAD_COME_IN}, ${wasSoldSql('moved.at')})`,
    )
    .join(' UNION ALL ')}`;
