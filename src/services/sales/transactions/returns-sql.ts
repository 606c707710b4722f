// A return is a transaction of its own. These conditions call the table `t`.
import { jsonOrEmpty } from '#db/json-sql.ts';

export const IS_RETURN = `${jsonOrEmpty('t.metadata')} ->> 'type' IS 'return'`;

/** Neither cancelled here nor refused by the cloud. */
export const IS_STANDING_RETURN = `t.deleted_at IS NULL AND ${IS_RETURN}
  AND t.payment_status IS NOT 'cancelled' AND instr(COALESCE(t.notes, ''), '[rejected:') = 0`;
