// Sales that were paid out of a customer's store credit. Whoever rings one up for somebody else may keep that person's cash,
// and the customer alone would notice.
import { bookRemainingMoney } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDaysBounds } from '#lib/calendar/index.ts';
import { COVERED_CENTS } from '#lib/trade/money/covered-debt-sql.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { rungUpBySql } from '#lib/trade/people/rung-up-by.ts';
import { readInParts } from '../read-in-parts.ts';
import type { AgreedSale } from './sales-breakdowns.ts';

const SPENT_CREDIT = `SELECT m.sale_id AS id, m.at AS placedAt, c.name AS customerName,
    COALESCE(${personNameSql('u')}, '') AS cashierName, m.cents
  FROM money_movements m LEFT JOIN transactions t ON t.id = m.sale_id
    LEFT JOIN customers c ON c.id = m.party_id LEFT JOIN users u ON u.id = m.made_by
  WHERE m.store_id = ?1 AND m.at >= ?2 AND m.at < ?3 AND m.kind = 'sale' AND m.place = 'account'
    AND NOT ${CALLED_OFF.sql('t.payment_status')}`;

/**
 * Whoever has let it pay, has changed the order, or has put one at the door onto the account may be somebody else than its seller. Only
 * a device says who has charged any other.
 */
const SPENT_BY = `COALESCE(iif(debt.cause = 'order_changed', debt.recorded_by, NULL), (SELECT spent.recorded_by FROM use_credit_allocations spent
  WHERE spent.sale_id = t.id AND spent.status = 'applied' AND spent.deleted_at IS NULL
  ORDER BY spent.created_at DESC LIMIT 1), iif(t.payment_method = 'cod', COALESCE((SELECT share.recorded_by FROM payment_allocations share
    JOIN credit_transactions ahead ON ahead.id = share.credit_transaction_id AND ahead.created_at < debt.created_at
  WHERE share.sale_id = t.id AND share.deleted_at IS NULL
  ORDER BY share.created_at DESC LIMIT 1), debt.recorded_by), NULL), ${rungUpBySql('t')})`;

/**
 * Sold on account, and paid by store credit that was there already. An order at the door may go onto the account days later,
 * when nobody reads the report of its own day any more.
 */
const COVERED = `SELECT t.id, debt.created_at AS placedAt, c.name AS customerName,
    COALESCE(${personNameSql('u')}, '') AS cashierName, ${COVERED_CENTS} AS cents
  FROM credit_transactions debt CROSS JOIN transactions t ON t.id = debt.transaction_id
    LEFT JOIN customers c ON c.id = debt.customer_id LEFT JOIN users u ON u.id = ${SPENT_BY}
  WHERE debt.store_id = ?1 AND debt.created_at >= ?2 AND debt.created_at < ?3 AND debt.type = 'debit'
    AND debt.cause IS NOT 'credit_spent' AND debt.deleted_at IS NULL AND t.total_cents > 0
    AND NOT ${CALLED_OFF.sql('t.payment_status')}`;

export async function listSpentCredit(
  storeId: string,
  start: string,
  end: string,
  timezone: string,
  db?: LocalDb,
): Promise<AgreedSale[]> {
  const { startIso, endExclusiveIso } = businessDaysBounds(start, end, timezone);
  await bookRemainingMoney(db);
  return readInParts(
    `${SPENT_CREDIT} UNION ALL SELECT * FROM (${COVERED}) WHERE cents > 0`,
    storeId,
    Date.parse(startIso),
    Date.parse(endExclusiveIso),
    undefined,
    db,
  );
}
