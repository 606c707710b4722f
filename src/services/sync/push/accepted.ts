// What follows on this device when the cloud has saved a row.

import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { withDbTransaction, withSavepoint } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { asRecord } from '#lib/values.ts';
import { payloadStoreId, queueRecordId, saleMirrorEntityIds } from '#services/outbox/entity.ts';
import { markAccepted } from '#services/outbox/marks.ts';
import { requeueIfAheadOfTheirTurn, trimOvertakenEdits } from '#services/outbox/overtaking.ts';
import { hasOpenOutbox, hasPending } from '#services/outbox/queries.ts';
import {
  adoptServerPaymentAllocationRow,
  adoptServerPaymentBalanceAllocationRow,
} from '#services/sales/allocations/repairs.ts';
import { notePackedOrder, notePaidTwice } from '#services/sales/fulfillment/orders/overtaken-orders.ts';
import { writeIsolatingFailures } from '../apply/isolate-failures.ts';
import { adoptCustomerAfterPush } from './adopt-customer.ts';
import { adoptServerStock, dateCounts, newestStockFigures, type StockFigure } from './adopt-stock.ts';
import { adoptServerCodShortSupplyRow } from './short-supply.ts';
import type { Answered } from './types.ts';

/**
 * Each name serves both as the entity type of an outbox row and, put straight into the SQL below,
 * as a local table, so it has to be valid as both.
 */
const FIELD_TABLES = ['agent_visits', 'agent_visit_activities', 'agent_duty_sessions'] as const;

export const SALE_CHANGES = ['sales', 'orders', 'order_cancellations'];

const ofType = (answers: Answered[], entityType: string) => answers.filter(({ row }) => row.entity_type === entityType);

const SHARE_ADOPTERS: Record<string, typeof adoptServerPaymentAllocationRow | undefined> = {
  payment_allocations: adoptServerPaymentAllocationRow,
  payment_balance_allocations: adoptServerPaymentBalanceAllocationRow,
};

/**
 * The device's own time stands in when the answer carries none.
 */
const savedAt = ({ result }: Answered) => result.server_timestamp ?? nowIso();

/** The cloud's order may have come already, and then brings no news that would say so. */
export async function markOrderSent({ row }: Answered, db: LocalDb): Promise<void> {
  const id = queueRecordId(row.entity_type, row.entity_id);
  // Payments hold the mark back too: a sale whose order is accepted stays unsynced while a
  // transaction under one of its ids is still open. An accepted transaction does not set the mark
  // here, because the check below asks for SALE_CHANGES alone.
  const changes = [...SALE_CHANGES, 'transactions'];
  const ids = saleMirrorEntityIds(id, payloadStoreId(asRecord(row.payload)));
  if (SALE_CHANGES.includes(row.entity_type) && !(await hasOpenOutbox(changes, ids, db)))
    await db.run('UPDATE sales SET synced = 1 WHERE id = ? AND synced = 0', [id]);
}

async function markLocalRecordsSynced(accepted: Answered[], db: LocalDb): Promise<void> {
  // Time first, then id, in the order of the placeholders in both updates below.
  const sales = ofType(accepted, 'transactions').map((answer) => [
    savedAt(answer),
    queueRecordId('transactions', answer.row.entity_id),
  ]);
  if (sales.length > 0) {
    await withDbTransaction(
      async (db) => {
        await db.runMany('UPDATE transactions SET synced = 1, upload_intent = 0, updated_at = ? WHERE id = ?', sales);
        // The sale shares the id of its transaction. One that is already synced keeps its
        // updated_at, while the transaction above is stamped each time.
        await db.runMany('UPDATE sales SET synced = 1, updated_at = ? WHERE id = ? AND synced = 0', sales);
      },
      { db, source: 'background-sync', reason: 'push-accepted' },
    );
  }
  for (const answer of accepted) await markOrderSent(answer, db);
  for (const table of FIELD_TABLES) {
    const ids = ofType(accepted, table).map(({ row }) => row.entity_id);
    if (ids.length > 0) await db.run(`UPDATE ${table} SET synced = 1 WHERE id IN ${SQL_LIST}`, [listOf(ids)]);
  }
}

/** Call after the refusals of the same push are recorded. An adoption that fails is logged and undoes nothing else. */
export async function recordAccepted(accepted: Answered[], db: LocalDb): Promise<void> {
  if (accepted.length === 0) return;
  // Comes before the steps below, which ask the outbox what is still open or pending for the same
  // records.
  await markAccepted(
    accepted.map((answer) => ({ id: answer.row.id, at: savedAt(answer), proof: answer.result.author_proof })),
    db,
  );
  await trimOvertakenEdits(
    accepted.map(({ row }) => row),
    db,
  );
  await requeueIfAheadOfTheirTurn(
    accepted.map(({ row }) => row.id),
    db,
  );
  await markLocalRecordsSynced(accepted, db);
  for (const { row, result } of ofType(accepted, 'sales')) {
    const { id, metadata } = asRecord(row.payload);
    // A server_row in the answer to an accepted sale is taken as the sign that the order was paid
    // elsewhere as well.
    if (result.server_row) notePaidTwice(String(id));
    if (asRecord(metadata).stockCapturedAt) await notePackedOrder(String(id), db);
  }
  // The stage of an order that another till has taken further is refused. What was taken off the shelf here is not.
  const packed = ofType(accepted, 'inventory').flatMap(({ row }) => {
    const { metadata, reference_id } = asRecord(row.payload);
    // Rows without a fulfillment source yield an empty list, which flatMap drops. Three stock rows
    // of one sale give its id three times, and the Set below notes the order once.
    return asRecord(metadata).fulfillment_source_type ? String(reference_id) : [];
  });
  for (const saleId of new Set(packed)) await notePackedOrder(saleId, db);
  for (const { row, result } of ofType(accepted, 'transactions')) {
    const sent = asRecord(asRecord(row.payload).transaction);
    // A short refund points to its sale through payment_ref, so the packed order is looked up by
    // that and not by the refund's own id. Any other transaction matters here only when the answer
    // has a server_row.
    if (isShortRefund(sent)) await notePackedOrder(String(sent.payment_ref), db, Boolean(result.server_row));
    else if (result.server_row) notePaidTwice(String(sent.id));
  }

  // The savepoint takes back the half-done writes of one adoption, and attempt logs the error, so
  // the loops below go on with the next row. The steps above have no such cover: an error there
  // ends recordAccepted.
  const adopt = (what: string, work: (db: LocalDb) => Promise<unknown>) =>
    attempt(`[backgroundSync] Failed to adopt ${what} after push`, () => withSavepoint(db, work));
  await dateCounts(accepted, db);
  const adoptStock = (figures: readonly StockFigure[]) => withSavepoint(db, (db) => adoptServerStock(figures, db));
  // Failures come back as a list instead of being thrown. Since adoptServerStock writes all of its
  // figures or none, a failed group leaves nothing half written.
  for (const { error } of await writeIsolatingFailures(newestStockFigures(accepted), adoptStock))
    console.warn('[backgroundSync] Failed to adopt server inventory after push', error);
  for (const answer of ofType(accepted, 'customers'))
    await adopt('customer', (db) => adoptCustomerAfterPush(answer, db));
  for (const { row, result } of accepted) {
    const [adoptShare, server] = [SHARE_ADOPTERS[row.entity_type], result.server_row];
    // A later change of the share that is still to go up would be undone by this older answer.
    if (!adoptShare || !server || (await hasPending(row.entity_type, row.entity_id, db))) continue;
    await adopt('allocation', (db) => adoptShare(server, db));
  }
  for (const { result } of ofType(accepted, 'credit_transactions')) {
    if (result.server_row) await adopt('short supply', (db) => adoptServerCodShortSupplyRow(result.server_row, db));
  }
}
