// A sale goes to the cloud whole, in one shape, whether it is new, sent again, voided or reassigned.
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { hasPending } from '#services/outbox/queries.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { OutboxEntry } from '#services/outbox/types.ts';
import { getTransaction, type TransactionWithItems } from './stored-sale.ts';
import type { TransactionOutboxPayload } from './types.ts';

/**
 * `requeueTransaction` looks for a waiting entry by this string, and `queueTransactionChange`
 * builds the same one. If the forms differed, a sale could be queued twice.
 */
const entityIdOf = (sale: TransactionWithItems): string => `${sale.store_id}:${sale.id}`;

export function toTransactionItemPayloads(lines: readonly Row<'transaction_items'>[]): JsonRecord[] {
  // The columns named here stay behind, and the rest of the line is sent. A line without a product
  // sends its own id as `product_id`, and quantities that are missing fall back on `quantity`.
  return lines.map(({ transaction_id, version, created_at, updated_at, deleted_at, ...line }) => {
    const metadata = line.metadata ? asRecord(line.metadata) : null;
    return {
      ...line,
      product_id: line.product_id ?? line.id,
      selected_quantity: line.selected_quantity ?? line.quantity,
      base_quantity: line.base_quantity ?? line.quantity,
      metadata,
      sku: metadata?.sku,
      barcode: metadata?.barcode,
    };
  });
}

type Upload = Pick<OutboxEntry, 'operation'> & { idempotencyKey?: string; begunAt?: string | null };

/** The caller has made sure that the device may write. */
export function transactionEntry(
  sale: TransactionWithItems,
  { operation, idempotencyKey, begunAt }: Upload,
): OutboxEntry {
  // `synced` and `upload_intent` only track the upload on this device, so they are not sent.
  const { items, synced, upload_intent, ...transaction } = sale;
  const payload: TransactionOutboxPayload = {
    type: 'transaction',
    idempotency_key: idempotencyKey,
    begun_at: begunAt ?? undefined,
    transaction: { ...transaction, metadata: asRecord(transaction.metadata) },
    items: toTransactionItemPayloads(items),
    adjustments: [],
  };
  const entityId = entityIdOf(sale);
  return {
    entityType: 'transactions',
    entityId,
    operation,
    payload,
    clientTimestamp: sale.updated_at,
    assertPolicy: false,
  };
}

/**
 * The entry is written on the caller's `db`, so inside a transaction it is saved or rolled back
 * with the sale.
 */
export async function queueTransaction(db: LocalDb, sale: TransactionWithItems, upload: Upload): Promise<void> {
  await enqueue(transactionEntry(sale, upload), db);
  requestSync(db);
}

/** Queues a change of a sale that is booked. What is not named stays as colleagues have left it. */
export async function queueTransactionChange(
  db: LocalDb,
  { id, store_id, version, ...before }: Row<'transactions'>,
  changes: Partial<Row<'transactions'>>,
): Promise<void> {
  // A change that names no time keeps the time of the row.
  const { updated_at = before.updated_at } = changes;
  // A change of `notes` alone sends `id`, `store_id`, `notes` and `updated_at`.
  const transaction = { id, store_id, ...changes, updated_at };
  // `base_version` is the version of the row that was passed in, so pass it as it was read, before
  // the change. The lines are not part of such a change, hence the empty `items`.
  const payload = { type: 'transaction', transaction, items: [], adjustments: [], base_version: version };
  const entry = { entityType: 'transactions', entityId: `${store_id}:${id}`, operation: 'update', payload } as const;
  await enqueue({ ...entry, clientTimestamp: updated_at, assertPolicy: false }, db);
  requestSync(db);
}

/** For a sale whose outbox entry was lost. False only when there is no such sale. */
export function requeueTransaction(id: string): Promise<boolean> {
  const log = (text: string) => console.info(`[transactionService] ${text}`, id);
  // The checks and the queueing share one transaction, so a repeated call sees the entry that an
  // earlier one wrote.
  return withDbTransaction(
    async (db) => {
      const sale = await getTransaction(id, db);
      if (!sale) {
        log('requeueTransaction: Transaction not found');
      } else if (sale.synced) {
        log('requeueTransaction: Transaction already synced');
      } else if (await hasPending('transactions', entityIdOf(sale), db)) {
        log('requeueTransaction: Transaction already in queue');
      } else {
        log('Re-queueing zombie transaction:');
        // The key has to be that of the first upload: if the cloud did receive the sale, it gives
        // its first answer again instead of booking a second one. The id stands in when the
        // `sales` row or its key is absent, and `salesRow` uses the same value.
        const idempotencyKey = (await getRow('sales', id, db))?.idempotency_key ?? id;
        await queueTransaction(db, sale, { operation: 'create', idempotencyKey });
      }
      // Also true when nothing was queued, because the sale was already uploaded or is still
      // waiting.
      return sale !== null;
    },
    { label: `requeueTransaction:${id}` },
  );
}
