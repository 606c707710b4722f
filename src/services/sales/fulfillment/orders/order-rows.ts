// An order stands in up to three rows with one id. They are read, changed and uploaded together.
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { inOneGo } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { isSaleCalledOff } from '#lib/trade/orders/called-off.ts';
import {
  type FulfillmentStage,
  HANDED_OVER,
  laterFulfillmentStatus,
  parseStage,
} from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstText, type JsonRecord, snakeCase, statusWord } from '#lib/values.ts';
import { enqueueEdit } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';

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
  return statusWord(laterFulfillmentStatus(own, order?.fulfillment_status));
}

/** A sale that was handed over at the till has no way left to go. */
export const stageOfStatus = (status: string | null | undefined): FulfillmentStage =>
  HANDED_OVER.includes(status) ? 'delivered' : parseStage(status);

export const stageOf = (rows: OrderRows): FulfillmentStage => stageOfStatus(statusOf(rows));

export const isCalledOff = (rows: OrderRows): boolean =>
  isSaleCalledOff({
    lifecycle_status: rows.sale?.lifecycle_status,
    fulfillment_status: statusOf(rows),
    payment_status: rows.transaction?.payment_status,
  });

/** `{ deliveredAt }` as `{ deliveredAt, delivered_at }`: readers of a sale take either. */
export function inBothStyles(fields: JsonRecord): JsonRecord {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined);
  const snake = given.map(([key, value]) => [snakeCase(key), value]);
  return Object.fromEntries([...given, ...snake]);
}

const merged = (stored: unknown, details: JsonRecord = {}): string =>
  JSON.stringify({ ...asRecord(stored), ...details });

async function queueChange(db: LocalDb, { sale, transaction, order }: OrderRows, change: OrderChange) {
  const { at, details = {} } = change;
  const options = { clientTimestamp: at, assertPolicy: false };
  const metadata = Object.keys(details).length > 0 ? details : undefined;
  if (order && change.order) {
    await enqueueEdit('orders', order, { ...change.order, metadata, updated_at: at }, db, options);
  } else {
    // A sale that has no row of its own yet is known by its transaction.
    const stored = sale ?? (transaction as unknown as Row<'sales'>);
    await enqueueEdit('sales', stored, { ...change.sale, source: metadata, metadata, updated_at: at }, db, options);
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
