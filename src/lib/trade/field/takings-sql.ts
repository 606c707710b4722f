// What a Sales Rep's "Van + collected" is the sum of: van sales, collections and, the other way round, money that is in
// both. Each stands on its own day, so that two ranges of days come to the same as the range over both.

import { clearingSql } from '../money/ledger-rows.ts';
import { CLEARS_LATER } from '../money/payment-methods.ts';
import { VOIDED } from '../orders/called-off.ts';
import { type Asked, cameInAt, datedMoneySql, type MoneyKind } from './dated-money-sql.ts';
import type { AccountRow } from './paid-by.ts';

/** Of whatever rep. The home counts what its own has sold between visits, too. */
const ofAnyRep = (asked: Asked) => ({
  ...asked,
  sale: `(s.visit_id IS NOT NULL OR ${asked.sale})`,
  entry: 'ct.visit_id IS NOT NULL',
});

const BOUNCED_AT = `iif(${clearingSql('entry')} = 'bounced', entry.cheque_details ->> '$.bounced_at', NULL)`;

const HAS_GONE_AGAIN = `EXISTS (SELECT 1 FROM money_movements WHERE sale_id = COALESCE(paid.transaction_id, paid.id)
  AND entry_id = paid.id AND kind = 'payment_back')`;

const columnsOf = (what: AccountRow['what'], columns: Partial<Record<keyof AccountRow, string>>): string => {
  const { account, entryId, saleId, cents = '0', at, bouncedAt, type, cause } = columns;
  const texts = { account, entryId, saleId, at, bouncedAt, type, cause };
  const named = Object.entries(texts).map(([name, value]) => `${value ?? 'NULL'} AS ${name}`);
  return [`'${what}' AS what`, `${cents} AS cents`, ...named].join(', ');
};

// e.g. asked = { store: '?1', sale: 'TRUE', entry: 'TRUE', visit: 'TRUE', isThen: () => 'TRUE' }
// e.g. paid = '?3'

/**
 * All that `paidBy` must know of the accounts that the visits of these reps are about, and on which anything has happened in
 * these days. `known` has the van sales and collections that are on an account: a van sale in cash asks for none.
 */
export const accountsSql = (asked: Asked): string => `
  WITH moved AS MATERIALIZED (${datedMoneySql(ofAnyRep(asked), 'van', 'collected')}),
  known AS MATERIALIZED (
    SELECT customer_id AS id, transaction_id AS saleId, NULL AS entryId FROM credit_transactions
      WHERE transaction_id IN (SELECT saleId FROM moved WHERE kind = 'van')
    UNION SELECT customer_id, sale_id, NULL FROM payment_allocations
      WHERE sale_id IN (SELECT saleId FROM moved WHERE kind = 'van')
    UNION ALL SELECT customer_id, NULL, id FROM credit_transactions WHERE id IN (SELECT entryId FROM moved)),
  busy AS MATERIALIZED (
    SELECT id FROM known
    UNION SELECT customer_id FROM credit_transactions entry WHERE store_id = ${asked.store} AND type IN ${CLEARS_LATER.list}
      AND (${asked.isThen(cameInAt('entry'))} OR ${asked.isThen(BOUNCED_AT)})
    UNION SELECT c.id FROM customers c WHERE c.store_id = ${asked.store}
      AND EXISTS (SELECT 1 FROM credit_transactions WHERE customer_id = c.id AND ${asked.isThen('created_at')})),
  accounts AS MATERIALIZED (SELECT id FROM busy
    WHERE EXISTS (SELECT 1 FROM agent_visits v WHERE v.customer_id = busy.id AND +v.store_id = ${asked.store} AND ${asked.visit}))
  SELECT ${columnsOf('moved', { account: 'id', entryId: 'entryId', saleId: 'saleId' })}
    FROM known WHERE id IN (SELECT id FROM accounts)
  UNION ALL SELECT ${columnsOf('balance', { account: 'c.id', cents: 'c.credit_balance_cents' })}
    FROM accounts CROSS JOIN customers c ON c.id = accounts.id
  UNION ALL SELECT ${columnsOf('voided', { account: 's.customer_id', saleId: 's.id' })}
    FROM accounts CROSS JOIN sales s ON s.customer_id = accounts.id AND s.lifecycle_status IN ${VOIDED.list}
  UNION ALL SELECT ${columnsOf('entry', {
    account: 'entry.customer_id',
    entryId: 'entry.id',
    saleId: 'entry.transaction_id',
    cents: 'entry.amount_cents',
    at: cameInAt('entry'),
    bouncedAt: BOUNCED_AT,
    type: 'entry.type',
    cause: 'entry.cause',
  })} FROM accounts CROSS JOIN credit_transactions entry ON entry.customer_id = accounts.id AND entry.deleted_at IS NULL
  UNION ALL SELECT ${columnsOf('share', {
    account: 'share.customer_id',
    entryId: 'share.credit_transaction_id',
    saleId: 'share.sale_id',
    cents: 'share.amount_cents',
  })} FROM accounts CROSS JOIN payment_allocations share ON share.customer_id = accounts.id AND share.deleted_at IS NULL
    CROSS JOIN credit_transactions paid ON paid.id = share.credit_transaction_id
      AND (share.status = 'applied' OR share.status = 'reversed' AND ${HAS_GONE_AGAIN})`;

export type TakingsKind = MoneyKind | 'twice';

const END = `'~'`;

/**
 * The rows of `datedMoneySql`, and as "twice" what a van sale has in common with the money that pays it, for as long as both
 * count. It comes off the second of the two, whichever rep's that is. What another sale has freed comes off the money.
 * `paid`: what `paidBy` has found, as the query binds it in JSON.
 */
export const takingsSql = (
  asked: Asked,
  paid: string,
  ...others: Exclude<MoneyKind, 'van' | 'collected'>[]
): string => `
  WITH paid AS MATERIALIZED (SELECT value ->> 'saleId' AS saleId, value ->> 'entryId' AS entryId, value ->> 'cents' AS cents,
    value ->> 'from' AS since, COALESCE(value ->> 'until', ${END}) AS until, value ->> 'isFreed' AS isFreed
    FROM json_each(${paid})),
  counted AS MATERIALIZED (SELECT kind, COALESCE(entryId, saleId) AS id, MAX(cents) AS cents, visitId, stopId, bookedAt,
      MAX(iif(sign > 0, at, NULL)) AS since, COALESCE(MAX(iif(sign < 0, at, NULL)), ${END}) AS until,
      iif(kind = 'van', (SELECT ${asked.sale} FROM sales s WHERE s.id = money.saleId),
        (SELECT ${asked.entry} FROM credit_transactions ct WHERE ct.id = money.entryId)) AS isAsked
    FROM (${datedMoneySql(
      {
        sale: `s.id IN (SELECT saleId FROM paid) AND ${ofAnyRep(asked).sale}`,
        entry: `ct.sale_id IN (SELECT COALESCE(transaction_id, id) FROM credit_transactions
          WHERE id IN (SELECT entryId FROM paid)) AND ${ofAnyRep(asked).entry}`,
        isThen: () => 'TRUE',
      },
      'van',
      'collected',
    )}) money GROUP BY 1, 2),
  twice AS MATERIALIZED (SELECT paid.saleId, paid.entryId, min(paid.cents, sale.cents) AS cents,
      max(paid.since, sale.since, money.since) AS since, min(paid.until, sale.until, money.until) AS until,
      second.visitId, second.stopId, second.bookedAt
    FROM paid CROSS JOIN counted sale ON sale.kind = 'van' AND sale.id = paid.saleId
      CROSS JOIN counted money ON money.kind = 'collected' AND money.id = paid.entryId
      CROSS JOIN counted second ON second.id = iif(sale.since > money.since AND NOT paid.isFreed, sale.id, money.id)
        AND second.isAsked)
  ${datedMoneySql(asked, 'van', 'collected', ...others)}
  ${[`since AS at, 0 - cents`, `until AS at, cents`]
    .map(
      (columns) => `UNION ALL SELECT 'twice', ${columns}, 0, visitId, saleId, entryId, stopId, bookedAt FROM twice
        WHERE since < until AND at <> ${END} AND ${asked.isThen('at')}`,
    )
    .join(' ')}`;
