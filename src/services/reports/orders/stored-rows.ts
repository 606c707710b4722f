// Reads transactions with their `orders` and `sales` rows and their lines.
import { withLocalDb } from '#db/connection.ts';
import { queryInChunks } from '#db/in-chunks.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import { MAY_BE_PAID_BACK, SALE_IS_ORDER, SALE_MAY_OWE } from '#db/schema/index-conditions.ts';
import type { LocalDb } from '#db/types.ts';
import { BY_PROVIDER, CLEARS_LATER, HELD_IN_ESCROW } from '#lib/trade/money/payment-methods.ts';
import { UNDONE } from '#lib/trade/orders/called-off.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { leftBehindSql, soldCentsSql, soldQuantitySql } from '#lib/trade/orders/short-supply.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { firstNumber, firstText } from '#lib/values.ts';
import { deliveryAddressSql } from '#services/sales/delivery-address.ts';
import { LEGACY, scopeFilter } from '#services/sales/records/sources.ts';
import { RETURN_IS_UNDONE, RETURNED_SALE_ID } from '#services/sales/transactions/returns-sql.ts';

const ORDER_COLUMNS = [
  'id',
  'status',
  'fulfillment_status',
  'payment_confirmed_at',
  'payment_method',
  'total_cents',
  'shipping_cents',
  'expected_delivery_at',
  'delivered_at',
  'institution_name',
  'department_name',
  'revenue_recognized',
  'escrow_status',
  'payout_status',
  'escrow_hold_reason',
  'escrow_dispute_reason',
  'coupon_discount_cents',
  'marketplace_commission_cents',
  'marketplace_net_payout_cents',
  'delivery_settlement',
  'delivery_payment_status',
] as const;

const SALE_COLUMNS = [
  'fulfillment_status',
  'lifecycle_status',
  'shipping_cents',
  'subtotal_cents',
  'tax_cents',
  'total_cents',
  'store_funds_status',
  'amount_paid_cents',
  'delivery_settlement',
  'delivery_payment_status',
  'fulfillment_batch_id',
  'short_supply_goods_cents',
  'short_supply_tax_cents',
] as const;

export type StoredOrder = Row<'transactions'> & {
  [C in (typeof ORDER_COLUMNS)[number] as `order_${C}`]: Row<'orders'>[C] | null;
} & { [C in (typeof SALE_COLUMNS)[number] as `sale_${C}`]: Row<'sales'>[C] | null } & Record<
    'cashier_name' | `customer_${'name' | 'phone'}` | 'delivery_address' | 'fulfillment_batch_code',
    string | null
  > & {
    is_undone_return: number;
    left_behind_cents: number;
    /** Of a return: its sale's. */
    returned_visit_id: string | null;
  };

const IS_KEPT = 't.deleted_at IS NULL AND s.deleted_at IS NULL';

/** A sale waits behind whatever statement is running. */
const ROWS_AT_ONCE = 200;

const ORDERS_SQL = `SELECT t.*, b.code AS fulfillment_batch_code,
    iif(t.total_cents <= 0, ${RETURN_IS_UNDONE}, 0) AS is_undone_return, ${leftBehindSql('s')} AS left_behind_cents,
    returned.visit_id AS returned_visit_id,
    ${personNameSql('u')} AS cashier_name, COALESCE(c.name, o.customer_name) AS customer_name, COALESCE(c.phone, o.customer_phone) AS customer_phone,
    ${deliveryAddressSql('o', 'c')} AS delivery_address,
    ${ORDER_COLUMNS.map((column) => `o.${column} AS order_${column}`).join(', ')},
    ${SALE_COLUMNS.map((column) => `s.${column} AS sale_${column}`).join(', ')}
  FROM transactions t LEFT JOIN orders o ON o.id = t.id LEFT JOIN sales s ON s.id = t.id
  LEFT JOIN sales returned ON returned.id = iif(t.total_cents <= 0, ${RETURNED_SALE_ID}, NULL)
  LEFT JOIN users u ON u.id = t.cashier_id LEFT JOIN customers c ON c.id = t.customer_id
  LEFT JOIN fulfillment_batches b ON b.id = s.fulfillment_batch_id
  WHERE ${IS_KEPT}`;

/** A cheque may bounce after its sale was settled, as may all that clears later. */
const MAY_OWE = `t.id IN (SELECT id FROM sales WHERE store_id = ? AND ${SALE_MAY_OWE}
  UNION ALL SELECT transaction_id FROM credit_transactions WHERE store_id = ? AND type IN ${CLEARS_LATER.list})`;

/** Orders, as against what was handed over at the till. */
const IS_ORDER = `t.id IN (SELECT id FROM sales WHERE store_id = ? AND ${SALE_IS_ORDER})`;

/** Each binds the outlet this often. */
const KINDS = { owing: { sql: MAY_OWE, binds: 2 }, orders: { sql: IS_ORDER, binds: 1 } };

interface OrderScope {
  storeId: string;
  startDate?: Date;
  endDate?: Date;
  cashierId?: string;
  maxRows: number;
  includedIds: readonly string[];
  only?: keyof typeof KINDS;
}

/** The newest of the window, then the included ones that are not among them. The cashier limits both. */
export async function readStoredOrders(db: LocalDb, scope: OrderScope) {
  const { storeId, cashierId, maxRows, includedIds } = scope;
  const kind = scope.only && KINDS[scope.only];
  const window = scopeFilter(scope, LEGACY);
  const found = await db.all<{ id: string }>(
    `SELECT t.id FROM transactions t LEFT JOIN sales s ON s.id = t.id
     WHERE ${IS_KEPT} AND ${kind ? `${kind.sql} AND +` : ''}${window.where} ORDER BY t.created_at DESC LIMIT ${maxRows + 1}`,
    [...Array.from({ length: kind?.binds ?? 0 }, () => storeId), ...window.params],
  );
  const ids = found.slice(0, maxRows).map(({ id }) => id);
  const read = (part: string[]) => db.all<StoredOrder>(`${ORDERS_SQL} AND t.id IN ${SQL_LIST}`, [listOf(part)]);
  const byId = new Map((await queryInChunks(ids, read, ROWS_AT_ONCE)).map((row) => [row.id, row]));
  const newest = ids.flatMap((id) => byId.get(id) ?? []);
  const missing = includedIds.filter((id) => !byId.has(id));
  const owner = scopeFilter({ storeId, cashierId }, LEGACY);
  // The plus keeps SQLite from walking the outlet's index instead of these few ids.
  const includedSql = `${ORDERS_SQL} AND t.id IN ${SQL_LIST} AND +${owner.where}`;
  const readIncluded = (part: string[]) => db.all<StoredOrder>(includedSql, [listOf(part), ...owner.params]);
  const included = await queryInChunks(missing, readIncluded, ROWS_AT_ONCE);
  return { rows: [...newest, ...included], isCapped: found.length > maxRows };
}

/** Not delivered yet, however long ago they were ordered. */
export const listSaleIdsToDeliver = async (storeId: string, db?: LocalDb): Promise<string[]> => {
  const sql = `SELECT id FROM sales WHERE store_id = ? AND ${SALE_IS_ORDER}
    AND +fulfillment_status IN ${OPEN_STAGES.list} AND NOT ${UNDONE.sql('lifecycle_status')}`;
  return (await withLocalDb((db) => db.all<{ id: string }>(sql, [storeId]), db)).map(({ id }) => id);
};

export interface EscrowScope {
  start: string | null;
  end: string | null;
}

/**
 * All that `readEscrowOrders` may keep, each found by an index: most sales are plain cash, and would all be joined first.
 * It binds the outlet, then the outlet with the period's ends, the outlet, and the included ids.
 */
const MAY_BE_IN_ESCROW = `t.id IN (
  SELECT id FROM sales WHERE store_id = ? AND ${SALE_MAY_OWE} AND store_funds_status <> 'received'
    AND (store_funds_status <> 'not_received' OR payment_method IN ${HELD_IN_ESCROW.list})
  UNION ALL SELECT id FROM orders WHERE escrow_status <> 'not_applicable' OR payout_status <> 'not_ready'
  UNION ALL SELECT id FROM transactions
    WHERE store_id = ? AND created_at BETWEEN ? AND ? AND payment_method IN ${HELD_IN_ESCROW.list}
  UNION ALL SELECT id FROM transactions
    WHERE store_id = ? AND ${MAY_BE_PAID_BACK} AND total_cents < 0 AND payment_method IN ${BY_PROVIDER.list}
  UNION ALL SELECT value FROM json_each(?))`;

/**
 * Sales whose money is or was in escrow, without a cap: all that are still open, the others of the period. With them
 * come the returns that were refunded by phone, or by card for an online order.
 */
export async function readEscrowOrders(
  db: LocalDb,
  storeId: string,
  { start, end }: EscrowScope,
  includedIds: readonly string[],
) {
  const included = listOf(includedIds);
  const period = [start ?? '', end ?? '9999'];
  const rows = await db.all<StoredOrder>(
    `${ORDERS_SQL} AND ${MAY_BE_IN_ESCROW} AND +t.store_id = ? AND (
       s.store_funds_status NOT IN ('received', 'not_received') OR t.id IN ${SQL_LIST}
       OR t.total_cents < 0 AND t.payment_method IN ${BY_PROVIDER.list} AND t.payment_ref IN (SELECT id FROM orders)
       OR (t.payment_method IN ${HELD_IN_ESCROW.list} OR o.escrow_status <> 'not_applicable' OR o.payout_status <> 'not_ready')
         AND (s.store_funds_status IS NOT 'received' OR t.created_at BETWEEN ? AND ?))
     ORDER BY t.created_at DESC, t.rowid DESC`,
    [storeId, storeId, ...period, storeId, included, storeId, included, ...period],
  );
  return { rows, isCapped: false };
}

type StoredLine = Omit<Row<'transaction_items'>, 'transaction_id'> &
  Partial<Pick<Row<'sale_items'>, 'fulfilled_selected_quantity' | 'unavailable_selected_quantity' | 'short_reason'>> & {
    order_id: string;
    product_sku: string | null;
    sold_quantity: number;
    sold_cents: number;
  };

/** Only `tendered`, the line as it was paid, knows where its price came from. */
const toOrderItem = (line: StoredLine, tendered?: StoredLine) => ({
  id: line.id,
  orderId: line.order_id,
  productId: line.product_id,
  productSku: firstText(line.product_sku),
  productName: firstText(line.product_name) ?? 'Product',
  quantity: firstNumber(line.quantity) ?? 0,
  selectedQuantity: line.selected_quantity ?? 0,
  baseQuantity: line.base_quantity ?? 0,
  conversionFactor: line.conversion_factor ?? 1,
  selectedUomName: line.selected_uom_name,
  selectedUomAbbreviation: line.selected_uom_abbreviation,
  unitPriceCents: line.unit_price_cents,
  subtotalCents: line.subtotal_cents,
  priceSource: tendered?.price_source ?? null,
  publicUnitPriceCents: tendered?.public_unit_price_cents ?? null,
  /** What of it counts as sold, where the order was packed short. */
  soldQuantity: line.sold_quantity,
  soldCents: line.sold_cents,
  fulfilledSelectedQuantity: firstNumber(line.fulfilled_selected_quantity),
  unavailableSelectedQuantity: line.unavailable_selected_quantity ?? 0,
  shortReason: line.short_reason ?? null,
});

export type OrderReportItem = ReturnType<typeof toOrderItem>;

/** A sale's lines know what was packed short, so they are taken unless some of them have not arrived. */
export async function readOrderItems(db: LocalDb, ids: readonly string[]): Promise<(id: string) => OrderReportItem[]> {
  const read = async (from: string, parent: string, quantity = 'line.quantity', cents = 'line.subtotal_cents') => {
    const sql = `
      SELECT line.*, line.${parent} AS order_id, p.sku AS product_sku, ${quantity} AS sold_quantity, ${cents} AS sold_cents
      FROM ${from} LEFT JOIN products p ON p.id = line.product_id
      WHERE line.${parent} IN ${SQL_LIST} AND line.deleted_at IS NULL ORDER BY line.rowid`;
    const lines = await queryInChunks(ids, (part) => db.all<StoredLine>(sql, [listOf(part)]), ROWS_AT_ONCE);
    return Map.groupBy(lines, (line) => line.order_id);
  };
  const tendered = await read('transaction_items line', 'transaction_id');
  const saleLines = 'sale_items line LEFT JOIN sales s ON s.id = line.sale_id';
  const sold = await read(saleLines, 'sale_id', soldQuantitySql('s'), soldCentsSql('s'));
  return (id) => {
    const [ofTransaction, ofSale] = [tendered.get(id) ?? [], sold.get(id) ?? []];
    const lines = ofSale.length >= ofTransaction.length ? ofSale : ofTransaction;
    return lines.map((line) =>
      toOrderItem(
        line,
        ofTransaction.find(({ id }) => id === line.id),
      ),
    );
  };
}
