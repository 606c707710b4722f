// What a Sales Rep's "Van + collected" is the sum of: van sales, collections and, the other way round, money that is in
// both. Each stands on its own day, so that two ranges of days come to the same as the range over both.

import { clearingSql } from '../money/ledger-rows.ts';
import { CLEARS_LATER } from '../money/payment-methods.ts';
import { VOIDED } from '../orders/called-off.ts';
import { type Asked, cameInAt, datedMoneySql, type MoneyKind } from './dated-money-sql.ts';

/** Of whatever rep. The home counts what its own has sold between visits, too. */
const ofAnyRep = (asked: Asked) => ({
  ...asked,
  sale: `(s.visit_id IS NOT NULL OR ${asked.sale})`,
  entry: 'ct.visit_id IS NOT NULL',
});

const BOUNCED_AT = `iif(${clearingSql('entry')} = 'bounced', entry.cheque_details ->> '$.bounced_at', NULL)`;

const HAS_GONE_AGAIN = `EXISTS (SELECT 1 FROM money_movements WHERE sale_id = COALESCE(paid.transaction_id, paid.id)
  AND entry_id = paid.id AND kind = 'payment_back')`;

/** In JSON, since thousands of rows take longer to hand over than to find. */
const listSql = (columns: Record<string, string>, from: string): string => {
  const named = Object.entries(columns).map(([name, value]) => `'${name}', ${value}`);
  return `(SELECT json_group_array(json_object(${named.join(', ')})) FROM ${from})`;
};

// e.g. asked = { store: '?1', sale: 'TRUE', entry: 'TRUE', visit: 'TRUE', isThen: () => 'TRUE' }
// e.g. paid = '?3'

/**
 * The accounts that the visits of these reps are about, and on which anything has happened in these days. A van sale in cash
 * is on none.
 */
export const busyAccountsSql = (asked: Asked): string => `
  WITH money AS MATERIALIZED (${datedMoneySql(ofAnyRep(asked), 'van', 'collected')}),
  busy AS (SELECT id, json_group_array(movedId) FILTER (WHERE movedId IS NOT NULL) AS moved FROM (
    SELECT customer_id AS id, transaction_id AS movedId FROM credit_transactions
      WHERE transaction_id IN (SELECT saleId FROM money WHERE kind = 'van')
    UNION ALL SELECT customer_id, sale_id FROM payment_allocations
      WHERE sale_id IN (SELECT saleId FROM money WHERE kind = 'van')
    UNION ALL SELECT customer_id, id FROM credit_transactions WHERE id IN (SELECT entryId FROM money)
    UNION ALL SELECT customer_id, NULL FROM credit_transactions entry
      WHERE store_id = ${asked.store} AND type IN ${CLEARS_LATER.list}
        AND (${asked.isThen(cameInAt('entry'))} OR ${asked.isThen(BOUNCED_AT)})
    UNION ALL SELECT c.id, NULL FROM customers c WHERE c.store_id = ${asked.store}
      AND EXISTS (SELECT 1 FROM credit_transactions WHERE customer_id = c.id AND ${asked.isThen('created_at')})) GROUP BY id)
  SELECT id, moved FROM busy WHERE EXISTS (SELECT 1 FROM agent_visits v
    WHERE v.customer_id = busy.id AND +v.store_id = ${asked.store} AND ${asked.visit})`;

/** All that `paidBy` must know of accounts. `busy`: some of those that `busyAccountsSql` has found, bound in JSON. */
export const accountsSql = (busy: string): string => `
  SELECT busy.moved, c.credit_balance_cents AS balanceCents,
    ${listSql(
      {
        entryId: 'entry.id',
        saleId: 'entry.transaction_id',
        cents: 'entry.amount_cents',
        at: cameInAt('entry'),
        bouncedAt: BOUNCED_AT,
        type: 'entry.type',
        cause: 'entry.cause',
      },
      'credit_transactions entry WHERE entry.customer_id = busy.id AND entry.deleted_at IS NULL',
    )} AS entries,
    ${listSql(
      { entryId: 'share.credit_transaction_id', saleId: 'share.sale_id', cents: 'share.amount_cents' },
      `payment_allocations share CROSS JOIN credit_transactions paid ON paid.id = share.credit_transaction_id
        WHERE share.customer_id = busy.id AND share.deleted_at IS NULL
          AND (share.status = 'applied' OR share.status = 'reversed' AND ${HAS_GONE_AGAIN})`,
    )} AS shares,
    (SELECT json_group_array(s.id) FROM sales s
      WHERE s.customer_id = busy.id AND s.lifecycle_status IN ${VOIDED.list}) AS voided
  FROM (SELECT value ->> 'id' AS id, value ->> 'moved' AS moved FROM json_each(${busy})) busy
    LEFT JOIN customers c ON c.id = busy.id`;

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
