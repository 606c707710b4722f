// What is still open on each order. Every list, report, receipt and step asks here.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { MAY_STAY_OPEN } from '#lib/trade/money/ledger-rows.ts';
import { PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { clearedDebtCents } from '#lib/trade/money/refunds.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import {
  countsAsPaid,
  isOnAccount,
  NOTHING_OPEN,
  type OpenOrder,
  openCents,
  openOrdersOf,
} from '#lib/trade/orders/open-orders.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { sumBy } from '#lib/values.ts';
import { standingReturnsOf } from '../money-back/standing-returns.ts';
import { distinctIds, readSaleAccounts, type SaleAccount } from './linked-ledger.ts';

export type OpenSale = OpenOrder & { sale: Row<'sales'> & { payment_ref: string | null }; account: SaleAccount };

export type OpenOrderOf = (saleId: string) => OpenOrder;

/** A customer's orders from this time on. Older ones have no part in what is open on these. */
interface OrdersSince {
  customerId: string;
  since: string;
}

/**
 * Those of the orders ?1 on which something may be open, and the sales ?2 themselves. What was sold on account or on
 * delivery and is paid for owes no more; of a cheque or a part payment only the account knows.
 */
const CANDIDATES = `SELECT sales.*, (SELECT payment_ref FROM transactions WHERE id = sales.id) AS payment_ref
  FROM sales WHERE deleted_at IS NULL AND id IN (
    SELECT value FROM json_each(?2)
    UNION ALL
    SELECT sales.id FROM json_each(?1) wanted
    CROSS JOIN sales ON customer_id = wanted.value ->> 'customerId' AND placed_at >= wanted.value ->> 'since'
    WHERE buyer_payment_status <> 'paid' OR payment_method NOT IN ${PAID_LATER.list}
      AND EXISTS (SELECT 1 FROM credit_transactions WHERE transaction_id = sales.id AND type IN ${MAY_STAY_OPEN.list}))`;

/** Few orders are handed over unpaid without an account. Goods that came back are not asked for. */
async function withReturns(order: Pick<OpenSale, 'sale' | 'account'>, db: LocalDb) {
  const { sale, account } = order;
  if (!DELIVERED.includes(sale.fulfillment_status) || countsAsPaid(sale) || isOnAccount(account)) return order;
  return { sale, account: { ...account, clearedCents: sumBy(await standingReturnsOf(sale.id, db), clearedDebtCents) } };
}

async function readDues(customerIds: readonly string[], db: LocalDb): Promise<Map<string, number>> {
  const sql = `SELECT * FROM customers WHERE id IN ${SQL_LIST}`;
  const customers = await db.all<Row<'customers'>>(sql, [listOf(customerIds)]);
  const holders = customers.filter((customer) => !isWalkInCustomer(customer));
  return new Map(holders.map((customer) => [customer.id, readBalance(customer.credit_balance_cents).dueCents]));
}

function readOrders(wanted: readonly OrdersSince[], saleIds: readonly string[], db?: LocalDb): Promise<OpenSale[]> {
  return withLocalDb(async (db) => {
    const sales = await db.all<OpenSale['sale']>(CANDIDATES, [JSON.stringify(wanted), listOf(saleIds)]);
    const dues = await readDues(distinctIds(sales.map((sale) => sale.customer_id)), db);
    const accountOf = await readSaleAccounts(
      sales.map(({ id }) => id),
      db,
    );
    const orders = new Map<string, Pick<OpenSale, 'sale' | 'account'>>();
    for (const sale of sales) orders.set(sale.id, await withReturns({ sale, account: accountOf(sale.id) }, db));
    // One that nobody's account covers stands for itself.
    const holderOf = ({ id, customer_id }: Row<'sales'>) => (dues.has(customer_id ?? '') ? customer_id : id);
    return [...Map.groupBy(orders.values(), ({ sale }) => holderOf(sale))].flatMap(([holderId, own]) =>
      openOrdersOf(own, dues.get(holderId ?? '') ?? null).flatMap((order) => {
        const known = orders.get(order.id);
        return known ? { ...order, ...known } : [];
      }),
    );
  }, db);
}

/** The orders of these customers, each customer's the oldest first. */
export const readOpenSales = (customerIds: readonly string[], db?: LocalDb): Promise<OpenSale[]> =>
  readOrders(
    customerIds.map((customerId) => ({ customerId, since: '' })),
    [],
    db,
  );

/** Answers for any of these sales, and counts what their customers have paid on older ones. */
export async function readOpenOrders(saleIds: readonly string[], db?: LocalDb): Promise<OpenOrderOf> {
  const read = async (db: LocalDb) => {
    const sql = `SELECT customer_id AS customerId, min(placed_at) AS since FROM sales
      WHERE id IN ${SQL_LIST} AND customer_id NOT IN (SELECT id FROM customers WHERE is_default) GROUP BY customer_id`;
    return readOrders(await db.all<OrdersSince>(sql, [listOf(saleIds)]), saleIds, db);
  };
  const orders = new Map((await withLocalDb(read, db)).map(({ sale, account, ...order }) => [order.id, order]));
  return (id) => orders.get(id) ?? { id, ...NOTHING_OPEN };
}

export const readOpenOrder = async (saleId: string, db?: LocalDb): Promise<OpenOrder> =>
  (await readOpenOrders([saleId], db))(saleId);

/** A cheque that has not cleared lowers it: that money must not be asked for again. */
export const getOutstandingSalePaymentCents = async (saleId: string, db?: LocalDb): Promise<number> =>
  (await readOpenOrder(saleId, db)).pickableCents;

/** A cheque that has not cleared still blocks the delivery. Null for what is no cash-on-delivery order. */
export async function codDeliveryRemainingCents(saleId: string, db?: LocalDb): Promise<number | null> {
  const isCod = (await getRow('sales', saleId, db))?.payment_method === 'cod';
  return isCod ? openCents(await readOpenOrder(saleId, db)) : null;
}
