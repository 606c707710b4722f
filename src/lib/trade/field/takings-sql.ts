// What a Sales Rep's "Van + collected" is the sum of: van sales, collections and, the other way round, money that is in
// both. Each stands on its own day, so that two ranges of days come to the same as the range over both.

import { type Asked, datedMoneySql, type MoneyKind } from './dated-money-sql.ts';

/** Of whatever rep. The home counts what its own has sold between visits, too. */
const ofAnyRep = (asked: Asked) => ({
  ...asked,
  sale: `(s.visit_id IS NOT NULL OR ${asked.sale})`,
  entry: 'ct.visit_id IS NOT NULL',
});

export type TakingsKind = MoneyKind | 'twice';

const END = `'~'`;

const repSql = (of: string): string => `(SELECT agent_user_id FROM agent_visits WHERE id = ${of}.visitId)`;

/**
 * A column of what was counted second: the sale, or its money. What somebody else has sold stays theirs, whenever a device
 * says that its money was taken.
 */
const ofSecond = (column: string): string =>
  `iif(sale.since > money.since AND NOT paid.isFreed AND ${repSql('sale')} IS ${repSql('money')},
    sale.${column}, money.${column}) AS ${column}`;

/** A payment may be more than its sale costs, and some of it pay another one later: how much of it has paid this one for longer. */
const PAID_LONGER = `(SELECT COALESCE(SUM(longer.cents), 0) FROM paid_sales longer
  WHERE longer.entry_id = kept.entry_id AND longer.sale_id = kept.sale_id AND longer.since = kept.since
    AND (COALESCE(longer.until, ${END}), longer.rowid) > (COALESCE(kept.until, ${END}), kept.rowid))`;

/** With money that was taken on a visit, whoever's: what was paid on these days, or with money or for sales that moved then. */
const paidSql = (asked: Asked): string => `
  SELECT sale_id AS saleId, entry_id AS entryId, cents, since, COALESCE(until, ${END}) AS until, is_freed AS isFreed,
    ${PAID_LONGER} AS paidLonger
  FROM paid_sales kept WHERE rowid IN (
    SELECT rowid FROM paid_sales WHERE store_id = ${asked.store} AND ${asked.isThen('since')}
    UNION ALL SELECT rowid FROM paid_sales WHERE store_id = ${asked.store} AND until IS NOT NULL AND ${asked.isThen('until')}
    UNION ALL SELECT own.rowid FROM moved CROSS JOIN paid_sales own
      ON own.sale_id = iif(moved.kind = 'van', moved.saleId, NULL) OR own.entry_id = moved.entryId)
  AND (SELECT visit_id FROM credit_transactions WHERE id = kept.entry_id) IS NOT NULL`;

// e.g. asked = { store: '?1', sale: 'TRUE', entry: 'TRUE', isThen: () => 'TRUE' }

/**
 * The rows of `datedMoneySql`, and as "twice" what a van sale has in common with the money that pays it, for as long as both
 * count. It comes off the second of the two, or off the money where that was taken by another rep, or freed by another sale.
 */
export const takingsSql = (asked: Asked, ...others: Exclude<MoneyKind, 'van' | 'collected'>[]): string => `
  WITH moved AS MATERIALIZED (${datedMoneySql(ofAnyRep(asked), 'van', 'collected')}),
  paid AS MATERIALIZED (${paidSql(asked)}),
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
  twice AS MATERIALIZED (SELECT paid.saleId, paid.entryId, min(paid.cents, max(0, sale.cents - paid.paidLonger)) AS cents,
      max(paid.since, sale.since, money.since) AS since, min(paid.until, sale.until, money.until) AS until,
      ${ofSecond('visitId')}, ${ofSecond('stopId')}, ${ofSecond('bookedAt')}, ${ofSecond('isAsked')}
    FROM paid CROSS JOIN counted sale ON sale.id = +paid.saleId AND +sale.kind = 'van'
      CROSS JOIN counted money ON money.id = +paid.entryId AND +money.kind = 'collected')
  ${datedMoneySql(asked, 'van', 'collected', ...others)}
  UNION ALL SELECT 'twice', iif(turn.sign < 0, since, until) AS at, turn.sign * cents, 0, visitId, saleId, entryId, stopId, bookedAt
    FROM twice CROSS JOIN (SELECT -1 AS sign UNION ALL SELECT 1) turn
    WHERE isAsked AND since < until AND at <> ${END} AND ${asked.isThen('at')}`;
