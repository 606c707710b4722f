import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { IS_CALLED_OFF, IS_RETURN } from '../transactions/returns-sql.ts';

/** Goods come back after they were sold; a week's room is for tills whose clocks are wrong. It lets the index serve. */
const RETURNS_OF_SALE = `SELECT t.* FROM transactions sold JOIN transactions t ON t.store_id = sold.store_id
    AND t.created_at >= date(sold.created_at, '-7 days')
  WHERE sold.id = ?1 AND t.total_cents <= 0 AND (t.total_cents < 0 OR ${IS_RETURN})
    AND ?1 IN (t.payment_ref, ${jsonOrEmpty('t.metadata')} ->> 'originalTransactionId')
    AND t.deleted_at IS NULL AND NOT ${IS_CALLED_OFF}`;

/** The refund for goods that were packed short is one of them. */
export const standingReturnsOf = (saleId: string, db?: LocalDb) =>
  withLocalDb((db) => db.all<Row<'transactions'>>(RETURNS_OF_SALE, [saleId]), db);
