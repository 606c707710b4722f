import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { getTransaction, SALE_TABLES } from './stored-sale.ts';
import { queueTransaction } from './upload.ts';

interface Assignment {
  cashier_id: string;
  updated_at: string;
}

const stageOnceAssigned = (stage: string | null): string =>
  !stage || stage === 'placed' || stage === 'pending' ? 'processing' : stage;

async function assignInTransactions(db: LocalDb, id: string, assignment: Assignment): Promise<void> {
  const sale = await getTransaction(id, db);
  if (!sale) return console.warn('[transactionService] assignTransaction: no local transaction to enqueue', id);
  const metadata = asRecord(sale.metadata);
  const stage = stageOnceAssigned(firstText(metadata.fulfillmentStatus, metadata.fulfillment_status));
  const changes = {
    ...assignment,
    metadata: JSON.stringify({
      ...metadata,
      fulfillmentStatus: stage,
      fulfillment_status: stage,
      assignedAt: assignment.updated_at,
      assignedTo: assignment.cashier_id,
    }),
  };
  await updateRow('transactions', id, changes, db);
  await queueTransaction(db, { ...sale, ...changes }, { operation: 'update' });
}

async function assignInSales(db: LocalDb, id: string, assignment: Assignment): Promise<void> {
  const stored = await getRow('sales', id, db);
  if (!stored) return console.warn('[transactionService] assignTransaction: no local sales row to enqueue', id);
  const { synced, ...sale } = stored;
  const changes = {
    ...assignment,
    fulfillment_status: stageOnceAssigned(sale.fulfillment_status),
  };
  // Do not raise the local version: a colleague's change would then look already applied, and be skipped.
  await updateRow('sales', id, { ...changes, synced: 0 }, db);
  const payload = { ...sale, ...changes, version: sale.version + 1 };
  const entry = { entityId: id, payload, clientTimestamp: assignment.updated_at };
  await enqueue({ ...entry, entityType: 'sales', operation: 'update', assertPolicy: false }, db);
  requestSync(db);
}

/** Hands an order to a member of staff; one that was still waiting is now being processed. */
export function assignTransaction(id: string, assigneeId: string, db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      await assertCanMutateOffline(db);
      const assignment = { cashier_id: assigneeId, updated_at: nowIso() };
      await assignInTransactions(db, id, assignment);
      await assignInSales(db, id, assignment);
    },
    { db, changed: SALE_TABLES, reason: 'assign-sale', label: `assignTransaction:${id}` },
  );
}
