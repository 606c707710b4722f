// Sales that were paid out of a customer's store credit. Whoever rings one up for somebody else may keep that person's cash,
// and the customer alone would notice.
import { bookRemainingMoney } from '#db/money-book.ts';
import type { LocalDb } from '#db/types.ts';
import { businessDaysBounds } from '#lib/calendar/index.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { readInParts } from '../read-in-parts.ts';
import type { AgreedSale } from './sales-breakdowns.ts';

const SPENT_CREDIT = `SELECT m.sale_id AS id, m.at AS placedAt, c.name AS customerName,
    COALESCE(${personNameSql('u')}, '') AS cashierName, m.cents
  FROM money_movements m LEFT JOIN transactions t ON t.id = m.sale_id
    LEFT JOIN customers c ON c.id = m.party_id LEFT JOIN users u ON u.id = m.made_by
  WHERE m.store_id = ? AND m.at >= ? AND m.at < ? AND m.kind = 'sale' AND m.place = 'account'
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
  return readInParts(SPENT_CREDIT, storeId, Date.parse(startIso), Date.parse(endExclusiveIso), undefined, db);
}
