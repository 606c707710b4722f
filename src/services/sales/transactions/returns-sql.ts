// A return is a transaction of its own. These conditions call the table `t`.
import { jsonOrEmpty } from '#db/json-sql.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';

export const IS_RETURN = `${jsonOrEmpty('t.metadata')} ->> 'type' IS 'return'`;

/**
 * What a return took off the customer's debt instead of being paid out. Goods for 40 came back, with 30 of the sale
 * unpaid: 30.
 */
export const CLEARED_DEBT_CENTS = `COALESCE(${jsonOrEmpty('t.metadata')} ->> 'outstandingReductionCents', 0)`;

export const IS_REFUSED_RETURN = `t.outcome IS 'refused'`;

/** Cancelled here, or refused by the cloud. */
export const IS_CALLED_OFF = `(${CALLED_OFF.sql('t.payment_status')} OR ${IS_REFUSED_RETURN})`;

export const RETURNED_SALE_ID = `COALESCE(t.payment_ref, ${jsonOrEmpty('t.metadata')} ->> 'originalTransactionId')`;

/**
 * Whose sale it is, also of a return: a manager makes it, and it comes off the cashier's sales. One whose sale is not on
 * this device stays with whoever made it.
 */
export const SOLD_BY = `iif(t.total_cents > 0, t.cashier_id, (SELECT cashier_id FROM transactions
  WHERE id IN (t.id, ${RETURNED_SALE_ID}) ORDER BY id = t.id LIMIT 1))`;

/**
 * A void gives back what earlier returns left, so those returns leave the figures with their sale. An order that was
 * cancelled here is still paid until the cloud has heard of it: only its stage tells. 100 sold, 20 refunded and
 * the rest voided is 0, not -20.
 */
export const RETURN_IS_UNDONE = `(${IS_CALLED_OFF} OR EXISTS (SELECT 1 FROM transactions sold
  WHERE sold.id = ${RETURNED_SALE_ID}
    AND (${CALLED_OFF.sql('sold.payment_status')} OR ${CALLED_OFF.sql(`${jsonOrEmpty('sold.metadata')} ->> 'fulfillmentStatus'`)})))`;

export const IS_STANDING_RETURN = `t.deleted_at IS NULL AND ${IS_RETURN} AND NOT ${IS_CALLED_OFF}`;

/** The refund for goods that were packed short does not, and leaves its sale as it is. */
export const BRINGS_GOODS_BACK = `json_array_length(${jsonOrEmpty('t.metadata')}, '$.returnedItems') IS NOT 0`;
