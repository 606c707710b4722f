// The one reader of sales for lists, tickets and summaries. It writes nothing.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { stageWords } from '#lib/trade/orders/fulfillment-stage.ts';
import { personNameSql } from '#lib/trade/people/person-name.ts';
import { deliveryAddressSql } from '../delivery-address.ts';
import { IS_RETURN, RETURN_IS_UNDONE } from '../transactions/returns-sql.ts';
import { type Filter, LEGACY, PROJECTED, type SaleSource, salesFilter, scopeFilter, sourceOf } from './sources.ts';
import { type SaleListRow, toSaleItemRecord, toSalesRecord } from './to-record.ts';
import type {
  AggregatedItemSold,
  PaymentBreakdownEntry,
  SaleItemRow,
  SalesDetail,
  SalesRecord,
  SalesRecordQuery,
  SalesSummary,
} from './types.ts';

// e.g. source = PROJECTED

const isLineOf = ({ lines }: SaleSource, saleId: string): string =>
  `line.${lines.saleId} = ${saleId} AND line.deleted_at IS NULL`;

/**
 * A subquery for each sale, and not a join, so that a sale with three lines is still one row and
 * its total is summed once.
 */
const overLines = (source: SaleSource, figure: string): string =>
  `(SELECT ${figure} FROM ${source.lines.table} line WHERE ${isLineOf(source, 't.id')})`;

/**
 * Placeholders may stand only in `where`, since `params` holds its values and no others. In SQLite
 * a limit of -1 means no limit. The customer's own name and phone go before those on the order.
 */
function selectSales(db: LocalDb, source: SaleSource, { where, params }: Filter, limit = -1): Promise<SaleListRow[]> {
  return db.all<SaleListRow>(
    `SELECT t.*, ${source.columns}, COALESCE(customer.name, o.customer_name) AS customer_name,
       COALESCE(customer.phone, o.customer_phone) AS customer_phone,
       ${deliveryAddressSql('o', 'customer')} AS delivery_address,
       ${personNameSql('cashier')} AS cashier_name,
       ${overLines(source, 'round(total(quantity), 4)')} AS item_count, ${overLines(source, 'count(*)')} AS line_count
     FROM ${source.from}
     LEFT JOIN customers customer ON customer.id = t.customer_id
     LEFT JOIN users cashier ON cashier.id = t.cashier_id
     WHERE ${where} ORDER BY ${source.time} DESC LIMIT ${limit}`,
    params,
  );
}

/**
 * Source and filter have to be a pair: the filter's SQL names columns of the source that it was
 * built from, so `work` gets both together.
 */
function read<T>(
  query: SalesRecordQuery,
  work: (db: LocalDb, source: SaleSource, filter: Filter) => Promise<T>,
  db?: LocalDb,
): Promise<T> {
  return withLocalDb(async (db) => {
    // One row in `sales` is enough for the whole outlet to be read from there.
    const source = await sourceOf(db, query.storeId);
    return work(db, source, salesFilter(query, source));
  }, db);
}

/** Newest first. */
const getSalesRecords = (query: SalesRecordQuery, db?: LocalDb): Promise<SalesRecord[]> =>
  read(
    query,
    async (db, source, filter) => (await selectSales(db, source, filter, query.limit)).map(toSalesRecord),
    db,
  );

/**
 * Chooses by what is found and not by outlet, so a sale that is only in `transactions` can still
 * be opened.
 */
async function firstFound<T>(find: (source: SaleSource) => Promise<T[]>): Promise<T[]> {
  const projected = await find(PROJECTED);
  return projected.length > 0 ? projected : find(LEGACY);
}

function getSaleDetail(storeId: string, saleId: string, db?: LocalDb): Promise<SalesDetail | null> {
  return withLocalDb(async (db) => {
    // Nothing here tests kind or state, so cancelled sales and returns can be opened too, though
    // lists from `transactions` leave returns out.
    const filter = { where: 't.id = ? AND t.store_id = ? AND t.deleted_at IS NULL', params: [saleId, storeId] };
    const [row] = await firstFound((source) => selectSales(db, source, filter));
    if (!row) return null;
    // The lines choose their table on their own: a `sales` row without lines in `sale_items` shows
    // those in `transaction_items`. The sale was matched to the outlet above, so its id is enough.
    const itemRows = await firstFound((source) =>
      db.all<SaleItemRow>(`SELECT * FROM ${source.lines.table} line WHERE ${isLineOf(source, '?')} ORDER BY rowid`, [
        saleId,
      ]),
    );
    return { ...toSalesRecord(row), items: itemRows.map((line) => toSaleItemRecord(line, saleId)), itemRows };
  }, db);
}

interface Totals {
  cents: number;
  tax: number;
  items: number;
}

async function loadReturnNets(db: LocalDb, query: SalesRecordQuery): Promise<Totals> {
  // Returns are read from `transactions` even when sales come from `sales`. `salesFilter` would
  // not do, as its `isSale` term for this source leaves returns out.
  const { where, params } = scopeFilter(query, LEGACY);
  // `abs` makes a return stored as -5000 count as 5000 to take off, and `total` gives 0 and not
  // null over no rows.
  const nets = await db.first<Totals>(
    `SELECT total(abs(${LEGACY.total})) AS cents, total(abs(t.tax_cents)) AS tax,
       total(${overLines(LEGACY, 'total(abs(quantity))')}) AS items
     FROM transactions t WHERE ${where} AND t.deleted_at IS NULL AND ${IS_RETURN} AND NOT ${RETURN_IS_UNDONE}`,
    params,
  );
  return nets ?? { cents: 0, tax: 0, items: 0 };
}

/** Net of the window's returns, never below 0. A cancelled or voided sale counts nowhere. */
function getSalesSummary(query: SalesRecordQuery): Promise<SalesSummary> {
  return read({ ...query, excludeCancelled: true }, async (db, source, { where, params }) => {
    // One pass gives both figures: the WHERE lets in paid and awaiting sales, and this filter
    // keeps the unpaid ones out of everything but `ordered`.
    const paid = `FILTER (WHERE ${source.isPaid})`;
    const sold = await db.first<Totals & { count: number; ordered: number }>(
      `SELECT count(*) ${paid} AS count, total(${source.total}) ${paid} AS cents, total(t.tax_cents) ${paid} AS tax,
         total(${overLines(source, 'total(quantity)')}) ${paid} AS items, total(${source.total}) AS ordered
       FROM ${source.from} WHERE ${where} AND (${source.isPaid} OR ${source.isAwaitingPayment})`,
      params,
    );
    // Returns are placed by their own time, so one made today lowers today's figures even if the
    // sale was last week.
    const returned = await loadReturnNets(db, query);
    // Each figure is held at 0 by itself: 3000 sold and 5000 returned gives 0, not -2000.
    const net = (figure: keyof Totals, gross = sold?.[figure] ?? 0) => Math.max(0, gross - returned[figure]);
    // A count of 0 also ends the `&&` below at 0, so nothing is divided by zero.
    const transactionCount = sold?.count ?? 0;
    return {
      totalRevenueCents: net('cents'),
      totalOrderValueCents: net('cents', sold?.ordered),
      totalTaxCents: net('tax'),
      transactionCount,
      itemsSold: roundQuantity(net('items')),
      averageTransactionCents: transactionCount && Math.round(net('cents') / transactionCount),
    };
  });
}

const getPaymentBreakdown = (query: SalesRecordQuery): Promise<PaymentBreakdownEntry[]> =>
  read({ ...query, excludeCancelled: true }, (db, source, { where, params }) =>
    db.all<PaymentBreakdownEntry>(
      `SELECT t.payment_method AS method, count(*) AS transactionCount, sum(${source.total}) AS totalCents
       FROM ${source.from} WHERE ${where} AND ${source.isPaid} AND t.payment_method <> ''
       GROUP BY t.payment_method ORDER BY totalCents DESC`,
      params,
    ),
  );

/** Returns are not taken off. */
const getAggregatedItemsSold = (query: SalesRecordQuery): Promise<AggregatedItemSold[]> =>
  read({ ...query, excludeCancelled: true }, (db, source, { where, params }) =>
    db.all<AggregatedItemSold>(
      `SELECT line.product_name AS productName, round(sum(line.quantity), 4) AS quantity,
         sum(line.subtotal_cents) AS totalRevenueCents
       FROM ${source.from} JOIN ${source.lines.table} line ON ${isLineOf(source, 't.id')}
       WHERE ${where} AND ${source.isPaid} GROUP BY line.product_name ORDER BY 2 DESC`,
      params,
    ),
  );

function countNewFulfilmentQueueOrders(
  storeId: string,
  cashierId?: string | null,
  includeUnassigned?: boolean,
  db?: LocalDb,
): Promise<number> {
  return read(
    { storeId, cashierId, includeUnassigned, excludeCancelled: true },
    async (db, source, { where, params }) => {
      // Where nearly all sales are delivered, SQLite takes any stage for a common one, and reads every sale.
      const isNew = `unlikely(${source.stage} IN ${stageWords('placed').list})`;
      const sql = `SELECT count(*) AS count FROM ${source.from} WHERE ${where} AND ${isNew}`;
      return (await db.first<{ count: number }>(sql, params))?.count ?? 0;
    },
    db,
  );
}

/**
 * None of these uses `this`, so a caller may pass them around unbound.
 */
export const salesService = {
  getSalesRecords,
  getSaleDetail,
  getSalesSummary,
  getPaymentBreakdown,
  getAggregatedItemsSold,
  countNewFulfilmentQueueOrders,
};
