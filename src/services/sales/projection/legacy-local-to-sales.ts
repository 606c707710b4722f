// Makes the rows that lists and reports read, for transactions that came without them.

import { jsonOrEmpty, listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow, upsertRows } from '#db/rows.ts';
import type { Row, TableName } from '#db/schema/index.ts';
import { createSlicedCheck, type Reach } from '#db/slices.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb, SqlParams } from '#db/types.ts';
import { knownCurrency } from '#lib/money.ts';
import { parseTimeMs } from '#lib/time.ts';
import { CALLED_OFF, UNDONE } from '#lib/trade/orders/called-off.ts';
import { HANDED_OVER, NOT_REQUIRED, OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { asRecord, chunk, statusWord } from '#lib/values.ts';
import { isSalesNativeOplogCapable } from '../sync-capabilities.ts';
import { CLEARED_DEBT_CENTS, IS_CALLED_OFF, IS_RETURN } from '../transactions/returns-sql.ts';
import { isMarketplaceOrder, projectSale } from './projected-sale.ts';
import { METADATA_STAGE_SQL, metadataTextSql } from './stages.ts';

/**
 * With 250 due ids, write makes three calls of withDbTransaction, for 100, 100 and 50 ids.
 */
const SALES_PER_WRITE = 100;

interface Options {
  /** Write the lines again, even of a sale that is there. */
  repairProjection?: boolean;
  /**
   * Counts only when no transaction id is given; left out, it means 'all'.
   */
  reach?: Reach;
}

/**
 * Both the search for due rows and the write use this expression. If they differed, a return just
 * written would still look out of date and come up again on the next check.
 */
const RETURN_STATUS = `iif(${IS_CALLED_OFF}, 'failed', 'completed')`;

/** Reports take the goods off the sales, however the customer was recompensed. */
const REFUND_CENTS = `(abs(COALESCE(t.total_amount_cents, t.total_cents)) + ${CLEARED_DEBT_CENTS})`;

/**
 * Picks a till sale whose stored stage is blank or not required although its transaction says
 * goods are still to go out. Where the metadata names no stage, the NOT IN test gives NULL, so
 * COALESCE falls through to the fulfillment mode. Where that is missing too, the result is NULL
 * and iif treats the row as not due.
 */
const AWAITS_STAGE = `lower(trim(COALESCE(s.fulfillment_status, ''))) IN ('', '${NOT_REQUIRED}')
  AND lower(s.origin_platform) = 'pos' AND NOT ${UNDONE.sql('s.lifecycle_status')}
  AND COALESCE(
    lower(${METADATA_STAGE_SQL}) NOT IN ${wordGroup(...HANDED_OVER.words, ...CALLED_OFF.words).list},
    lower(${metadataTextSql('fulfillmentMode', 'fulfillment_mode')}) = 'deliver_later')`;

/** The plus keeps SQLite from walking the outlet's index instead of the slice. */
const DUE_IN_SLICE = `SELECT t.id FROM transactions t LEFT JOIN sales s ON s.id = t.id
  WHERE t.rowid BETWEEN ? AND ? AND +t.store_id = ? AND t.deleted_at IS NULL AND iif(s.id IS NULL,
    NOT EXISTS (SELECT 1 FROM sale_returns r WHERE r.id = t.id AND r.status = ${RETURN_STATUS}
      AND r.total_refund_cents = ${REFUND_CENTS}), ${AWAITS_STAGE})`;

/** As a sale, a return would count as a ticket and come off the takings twice. */
const WRITE_RETURNS = `INSERT INTO sale_returns (id, store_id, sale_id, status, total_refund_cents, created_at, updated_at)
  SELECT t.id, t.store_id, COALESCE(t.payment_ref, ${jsonOrEmpty('t.metadata')} ->> 'originalTransactionId', ''),
    ${RETURN_STATUS}, ${REFUND_CENTS}, t.created_at, t.updated_at
  FROM transactions t
  WHERE t.id IN ${SQL_LIST} AND +t.store_id = ? AND t.deleted_at IS NULL AND (${IS_RETURN} OR t.total_cents < 0)
    AND NOT EXISTS (SELECT 1 FROM sales WHERE id = t.id)
  ON CONFLICT (id) DO UPDATE SET status = excluded.status, refund_status = NULL, updated_at = excluded.updated_at,
    total_refund_cents = excluded.total_refund_cents, sale_id = excluded.sale_id
    WHERE status <> excluded.status OR total_refund_cents <> excluded.total_refund_cents OR sale_id <> excluded.sale_id`;

/**
 * The INSERT and the SELECT both end with this list, so a column added here must exist under the
 * same name in both tables.
 */
const COPIED = `product_id, product_name, quantity, conversion_factor, selected_uom_id, selected_uom_name,
  selected_uom_abbreviation, unit_price_cents, subtotal_cents, tax_cents, version, deleted_at, metadata`;

/**
 * The order must match what the SELECT yields after id and created_at. Those two are left out so
 * that a line already stored keeps them on conflict.
 */
const REPLACED = `sale_id, selected_quantity, base_quantity, updated_at, ${COPIED}`;

/**
 * A line with quantity 3 and neither a selected nor a base quantity gets 3 for both. The replace
 * call puts excluded. before each column name, so sale_id is set from excluded.sale_id, and both
 * sides of the SET stay in step.
 */
const WRITE_LINES = `INSERT INTO sale_items (id, created_at, ${REPLACED})
  SELECT id, created_at, transaction_id, COALESCE(selected_quantity, quantity), COALESCE(base_quantity, quantity),
    COALESCE(updated_at, (SELECT updated_at FROM transactions t WHERE t.id = transaction_id)), ${COPIED}
  FROM transaction_items WHERE transaction_id IN ${SQL_LIST} AND deleted_at IS NULL ORDER BY rowid
  ON CONFLICT (id) DO UPDATE SET (${REPLACED}) = (${REPLACED.replace(/\w+/g, 'excluded.$&')})`;

/**
 * An id without a row is absent from the map, so looking it up gives undefined, which headerOf
 * takes as no order or no stored sale.
 */
async function readById<T extends TableName>(db: LocalDb, table: T, ids: string) {
  const rows = await db.all<Row<T> & { id: string }>(`SELECT * FROM ${table} WHERE id IN ${SQL_LIST}`, [ids]);
  return new Map(rows.map((row) => [row.id, row]));
}

/**
 * The stored sale must be at least as new as both of its sources. With transaction version 5 and
 * order version 3, a sale at version 4 is out of date.
 */
function isCurrent(sale: Row<'sales'>, transaction: Row<'transactions'>, order: Row<'orders'>): boolean {
  // An empty order time falls back to the transaction's. An unreadable reference becomes 0 and an
  // unreadable sale time Infinity, so neither alone makes the sale out of date.
  const reference = parseTimeMs(order.updated_at || transaction.updated_at) ?? 0;
  return (
    sale.legacy_order_id === order.id &&
    sale.origin_platform === 'marketplace' &&
    sale.version >= Math.max(transaction.version, order.version ?? 0) &&
    (parseTimeMs(sale.updated_at) ?? Infinity) >= reference &&
    statusWord(sale.fulfillment_status) !== NOT_REQUIRED
  );
}

/** The columns to write; null where the stored row stands. */
function headerOf(
  transaction: Row<'transactions'>,
  order: Row<'orders'> | undefined,
  stored: Row<'sales'> | undefined,
  currency: string,
): Partial<Row<'sales'>> | null {
  const sale = projectSale(transaction, order, currency);
  if (!stored) return sale;
  if (order && isMarketplaceOrder(order)) {
    // A feed that carries sales brings the cloud's own when it changes, and not again after a guess has replaced it.
    const isFromFeed = isSalesNativeOplogCapable() && asRecord(stored.source).local_backfill !== true;
    return isFromFeed || isCurrent(stored, transaction, order) ? null : { ...sale, created_at: undefined };
  }
  // A stored sale without a marketplace order can gain only its stage here; amounts and other
  // columns are not touched.
  const { id, fulfillment_status, lifecycle_status, updated_at } = sale;
  const awaitsStage =
    statusWord(stored.origin_platform, 'pos') === 'pos' &&
    statusWord(stored.fulfillment_status, NOT_REQUIRED) === NOT_REQUIRED &&
    OPEN_STAGES.includes(fulfillment_status);
  return awaitsStage ? { id, fulfillment_status, lifecycle_status, updated_at, synced: 1 } : null;
}

/**
 * Returns and sales take separate paths: the query below negates the return condition of
 * WRITE_RETURNS, so no transaction becomes both.
 */
async function project(db: LocalDb, storeId: string, transactionIds: string[], options: Options): Promise<number> {
  const ids = listOf(transactionIds);
  const params: SqlParams = [ids, storeId];
  // The conflict clause updates only where something differs, so returns that already match add
  // nothing to this count.
  const { changes: returns } = await db.run(WRITE_RETURNS, params);
  const transactions = await db.all<Row<'transactions'>>(
    `SELECT * FROM transactions t WHERE t.id IN ${SQL_LIST} AND +t.store_id = ? AND t.deleted_at IS NULL
       AND NOT (${IS_RETURN} OR t.total_cents < 0)`,
    params,
  );
  const [orders, sales] = [await readById(db, 'orders', ids), await readById(db, 'sales', ids)];
  const currency = knownCurrency((await getRow('stores', storeId, db))?.currency_code);

  // A transaction stays in the list for a new header, for a repair of its lines, or both. A repair
  // alone does not bring in a marketplace order.
  const written = transactions.flatMap((transaction) => {
    const { id } = transaction;
    const header = headerOf(transaction, orders.get(id), sales.get(id), currency);
    const needsLines = options.repairProjection && !isMarketplaceOrder(orders.get(id));
    return header || needsLines ? [{ id, header }] : [];
  });
  if (written.length === 0) return returns;
  // A sale kept only for its lines has a null header, which flatMap drops, so its stored header
  // stands.
  await upsertRows(
    'sales',
    written.flatMap(({ header }) => header ?? []),
    db,
  );
  // Runs for all kept ids, so a sale that only gained a stage has its lines written again too.
  await db.run(WRITE_LINES, [listOf(written.map(({ id }) => id))]);
  // Two returns changed and three sales written give 5.
  return returns + written.length;
}

const checkTransactions = createSlicedCheck('transactions');

/** For one transaction, or for all of the outlet's. Returns how many it wrote for; the caller tells the screens. */
export async function legacyLocalToSales(
  db: LocalDb,
  storeId: string | null | undefined,
  transactionId?: string | null,
  options: Options = {},
): Promise<number> {
  if (!storeId) return 0;
  const write = async (ids: string[]) => {
    let count = 0;
    for (const part of chunk(ids, SALES_PER_WRITE)) {
      count += await withDbTransaction((db) => project(db, storeId, part, options), { db, label: 'project-sales' });
    }
    return count;
  };
  // A given id skips the due check, and headerOf alone decides whether its header is written.
  // Without an id, repairProjection reaches only the transactions that DUE_IN_SLICE selects.
  const count = transactionId
    ? await write([transactionId])
    : await checkTransactions(db, options.reach ?? 'all', async (slice) => {
        // The slice fills the two rowid bounds, so it must come before the outlet's id.
        const due = await db.all<{ id: string }>(DUE_IN_SLICE, [...slice, storeId]);
        return write(due.map(({ id }) => id));
      });
  if (count > 0) console.info('[legacyLocalToSales] Backfilled sales from local transactions', { storeId, count });
  return count;
}
