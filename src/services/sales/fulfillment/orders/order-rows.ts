// An order stands in up to three rows with one id. They are read, changed and uploaded together.
import { getRow, updateRow } from '#db/rows.ts';
import { coerceRow } from '#db/schema/coerce.ts';
import type { Row } from '#db/schema/index.ts';
import { inOneGo } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { CALLED_OFF_MESSAGE, isSaleCalledOff } from '#lib/trade/orders/called-off.ts';
import {
  type FulfillmentStage,
  familiarStage,
  HANDED_OVER,
  latestStatus,
} from '#lib/trade/orders/fulfillment-stage.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText, type JsonRecord, omit, snakeCase, statusWord } from '#lib/values.ts';
import { DETAILS_BEFORE, LOCAL_BEFORE } from '#services/outbox/edit-payload.ts';
import { enqueueEdit } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { lifecycleOfStage } from '../../projection/stages.ts';

export const ORDER_TABLES = ['transactions', 'sales', 'orders'] as const;

export interface OrderRows {
  id: string;
  sale: Row<'sales'> | null;
  transaction: Row<'transactions'> | null;
  order: Row<'orders'> | null;
}

export interface OrderChange {
  at: string;
  /** Merged into the transaction's metadata and the sale's source. */
  details?: JsonRecord;
  sale?: Partial<Row<'sales'>>;
  order?: Partial<Row<'orders'>>;
  /** What the form that makes it showed before. */
  opened?: Partial<Row<'sales'>>;
  /** False when the cloud has the change already. */
  upload: boolean;
}

export async function readOrderRows(id: string, db?: LocalDb): Promise<OrderRows> {
  const [sale, transaction, order] = await Promise.all([
    getRow('sales', id, db),
    getRow('transactions', id, db),
    getRow('orders', id, db),
  ]);
  return { id, sale, transaction, order };
}

/** The cloud's `source` is brief, so what only the transaction says is read too. */
export function detailsOf({ sale, transaction }: OrderRows): JsonRecord {
  const metadata = asRecord(transaction?.metadata);
  return { ...asRecord(metadata.source), ...metadata, ...asRecord(sale?.source) };
}

function statusOf({ sale, transaction, order }: OrderRows): string {
  const metadata = asRecord(transaction?.metadata);
  const own = firstText(sale?.fulfillment_status, metadata.fulfillmentStatus, metadata.fulfillment_status);
  return statusWord(latestStatus(own, order?.fulfillment_status));
}

/** A sale that was handed over at the till has no way left to go. Null where only a later version knows how to go on. */
export const stageOfStatus = (status: string | null | undefined): FulfillmentStage | null =>
  HANDED_OVER.includes(status) ? 'delivered' : familiarStage(status);

export const stageOf = (rows: OrderRows): FulfillmentStage | null => stageOfStatus(statusOf(rows));

export const isCalledOff = (rows: OrderRows): boolean =>
  isSaleCalledOff({
    lifecycle_status: rows.sale?.lifecycle_status,
    fulfillment_status: statusOf(rows),
    payment_status: rows.transaction?.payment_status,
  });

export function assertStands(rows: OrderRows): void {
  if (isCalledOff(rows)) throw new UserError(CALLED_OFF_MESSAGE);
}

/** `{ deliveredAt }` as `{ deliveredAt, delivered_at }`: readers of a sale take either. */
export function inBothStyles(fields: JsonRecord): JsonRecord {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined);
  const snake = given.map(([key, value]) => [snakeCase(key), value]);
  return Object.fromEntries([...given, ...snake]);
}

const merged = (stored: unknown, details: JsonRecord = {}): string =>
  JSON.stringify({ ...asRecord(stored), ...details });

async function queueChange(db: LocalDb, rows: OrderRows, change: OrderChange) {
  const { sale, transaction, order } = rows;
  const { at, details = {}, opened } = change;
  const options = { clientTimestamp: at, assertPolicy: false, opened };
  const metadata = Object.keys(details).length > 0 ? details : undefined;
  const known = detailsOf(rows);
  const before = Object.fromEntries(Object.keys(details).map((key) => [key, known[key] ?? null]));
  const common = { metadata, [DETAILS_BEFORE]: metadata && before, updated_at: at };
  if (order && change.order) {
    await enqueueEdit('orders', order, { ...change.order, ...common }, db, options);
  } else {
    // A sale that has no row of its own yet is known by its transaction.
    const stored = sale ?? (transaction as unknown as Row<'sales'>);
    await enqueueEdit('sales', stored, { ...change.sale, source: metadata, ...common }, db, options);
  }
  requestSync(db);
}

/** The caller holds the transaction, has read `rows` in it, and has made sure that the device may write. */
export async function writeOrderChange(db: LocalDb, rows: OrderRows, change: OrderChange): Promise<void> {
  const { id, sale, transaction, order } = rows;
  const { details, upload, at: updated_at } = change;
  const writes: Promise<unknown>[] = [];
  if (transaction)
    writes.push(updateRow('transactions', id, { metadata: merged(transaction.metadata, details), updated_at }, db));
  if (sale) {
    const source = merged(sale.source, details);
    writes.push(updateRow('sales', id, { ...change.sale, source, updated_at, synced: upload ? 0 : undefined }, db));
  }
  if (order && change.order)
    writes.push(
      updateRow('orders', id, { ...change.order, metadata: merged(order.metadata, details), updated_at }, db),
    );
  if (upload) writes.push(queueChange(db, rows, change));
  await inOneGo(...writes);
}

/** Goods or money have moved with these, so the change that names them can't be taken back. */
const SETTLED_WITH = ['shortPick', 'card_paid_cents'];

/** The goods that were packed have left the stock, whatever becomes of the stage. */
const STOCK_STAMP = ['stockCapturedAt', 'stock_captured_at'];

export const isSettledWith = (change: JsonRecord): boolean =>
  SETTLED_WITH.some((name) => name in asRecord(change.metadata));

/** Whether it says what stood there before, as earlier versions did not. */
export const canTakeBack = (change: JsonRecord): boolean => DETAILS_BEFORE in change && !isSettledWith(change);

/** The order stands here again as before this change, of which online never hears. */
export async function takeBackOrderChange(db: LocalDb, id: string, change: JsonRecord): Promise<void> {
  const { sale, transaction, order } = await readOrderRows(id, db);
  const details = omit(asRecord(change[DETAILS_BEFORE]), STOCK_STAMP);
  const without = (stored: unknown) =>
    JSON.stringify(
      omit(
        { ...asRecord(stored), ...details },
        Object.keys(details).filter((key) => details[key] === null),
      ),
    );
  const before = asRecord(change[LOCAL_BEFORE]);
  const lifecycle_status = lifecycleOfStage(firstText(before.fulfillment_status)) ?? undefined;
  const { cashier_id } = coerceRow('transactions', before);
  if (sale) {
    const columns = { lifecycle_status, ...coerceRow('sales', before), source: without(sale.source), synced: 1 };
    await updateRow('sales', id, columns, db);
  }
  if (order) await updateRow('orders', id, { ...coerceRow('orders', before), metadata: without(order.metadata) }, db);
  if (transaction) await updateRow('transactions', id, { cashier_id, metadata: without(transaction.metadata) }, db);
}
