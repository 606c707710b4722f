// A transaction was paid or moved on elsewhere: the same goes into its sale and its order.
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { parseTimeMs } from '#lib/time.ts';
import { HELD_IN_ESCROW, normalizePaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { PAYMENT_STATUS_WORDS } from '#lib/trade/money/payment-status.ts';
import { UNDONE } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstText, type JsonRecord, snakeCase, statusWord } from '#lib/values.ts';
import { lifecycleOfStage } from '#services/sales/projection/stages.ts';
import { isSalesNativeOplogCapable } from '#services/sales/sync-capabilities.ts';
import { carriedColumns } from './handling.ts';

/**
 * Copied into the order once a transaction event tells of revenue or of a confirmed payment.
 */
const ORDER_PAYMENT = [
  'revenue_recognized',
  'payment_confirmed_at',
  'payment_method',
  'escrow_status',
  'payout_status',
];

/** These events spell their fields either way. */
export function inColumnNames(changes: JsonRecord): JsonRecord {
  const columns: JsonRecord = {};
  for (const [key, value] of Object.entries(changes)) {
    const column = snakeCase(key);
    // The first spelling that has a value wins, and a null gives way to a later one.
    // `payment_status: null` followed by `paymentStatus: 'paid'` ends as `paid`; had the first
    // been `pending`, it would stay `pending`.
    if (value !== undefined) columns[column] ??= value;
  }
  return columns;
}

function isInEscrow(sent: JsonRecord): boolean {
  const [funds, escrow] = [statusWord(sent.store_funds_status), statusWord(sent.escrow_status)];
  // Word that the funds have arrived or left escrow overrules everything below, above all the
  // payment method, which only tells how such payments usually go.
  if (funds === 'received' || ['released', 'paid_out', 'refunded'].includes(escrow)) return false;
  return (
    ['in_escrow', 'held_in_escrow'].includes(funds) ||
    ['held_in_escrow', 'held'].includes(escrow) ||
    HELD_IN_ESCROW.includes(normalizePaymentMethod(firstText(sent.payment_method)))
  );
}

function paidColumns(sale: Row<'sales'>, sent: JsonRecord, at: string): Partial<Row<'sales'>> {
  const isPaid = PAYMENT_STATUS_WORDS.completed.includes(statusWord(sent.payment_status));
  // A cheque completes its transaction and leaves the sale unpaid: the funds then stand where they stood.
  if (!isPaid || sale.store_funds_status === sent.store_funds_status) return {};
  // The sale counts as paid in full: a total of 5000 gives 5000 paid, whatever amount stood there.
  // Times that are already set are kept, so a repeated event does not move them.
  return {
    buyer_payment_status: 'paid',
    amount_paid_cents: sale.total_cents,
    buyer_paid_at: sale.buyer_paid_at ?? at,
    ...(isInEscrow(sent)
      ? { store_funds_status: 'in_escrow' }
      : { store_funds_status: 'received', store_funds_received_at: sale.store_funds_received_at ?? at }),
    ...(DELIVERED.includes(sale.fulfillment_status) && { lifecycle_status: 'completed' }),
  };
}

function stageColumns(sale: Row<'sales'>, stage: string | null): Partial<Row<'sales'>> {
  // An empty result tells `followInSale` that there is nothing to write. Without it, the same
  // stage sent again would still stamp the sale with a new time.
  if (!stage || stage === sale.fulfillment_status) return {};
  return { fulfillment_status: stage, lifecycle_status: lifecycleOfStage(stage) ?? undefined };
}

/** These are guesses at the cloud's sale. They never replace it, since the feed does not write a version twice. */
async function followInSale(db: LocalDb, id: string, sent: JsonRecord, at: string): Promise<void> {
  const sale = await getRow('sales', id, db);
  // A sale that was called off is not revived by a late payment or stage.
  if (!sale || UNDONE.includes(sale.lifecycle_status)) return;
  // Only an explicit `local_backfill: true` marks a sale as made here; one without a source counts
  // as the cloud's.
  const isTheClouds = asRecord(sale.source).local_backfill !== true;
  // A sale of 10:05 is up to date for an event of 10:00. A time that cannot be read makes the sale
  // count as behind: 0 on its side, Infinity on the event's.
  const isUpToDate = (parseTimeMs(sale.updated_at) ?? 0) >= (parseTimeMs(at) ?? Infinity);
  // A sale made here passes whatever its time. The cloud's own is touched only when it is behind
  // and the sales feed is not in use.
  if (isTheClouds && (isUpToDate || isSalesNativeOplogCapable())) return;
  // The stage is spread last, so its lifecycle wins when a payment sets one as well.
  const columns = { ...paidColumns(sale, sent, at), ...stageColumns(sale, firstText(sent.fulfillment_status)) };
  if (Object.keys(columns).length > 0) await updateRow('sales', id, { ...columns, updated_at: at }, db);
}

/** Returns the columns of the transaction that it set; without any, nothing is written. */
export async function followTransactionUpdate(
  db: LocalDb,
  { id, changes, at, metadata }: { id: string; changes: JsonRecord; at: string; metadata: unknown },
): Promise<string[]> {
  const sent = inColumnNames(changes);
  // The plain `status` counts as the payment's only when neither spelling of `payment_status`
  // brought a value.
  sent.payment_status ??= changes.status;
  // Not the payment's reference: the order keeps the number that its receipt has.
  const columns = carriedColumns('transactions', ['payment_status', 'payment_method'], sent);
  const { fulfillmentStatus, expectedDeliveryAt, deliveredAt, orderStatus } = changes;
  if ([fulfillmentStatus, expectedDeliveryAt, orderStatus].some((field) => field !== undefined)) {
    const news = Object.entries({ fulfillmentStatus, expectedDeliveryAt, deliveredAt });
    const carried = Object.fromEntries(news.filter(([, value]) => value !== undefined));
    // The column is replaced as a whole, so the stored metadata is spread first. Stored `source`
    // and a stage of `placed`, with `shipped` sent, become the same `source` with `shipped`.
    columns.metadata = JSON.stringify({ ...asRecord(metadata), ...carried });
  }
  // This comes before all three writes, so an event that changes nothing in the transaction leaves
  // its sale and order alone too.
  if (Object.keys(columns).length === 0) return [];

  await updateRow('transactions', id, { ...columns, updated_at: at }, db);
  await followInSale(db, id, sent, at);
  if (changes.revenueRecognized !== undefined || changes.paymentConfirmedAt !== undefined) {
    await updateRow('orders', id, { ...carriedColumns('orders', ORDER_PAYMENT, sent), updated_at: at }, db);
  }
  // A payment status alone returns two names, which the caller logs as 2 fields. An empty list can
  // therefore only mean that nothing was written.
  return [...Object.keys(columns), 'updated_at'];
}
