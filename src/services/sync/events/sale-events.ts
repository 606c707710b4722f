// Transactions, orders and sales. One purchase has the same id in all three tables.
import { getRow, updateRow } from '#db/rows.ts';
import type { Row, TableName } from '#db/schema/index.ts';
import { afterCommit, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, asRecords, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import { reconcileOnlineSaleFulfillment } from '#services/sales/projection/reconcile-sales.ts';
import { MADE_UP_VERSION } from '#services/sales/transactions/stored-sale.ts';
import { writeServerRows } from '../apply/apply-change.ts';
import { readLocalWork } from '../apply/local-work.ts';
import { saveSyncedTransaction } from '../apply/synced-transaction.ts';
import { isReadPast } from '../pull/pull-run.ts';
import {
  announce,
  carriedColumns,
  currentStoreId,
  isOvertaken,
  leaveToPull,
  note,
  TAG,
  writeEvent,
} from './handling.ts';
import { followTransactionUpdate, inColumnNames } from './transaction-update.ts';

/**
 * A projection reports only how many changes it made and not where, so the whole list is announced
 * each time, even when a single table changed.
 */
const SALE_TABLES = [
  'transactions',
  'transaction_items',
  'orders',
  'order_items',
  'sales',
  'sale_items',
  'sale_returns',
];

/**
 * An update may set these columns of an order and no others. Whatever else the event carries, such
 * as totals or items, is dropped here and comes with the pull.
 */
const ORDER_COLUMNS = [
  'status',
  'fulfillment_status',
  'revenue_recognized',
  'payment_confirmed_at',
  'payment_method',
  'escrow_status',
  'payout_status',
  'expected_delivery_at',
  'delivered_at',
  'notes',
];

/**
 * `id` is never empty. `storeId` is null when the changes name no store, and each handler decides
 * whether the current store may stand in.
 */
interface SaleEvent {
  id: string;
  changes: JsonRecord;
  storeId: string | null;
  at: string;
}

/** A failure is left to the pull, as is a sale of which anything is unsent here. */
async function writeSaleEvent(
  name: string,
  event: JsonRecord,
  texts: { held: string; failed: string },
  write: (db: LocalDb, sale: SaleEvent) => Promise<readonly TableName[] | undefined>,
): Promise<void> {
  const [id, changes] = [firstText(event.id), asRecord(event.changes)];
  // The second test looks at `event.changes` itself, because `changes` has already been through
  // `asRecord`.
  if (!id || !event.changes) return;
  const storeId = firstText(changes.store_id, changes.storeId);
  // The event's own time comes first, then the row's, and this device's clock only when neither
  // was sent. Handlers stamp it on the rows as `updated_at`.
  const at = firstText(event.timestamp, changes.updatedAt, changes.updated_at) ?? nowIso();
  // A throw inside undoes all that the event wrote and ends as a warning, so the returned promise
  // still resolves and the pull can follow.
  await writeEvent(name, async (db) => {
    const isHeld = (await readLocalWork(db)).saleIds.has(id);
    if (isHeld) return leaveToPull(`Skipping socket ${texts.held}; local outbox still open`, { id });
    // Orders and sales are tested against `transactions` too, since the id is shared. Without
    // this, a late event could bring back a purchase that has been removed here.
    if (isReadPast(changes.updated_at) && !(await getRow('transactions', id, db)))
      return leaveToPull(`Skipping socket ${texts.held}; it is no more`, { id });
    return write(db, { id, changes, storeId, at });
  }).catch((error) => console.warn(`${TAG} ${texts.failed}`, error));
}

async function materializeMarketplaceSale(db: LocalDb, id: string, storeId: string | null, reason: string) {
  if (!storeId) return;
  try {
    // The savepoint limits a failure to the projection: the transaction or order that the caller
    // has just written stays and is committed.
    const changed = await withSavepoint(
      db,
      async (db) => (await legacyLocalToSales(db, storeId, id)) + (await reconcileOnlineSaleFulfillment(db)),
    );
    // Announced only after the commit, so that a screen which reads again finds the new rows. With
    // one change from the first call and none from the second, an order's reason is
    // `order:update:materialized`; with none from either it is `order:update`. Callers that end
    // here therefore return no tables of their own.
    afterCommit(db, () => announce(changed > 0 ? `${reason}:materialized` : reason, SALE_TABLES));
  } catch (error) {
    console.warn(`${TAG} Failed to materialize marketplace sale`, { id, storeId, error });
  }
}

/** An order or a sale may come ahead of its transaction. One that is there is left alone. */
async function ensureTransactionRowForOrder(db: LocalDb, row: JsonRecord): Promise<void> {
  // The row needs an id and a store. A row that is already there may hold the real payment, which
  // the guesses below must not replace.
  const id = firstText(row.id);
  if (!id || !row.store_id || (await getRow('transactions', id, db))) return;
  const total = row.total_cents ?? row.total_amount_cents ?? 0;
  const source = asRecord(row.source);
  // The fields after the spread win over those of the order or sale. An order with `total_cents`
  // 5000 and no subtotal gets 5000 as subtotal and as both totals. The version is replaced because
  // the one that came in counts changes of another table, and `isOvertaken` would measure later
  // transaction events against it.
  const transaction = {
    ...row,
    subtotal_cents: row.subtotal_cents ?? row.total_cents,
    total_cents: total,
    total_amount_cents: total,
    // The order's `user_id` is its buyer.
    cashier_id: firstText(row.cashier_id),
    payment_method: firstText(row.payment_method) ?? 'cod',
    payment_status:
      firstText(row.payment_status, row.buyer_payment_status) ?? (row.status === 'completed' ? 'completed' : 'pending'),
    metadata: row.metadata ?? { ...source, source },
    created_at: firstText(row.created_at, row.placed_at, row.updated_at),
    version: MADE_UP_VERSION,
  };
  await saveSyncedTransaction(transaction, asRecords(row.items), db);
}

export function onTransactionCreated(event: JsonRecord): Promise<void> {
  note('transaction:created', `id=${event.id}`);
  const texts = { held: 'transaction apply', failed: 'Failed to apply transaction from socket, will rely on pull:' };
  return writeSaleEvent('transaction:created', event, texts, async (db, { id, changes, storeId }) => {
    // With version 5 stored, an event of version 3 is skipped, while one of version 5 is written
    // again. An event without a version counts as Infinity and is never overtaken.
    if (isOvertaken(await getRow('transactions', id, db), changes.version, event.version)) return [];
    const items = asRecords(changes.items);
    // `id` and `store_id` stand after the spread, so they win over whatever the changes hold under
    // those names.
    await saveSyncedTransaction({ ...changes, id, store_id: storeId ?? (await currentStoreId()) }, items, db);
    await materializeMarketplaceSale(db, id, storeId, 'transaction:created');
    const itemCount = items.length;
    note('transaction:applied', `id=${id} items=${itemCount}`, { itemCount });
  });
}

export function onTransactionUpdated(event: JsonRecord): Promise<void> {
  note('transaction:updated', `id=${event.id} fields=${Object.keys(asRecord(event.changes))}`);
  const texts = { held: 'transaction update', failed: 'Failed to apply transaction update from socket:' };
  return writeSaleEvent('transaction:updated', event, texts, async (db, { id, changes, storeId, at }) => {
    // The stored row is read before the write for two reasons: its version shows whether the event
    // is late, and its metadata is the base into which the update is merged.
    const stored = await getRow('transactions', id, db);
    if (isOvertaken(stored, event.version)) return [];
    const fields = await followTransactionUpdate(db, { id, changes, at, metadata: stored?.metadata });
    // No fields means that nothing was written, so there is nothing to project into the sale.
    if (fields.length === 0) return [];
    await materializeMarketplaceSale(db, id, storeId ?? (await currentStoreId()), 'transaction:updated');
    note('transaction:updated:applied', `id=${id} fields=${fields.length}`, { fields });
  });
}

async function updateOrder(db: LocalDb, { id, changes, at }: SaleEvent, stored: Row<'orders'> | null): Promise<void> {
  const sent = inColumnNames(changes);
  const columns: Partial<Row<'orders'>> = carriedColumns('orders', ORDER_COLUMNS, sent);
  // The payment status has no place among the order's columns above. It goes to the transaction
  // with the same id.
  const payment = carriedColumns('transactions', ['payment_method', 'payment_status'], sent);
  // The event carries the whole order, which keeps the method that was chosen when somebody pays in another way.
  if (columns.payment_method === stored?.payment_method) delete payment.payment_method;
  const count = Object.keys(columns).length;
  // The transaction is written only along with the order: an event that sets none of the order's
  // columns changes neither.
  if (count > 0) {
    await updateRow('orders', id, { ...columns, updated_at: at }, db);
    if (Object.keys(payment).length > 0) await updateRow('transactions', id, { ...payment, updated_at: at }, db);
  }
  // The extra one is `updated_at`: two columns are noted as 3 fields, while none stays 0 because
  // `count &&` stops there.
  const fieldCount = count && count + 1;
  console.info(`${TAG} Applied partial order update from socket`, id);
  note('order:applied', `id=${id} fields=${fieldCount}`, { fieldCount });
}

async function createOrder(db: LocalDb, { id, changes, storeId }: SaleEvent): Promise<void> {
  // The row is written from `changes` alone, so the id must be in there; the event's own id is not
  // enough.
  if (changes.id && (storeId ?? changes.tenant_id)) await writeServerRows(db, 'orders', [changes]);
  else console.warn(`${TAG} Order payload missing store_id, skipping insert`, id);
  // This runs even if no order was inserted, and does nothing when the changes lack `store_id`.
  // The payment status is derived from the order's status and overrides any that was sent:
  // `completed` gives `completed`, everything else `pending`.
  await ensureTransactionRowForOrder(db, {
    ...changes,
    id,
    payment_status: changes.status === 'completed' ? 'completed' : 'pending',
    metadata: {
      fulfillmentStatus: firstText(changes.fulfillment_status, changes.fulfillmentStatus) ?? 'placed',
      source: changes.source ?? { platform: 'marketplace' },
    },
  });
  console.info(`${TAG} Inserted order from socket create`, id);
  note('order:inserted', `id=${id}`);
}

export function onOrderUpdate(event: JsonRecord): Promise<void> {
  note('order:update', `id=${event.id} status=${asRecord(event.changes).status}`);
  const texts = { held: 'order apply', failed: 'Failed to apply order from socket, will rely on pull:' };
  return writeSaleEvent('order:update', event, texts, async (db, order) => {
    const { id, changes, storeId } = order;
    const stored = await getRow('orders', id, db);
    if (isOvertaken(stored, event.version)) return [];
    // Items or a store id are taken as signs that the event carries the whole order and not just a
    // few changed fields.
    const isWhole = event.operation === 'create' || changes.items || changes.store_id;
    // A whole order that is already stored goes through the update. A second `create` for the same
    // id thus sets the columns listed above and inserts nothing.
    await (isWhole && !stored ? createOrder(db, order) : updateOrder(db, order, stored));
    await materializeMarketplaceSale(db, id, storeId ?? (await currentStoreId()), 'order:update');
  });
}

export function onSaleUpdate(event: JsonRecord): Promise<void> {
  note('sale:update', `id=${event.id}`);
  const texts = { held: 'sale apply', failed: 'Failed to apply sale from socket, will rely on pull:' };
  return writeSaleEvent('sale:update', event, texts, async (db, { id, changes, storeId, at }) => {
    // With `||`, a version of 0 counts as missing. No version in the changes and 4 on the event
    // gives 4; none in either gives 1.
    const version = firstNumber(changes.version) || firstNumber(event.version) || 1;
    const sale = { ...changes, id, store_id: storeId, version, updated_at: at };
    await writeServerRows(db, 'sales', [sale]);
    // `store_id` is null when the event named no store, and then no transaction is made up.
    await ensureTransactionRowForOrder(db, sale);
    // No savepoint here, unlike in `materializeMarketplaceSale`: if this throws, the sale and the
    // transaction are undone with it.
    await reconcileOnlineSaleFulfillment(db);
    console.info(`${TAG} Upserted sale from socket`, id);
    // Returned so that `writeEvent` announces them, since this handler does not go through
    // `materializeMarketplaceSale`.
    return ['sales', 'sale_items', 'transactions'];
  });
}
