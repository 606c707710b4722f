// Writes the shares of a payment. What clears later moves them on in `customers/ledger/allocation-status.ts`.
import { insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import type { CreditTransaction } from '#services/customers/types.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { type AllocationLine, isEarlierBalanceLineId, payingLines } from './lines.ts';
import { refreshSalePaidStateForAllocations } from './paid-state.ts';

/**
 * `sales` and `transactions` belong here because an applied share can change the paid state of its
 * order.
 */
export const SHARE_TABLES = ['payment_allocations', 'payment_balance_allocations', 'sales', 'transactions'] as const;

interface Split {
  storeId: string;
  customerId: string;
  paymentType: string;
  lines: readonly AllocationLine[];
  recordedBy?: string | null;
}

/** The caller has validated the lines. */
export async function insertPaymentAllocationRowsInTxn(
  db: LocalDb,
  split: Split & { creditTransactionId: string; createdAt: string },
): Promise<void> {
  // Writes a row and its upload for each paying line in the caller's transaction, so that neither
  // is kept without the other. Shares of a payment that clears later start as pending, others as
  // applied.
  for (const { saleId, amountCents } of payingLines(split.lines)) {
    const share = {
      id: newOutletId(split.storeId),
      customer_id: split.customerId,
      credit_transaction_id: split.creditTransactionId,
      amount_cents: amountCents,
      status: CLEARS_LATER.includes(split.paymentType) ? 'pending' : 'applied',
      recorded_by: split.recordedBy ?? null,
      created_at: split.createdAt,
      updated_at: split.createdAt,
      deleted_at: null,
      version: 1,
      ...(!isEarlierBalanceLineId(saleId) && { sale_id: saleId }),
    };
    // Only a line for an order has a `sale_id`. A payment of 100 split into 60 for an order and 40
    // for the earlier balance gives one row in each table.
    const entityType = share.sale_id ? 'payment_allocations' : 'payment_balance_allocations';
    await insertRow(entityType, { ...share, store_id: split.storeId }, db);
    // The local row names its outlet `store_id`, the upload `tenant_id`; the rest is the same.
    const payload = { ...share, tenant_id: split.storeId };
    await enqueue({ entityType, entityId: share.id, operation: 'create', payload }, db);
  }
}

/** Splits a payment that is on the ledger already. */
export function persistPaymentAllocations(
  split: { creditTransaction: CreditTransaction; recordedBy?: string | null; lines: readonly AllocationLine[] },
  db?: LocalDb,
): Promise<void> {
  // The shares take over the time of the ledger row, not that of the splitting.
  const { id, store_id: storeId, customer_id: customerId, type, created_at: createdAt } = split.creditTransaction;
  const { lines, recordedBy } = split;
  const write = async (db: LocalDb) => {
    const payment = { creditTransactionId: id, paymentType: type, createdAt };
    await insertPaymentAllocationRowsInTxn(db, { storeId, customerId, recordedBy, lines, ...payment });
    // May hold ids of earlier-balance lines too; the refresh drops those itself.
    const saleIds = payingLines(lines).map((line) => line.saleId);
    // Pending shares pay for nothing yet, so the orders keep their state. Applied ones are
    // refreshed in this same transaction, after their rows are in.
    if (!CLEARS_LATER.includes(type)) await refreshSalePaidStateForAllocations(storeId, saleIds, db);
    requestSync(db);
  };
  return withDbTransaction(write, { db, changed: SHARE_TABLES, reason: 'payment-allocations' });
}
