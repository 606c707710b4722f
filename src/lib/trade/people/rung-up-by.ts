// Who rang a sale up, took its money and agreed to its prices. Whose the sale is changes when an order is handed on, and the
// colleague who packs it has done none of that.
import { asRecord, firstText } from '../../values.ts';

export const rungUpBy = (sale: { cashier_id: string | null; metadata: unknown }): string | null =>
  firstText(asRecord(sale.metadata).cashier_id) ?? sale.cashier_id;

/** The same in SQL, of the sale or its transaction under `alias`. */
export const rungUpBySql = (alias: string): string =>
  `COALESCE((SELECT iif(json_valid(metadata), NULLIF(metadata ->> 'cashier_id', ''), NULL) FROM transactions
    WHERE id = ${alias}.id), ${alias}.cashier_id)`;
