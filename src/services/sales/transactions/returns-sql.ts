// A return is a transaction of its own. These conditions call the table `t`.

/** Stored JSON that can't be read counts as empty, where SQLite would fail the whole query. */
export const jsonOrEmpty = (column: string): string => `iif(json_valid(${column}), ${column}, '{}')`;

export const IS_RETURN = `${jsonOrEmpty('t.metadata')} ->> 'type' IS 'return'`;

/** Neither cancelled here nor refused by the cloud. */
export const IS_STANDING_RETURN = `t.deleted_at IS NULL AND ${IS_RETURN}
  AND t.payment_status IS NOT 'cancelled' AND instr(COALESCE(t.notes, ''), '[rejected:') = 0`;
