// The customers who owe, and for how long.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { attempt } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { openCents } from '#lib/trade/open-orders.ts';
import {
  type CollectionDueRow,
  customerDueScopeFromSalesRepViewerId,
  type DueBookScope,
  formatCollectionAge,
  listCustomerOutstandingRows,
} from '#services/customers/collecting/debtors.ts';
import { readOpenSales } from './open-orders.ts';

/** Charges that are on no order. They are still open where the orders come to less than the Due. */
const EARLIER_CHARGES = `SELECT customer_id AS id, MIN(created_at) AS since FROM credit_transactions entry
  WHERE customer_id IN ${SQL_LIST} AND type = 'debit' AND amount_cents > 0 AND deleted_at IS NULL
    AND NOT EXISTS (SELECT 1 FROM sales WHERE id = entry.transaction_id) GROUP BY customer_id`;

/** Since when each has owed: since the oldest order that is still open on the account's own list. */
function readOpenSince(debtors: readonly { customerId: string; dueCents: number }[]): Promise<Map<string, string>> {
  return withLocalDb(async (db) => {
    const customerIds = debtors.map((debtor) => debtor.customerId);
    const orders = (await readOpenSales({ customerIds }, db)).filter(
      (order) => order.isOnAccount && openCents(order) > 0,
    );
    const ordersOf = Map.groupBy(orders, ({ sale }) => sale.customer_id);
    const earlier = await db.all<{ id: string; since: string }>(EARLIER_CHARGES, [listOf(customerIds)]);
    const earlierOf = new Map(earlier.map(({ id, since }) => [id, since]));
    const since = debtors.map(({ customerId, dueCents }): [string, string | undefined] => {
      const own = ordersOf.get(customerId) ?? [];
      const isOnOrders = own.reduce((left, order) => left - openCents(order), dueCents) <= 0;
      const dates = [own[0]?.createdAt, isOnOrders ? null : earlierOf.get(customerId)];
      return [customerId, dates.filter((date) => date != null).sort()[0]];
    });
    return new Map(since.flatMap(([id, date]) => (date ? [[id, date] as const] : [])));
  });
}

/** The largest Due first. */
export async function listCollectionsDue(
  storeId: string,
  now: Date | number = nowMs(),
  options: { bookScope?: DueBookScope; salesRepViewerId?: string | null } = {},
): Promise<CollectionDueRow[]> {
  const scope = options.bookScope ?? customerDueScopeFromSalesRepViewerId(options.salesRepViewerId);
  const debtors = await listCustomerOutstandingRows(storeId, scope);
  const since = await attempt('[collections] Ages could not be read:', () => readOpenSince(debtors));
  return debtors.map(({ customerId, name, dueCents }) => {
    const openSince = since?.get(customerId) ?? null;
    return { customerId, name, dueCents, openSince, ...formatCollectionAge(openSince, now) };
  });
}
