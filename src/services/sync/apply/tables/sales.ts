/*
 * Writes the cloud's orders, transactions and sales to the local tables, along with the lines they
 * carry. Rows whose sale has unsent work here are held back as long as the device has something
 * stored that they could overwrite. Transactions come before sales: they pass their fulfillment
 * stage on to the stored sale and refresh the status kept in its paid mark. A sale is then
 * compared with the stored one, and if it is newer it is written and its paid mark is resolved
 * with that status.
 */
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { PAID_BY_BUYER } from '#lib/trade/money/payment-status.ts';
import { UNDONE } from '#lib/trade/orders/called-off.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, statusWord, sumBy } from '#lib/values.ts';
import { lifecycleOfStage } from '#services/sales/projection/stages.ts';
import { resolveIncomingSaleFulfillmentStatus, shouldSkipSaleApply } from '#services/sales/server-sale-rules.ts';
import { visitIdFromLedgerRow } from '#services/sales/visit-id.ts';
import { type Applier, type ApplyContext, deleteRows, mirror } from '../applier.ts';
import { applyMappedRows, type RowMapping } from '../mapped-row.ts';
import { saleRecord } from '../own-saves.ts';
import { isSavedLater, readStored, runForEach, textOf, valuesOf } from '../stored-rows.ts';
import { findParentsWithLines, type LineTable, parentOfLine, writeCarriedLines, writeLines } from './lines.ts';

type Rows = readonly JsonRecord[];

/** An empty cashier id keeps the stored one; null means "unassigned". */
const cashierOf = (row: JsonRecord, stored?: { cashier_id: string | null }) =>
  row.cashier_id === '' ? (stored?.cashier_id ?? null) : row.cashier_id;

/** Writes the cloud's transactions with their lines. The caller has made sure that none has an unsent change. */
export async function applySyncedTransactionRows(db: LocalDb, rows: Rows, now: string): Promise<void> {
  const withoutCashier = rows.filter((row) => row.cashier_id === '');
  const stored = await readStored(db, 'transactions', valuesOf(withoutCashier, 'id'), ['cashier_id']);
  const mapping: RowMapping<'transactions'> = {
    from: {
      // Three cases differ here: a row without the field falls back to `user_id`, an empty one
      // keeps the stored cashier, and null is written as null.
      cashier_id: (row) => (row.cashier_id === undefined ? row.user_id : cashierOf(row, stored.get(textOf(row.id)))),
      visit_id: visitIdFromLedgerRow,
      total_amount_cents: (row) => row.total_amount_cents ?? row.total_cents,
      payment_status: (row) => row.payment_status ?? 'completed',
      outcome: (row) => withFactsFromNotes('transactions', row).outcome,
      upload_intent: () => 0,
      updated_at: (row) => row.updated_at || row.created_at || now,
    },
    preserveIfNull: ['partner_id', 'price_book_id'],
    isDatedByCloud: true,
  };
  // The update of the marks reads the status from the table, not from the rows, so the
  // transactions must be written first. A row that came without a status counts as 'completed'
  // there too.
  await applyMappedRows(db, 'transactions', rows, mapping, now);
  // The sale may follow on a later page. What is put back until then must not undo what the cloud says here.
  await db.run(
    `UPDATE sale_allocation_paid_marks SET prior_payment_status = transactions.payment_status
     FROM transactions WHERE transactions.id = sale_id AND sale_id IN ${SQL_LIST}`,
    [listOf(valuesOf(rows, 'id'))],
  );
  await writeCarriedLines(db, 'transaction_items', rows, now);
}

function mirrorFulfillmentIntoSales(db: LocalDb, transactions: Rows, now: string): Promise<void> {
  // The stage may stand in the metadata under either spelling. Transactions without one are left
  // out, so they never blank a sale's stage.
  const staged = transactions.flatMap(({ id, metadata, updated_at, created_at }) => {
    const { fulfillmentStatus, fulfillment_status } = asRecord(metadata);
    const stage = firstText(fulfillmentStatus, fulfillment_status);
    return stage ? [{ id, stage, lifecycle: lifecycleOfStage(stage), at: updated_at ?? created_at ?? now }] : [];
  });
  // A stage that implies no lifecycle keeps the stored one. Sales that `UNDONE` matches are not
  // revived, and a sale already at the stage is skipped, so its `updated_at` does not move: a
  // stored ' Packed ' equals an incoming 'packed'.
  const sql = `UPDATE sales SET fulfillment_status = ?1, lifecycle_status = COALESCE(?2, lifecycle_status), updated_at = ?3
    WHERE id = ?4 AND NOT ${UNDONE.sql('lifecycle_status')} AND lower(trim(COALESCE(fulfillment_status, ''))) <> lower(?1)`;
  return runForEach(db, sql, staged, ['stage', 'lifecycle', 'at', 'id']);
}

/**
 * Either sign is enough: the buyer has paid, or the store has received the money.
 */
const isSettledInCloud = (sale: JsonRecord) =>
  PAID_BY_BUYER.includes(sale.buyer_payment_status) || statusWord(sale.store_funds_status) === 'received';

/** A local payment had marked these sales paid; from now on the cloud's status applies. */
async function settlePaidMarks(db: LocalDb, sales: Rows, now: string): Promise<void> {
  // Where the cloud does not see the sale as settled, its transaction returns to the status from
  // before the mark, or to 'pending' if none was kept. A transaction that is no longer 'completed'
  // has changed since and is left alone.
  const unpaid = sales.filter((sale) => !isSettledInCloud(sale));
  await db.run(
    `UPDATE transactions SET payment_status = COALESCE(NULLIF(mark.prior_payment_status, ''), 'pending'), updated_at = ?
     FROM sale_allocation_paid_marks mark
     WHERE mark.sale_id IN ${SQL_LIST} AND transactions.id = mark.sale_id AND payment_status = 'completed'`,
    [now, listOf(valuesOf(unpaid, 'id'))],
  );
  // This has to follow the update above, which reads the marks. Settled sales lose theirs as well,
  // but their transaction stays 'completed'.
  await db.run(`DELETE FROM sale_allocation_paid_marks WHERE sale_id IN ${SQL_LIST}`, [listOf(valuesOf(sales, 'id'))]);
}

const STORED_SALE = [
  'version',
  'updated_at',
  'source',
  'fulfillment_status',
  'cashier_id',
  'delivery_settlement',
  'delivery_payment_status',
] as const;

/** Writes those of the cloud's sales that are newer than the device's, with the lines they carry. */
export async function upsertSalesFromSync(db: LocalDb, rows: Rows, now: string): Promise<void> {
  // Read once before anything is written, so that the comparison and the mapping below both see
  // the sale as it was.
  const stored = await readStored(db, 'sales', valuesOf(rows, 'id'), STORED_SALE);
  const storedOf = (sale: JsonRecord) => stored.get(textOf(sale.id));
  // A missing version and a version of 0 both count as 1.
  const version = (sale: JsonRecord) => firstNumber(sale.version) || 1;
  // Used both to judge the row and to write it, so the stage that was compared is the stage that
  // is stored.
  const stage = (sale: JsonRecord) => resolveIncomingSaleFulfillmentStatus(sale, storedOf(sale)?.fulfillment_status);
  // A sale that is not stored yet counts as newer. `Object.groupBy` leaves out a group without
  // members, hence the empty defaults.
  const { newer = [], older = [] } = Object.groupBy(rows, (sale) => {
    const local = storedOf(sale);
    // A row that was made up here has its transaction's version, which says nothing about the cloud's sale.
    if (asRecord(local?.source).local_backfill === true || isSavedLater(sale, local)) return 'newer';
    return local && shouldSkipSaleApply(local.version, version(sale), local.fulfillment_status, stage(sale))
      ? 'older'
      : 'newer';
  });

  // A row too old to be written can still tell the visit of a sale that has none. A visit that is
  // already stored is not replaced.
  const visits = older.map((sale) => ({ id: sale.id, visit: visitIdFromLedgerRow(sale) })).filter(({ visit }) => visit);
  await runForEach(db, 'UPDATE sales SET visit_id = ? WHERE id = ? AND visit_id IS NULL', visits, ['visit', 'id']);
  // When every row is older, stored lines and paid marks stay as they are.
  if (newer.length === 0) return;

  const mapping: RowMapping<'sales'> = {
    from: {
      version,
      fulfillment_status: stage,
      cashier_id: (sale) => cashierOf(sale, storedOf(sale)),
      visit_id: visitIdFromLedgerRow,
      // A blank counts as missing here and on the next line, so a row that is silent about
      // delivery does not wipe what is known.
      delivery_settlement: (sale) => sale.delivery_settlement || storedOf(sale)?.delivery_settlement,
      delivery_payment_status: (sale) => sale.delivery_payment_status || storedOf(sale)?.delivery_payment_status,
      placed_at: (sale) => sale.placed_at || sale.created_at || now,
    },
    preserveIfNull: ['visit_id', 'fulfillment_batch_id', 'partner_id', 'price_book_id'],
    // Nothing was handed over on a visit that turns out to be another customer's.
    preserveIfMissing: ['fulfillment_visit_id'],
    blankIsMissing: true,
  };
  await applyMappedRows(db, 'sales', newer, mapping, now);
  await writeCarriedLines(db, 'sale_items', newer, now);
  await settlePaidMarks(db, newer, now);
}

/**
 * An order that brings just a total uses it as its subtotal too.
 */
const subtotalOf = (order: JsonRecord) => order.subtotal_cents ?? order.total_cents;

const ORDER_MAPPING: RowMapping<'orders'> = {
  from: {
    store_id: (order) => order.store_id ?? order.storeId ?? order.tenant_id,
    subtotal_cents: subtotalOf,
    // Without a total, the parts are added up: a subtotal of 1000, tax of 80 and shipping of 200
    // give 1280. A part that is missing counts as 0.
    total_cents: (order) =>
      order.total_cents ??
      sumBy([subtotalOf(order), order.tax_cents, order.shipping_cents], (n) => firstNumber(n) ?? 0),
    // The fallback to `now` matters on insert alone, since `order_date` is skipped on update;
    // otherwise each pull could shift the date.
    order_date: (order, now) => order.order_date || order.created_at || now,
  },
  skipOnUpdate: ['store_id', 'payment_intent_id', 'shipping_address', 'order_date'],
  preserveIfNull: ['visit_id'],
  blankIsMissing: true,
};

/** As elsewhere, only what is here can be overwritten: after a repair an unsent return has not brought its sale along. */
const findHeldIn =
  (table: 'orders' | 'transactions' | 'sales') =>
  async (rows: Rows, { db, work }: ApplyContext) => {
    // Ids without unsent work are filtered out first, so the table is read just for sales that
    // could be held.
    const here = await readStored(
      db,
      table,
      valuesOf(rows, 'id').filter((id) => work.saleIds.has(id)),
    );
    return (sale: JsonRecord) => here.has(textOf(sale.id));
  };

const recordOf = (sale: JsonRecord) => saleRecord(textOf(sale.id));

const lines = (table: LineTable) =>
  mirror(table, {
    recordOf: (line) => saleRecord(parentOfLine(table, line)),
    // A line has no unsent state of its own and is judged by its parent. If the parent has unsent
    // work but no lines here, there is nothing to overwrite and the lines are let in.
    async findHeld(rows, { db, work }) {
      const changed = rows.map((line) => parentOfLine(table, line)).filter((id) => work.saleIds.has(id));
      const here = await findParentsWithLines(db, table, changed);
      return (line) => here.has(parentOfLine(table, line));
    },
    write: (rows, { db, now }) => writeLines(db, table, rows, now),
  });

export const SALE_APPLIERS: Applier[] = [
  mirror('orders', {
    touches: ['order_items'],
    findHeld: findHeldIn('orders'),
    recordOf,
    async write(rows, { db, now }) {
      await applyMappedRows(db, 'orders', rows, ORDER_MAPPING, now);
      await writeCarriedLines(db, 'order_items', rows, now);
    },
  }),
  lines('order_items'),
  mirror('transactions', {
    touches: ['transaction_items', 'sales', 'sale_items', 'sale_returns'],
    findHeld: findHeldIn('transactions'),
    recordOf,
    ageColumn: 'version',
    async write(rows, { db, now }) {
      await applySyncedTransactionRows(db, rows, now);
      // This changes sales that are already stored. For one that is not, the update matches
      // nothing, and the sale brings its own stage when it comes.
      await mirrorFulfillmentIntoSales(db, rows, now);
    },
    // The refund of an order that is packed may need its id, and so would not count beside a sale.
    async remove(rows, context) {
      // The same deletions are run against both tables.
      for (const table of ['transactions', 'sale_returns'] as const) await deleteRows(table)(rows, context);
    },
  }),
  mirror('sales', {
    touches: ['sale_items', 'transactions'],
    findHeld: findHeldIn('sales'),
    recordOf,
    write: (rows, { db, now }) => upsertSalesFromSync(db, rows, now),
    remove: deleteRows('sales'),
  }),
  lines('sale_items'),
];
