// A return is a transaction of its own. These conditions call the table `t`.
import { jsonOrEmpty } from '#db/json-sql.ts';

export const IS_RETURN = `${jsonOrEmpty('t.metadata')} ->> 'type' IS 'return'`;

/** What a return took off the customer's debt instead of being paid out. */
export const CLEARED_DEBT_CENTS = `COALESCE(${jsonOrEmpty('t.metadata')} ->> 'outstandingReductionCents', 0)`;

export const IS_REFUSED_RETURN = `instr(COALESCE(t.notes, ''), '[rejected:') > 0`;

/** Cancelled here, or refused by the cloud. */
export const IS_CALLED_OFF = `(t.payment_status IS 'cancelled' OR ${IS_REFUSED_RETURN})`;

/** A void gives back what earlier returns left, so those returns leave the figures with their sale. */
export const RETURN_IS_UNDONE = `(${IS_CALLED_OFF} OR EXISTS (SELECT 1 FROM transactions sold
  WHERE sold.id = COALESCE(t.payment_ref, ${jsonOrEmpty('t.metadata')} ->> 'originalTransactionId')
    AND sold.payment_status = 'cancelled'))`;

export const IS_STANDING_RETURN = `t.deleted_at IS NULL AND ${IS_RETURN} AND NOT ${IS_CALLED_OFF}`;

/** The refund for goods that were packed short does not, and leaves its sale as it is. */
export const BRINGS_GOODS_BACK = `json_array_length(${jsonOrEmpty('t.metadata')}, '$.returnedItems') IS NOT 0`;
