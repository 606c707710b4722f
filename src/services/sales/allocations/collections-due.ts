// The customers who owe, and for how long.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { EARLIER_CHARGE, owingSince } from '#lib/trade/orders/open-orders.ts';
import {
  type CollectionDueRow,
  customerDueScopeFromSalesRepViewerId,
  type DueBookScope,
  formatCollectionAge,
  listCustomerOutstandingRows,
} from '#services/customers/collecting/debtors.ts';
import { readOpenSales } from './open-orders.ts';

/**
 * One row per customer: the date of their oldest ledger row that passes EARLIER_CHARGE. The
 * customer ids go in as a single bound value, so the statement stays the same however long the
 * list is.
 */
const EARLIEST_CHARGES = `SELECT customer_id AS id, MIN(created_at) AS since FROM credit_transactions entry
  WHERE customer_id IN ${SQL_LIST} AND ${EARLIER_CHARGE} GROUP BY customer_id`;

function readOpenSince(
  debtors: readonly { customerId: string; dueCents: number }[],
  db?: LocalDb,
): Promise<Map<string, string>> {
  return withLocalDb(async (db) => {
    const customerIds = debtors.map((debtor) => debtor.customerId);
    const ordersOf = Map.groupBy(await readOpenSales(customerIds, db), ({ sale }) => sale.customer_id);
    const earliest = await db.all<{ id: string; since: string }>(EARLIEST_CHARGES, [listOf(customerIds)]);
    const earliestOf = new Map(earliest.map(({ id, since }) => [id, since]));
    // The ledger date goes to owingSince as a function, beside the orders and the Due. A customer
    // without open sales gets an empty list here, not undefined.
    const since = debtors.map(({ customerId, dueCents }) => {
      const orders = ordersOf.get(customerId) ?? [];
      return [customerId, owingSince(orders, dueCents, () => earliestOf.get(customerId))] as const;
    });
    // A customer without a date is left out of the map, and the caller reads the gap as null.
    return new Map(since.flatMap(([id, date]) => (date ? [[id, date] as const] : [])));
  }, db);
}

/** The largest Due first. */
export async function listCollectionsDue(
  storeId: string,
  now: Date | number = nowMs(),
  options: { bookScope?: DueBookScope; salesRepViewerId?: string | null } = {},
  db?: LocalDb,
): Promise<CollectionDueRow[]> {
  // A bookScope that is given wins. The Sales Rep id counts when there is none.
  const scope = options.bookScope ?? customerDueScopeFromSalesRepViewerId(options.salesRepViewerId);
  const debtors = await listCustomerOutstandingRows(storeId, scope, db);
  // The debts matter more than their ages. When the ages cannot be read, openSince is null on the
  // rows and the amounts still show. The rows keep the order in which listCustomerOutstandingRows
  // gave them.
  const since = await attempt('[collections] Ages could not be read:', () => readOpenSince(debtors, db));
  return debtors.map(({ customerId, name, dueCents }) => {
    const openSince = since?.get(customerId) ?? null;
    return { customerId, name, dueCents, openSince, ...formatCollectionAge(openSince, now) };
  });
}
