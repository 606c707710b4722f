import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { readOrderNumbers } from '#services/sales/transactions/stored-sale.ts';
import { useLocalQuery } from './use-local-query.ts';

/** What people call the orders of a list that holds only their ids. */
export function useOrderNumbers(saleIds: readonly string[]): (saleId: string) => string {
  const read = useLocalQuery(async (db) => ({ numberOf: await readOrderNumbers(saleIds, db) }), [saleIds.join()]);
  return read.data?.numberOf ?? ((saleId) => orderNumber(saleId, null));
}
