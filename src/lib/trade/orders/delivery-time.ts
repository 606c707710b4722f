const notedTimeSql = (sale: string): string =>
  `iif(json_valid(${sale}source), ${sale}source ->> '$.deliveredAt', NULL)`;

/**
 * SQL over a row of `sales` whose goods were delivered: when that was. Older rows do not say, and then it was the time of
 * the sale. An index holds it, in these very words.
 */
export const deliveredAtSql = (sale = ''): string => `COALESCE(${notedTimeSql(sale)}, ${sale}placed_at)`;

/** SQL over a delivered sale: it was booked first. Older rows do not say. */
export const wasDeliveredLaterSql = (sale: string): string => `${notedTimeSql(sale)} IS NOT NULL`;
