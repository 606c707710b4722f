/*
 * Moves a cheque, or another payment that clears later, to its next status and carries the effects
 * through. Inside one transaction it checks the move, rewrites the ledger row, shifts the
 * customer's balance and queues the change for the cloud. A final status also settles the cheque's
 * allocations and refreshes the paid state of the sales they belong to.
 */
import { getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { UserError } from '#lib/user-error.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { customerHooks } from '../hooks.ts';
import { setAllocationsStatusForCreditTransaction } from '../ledger/allocation-status.ts';
import { moveBalance } from '../ledger/ledger.ts';
import {
  applyChequeStatus,
  type ChequeStatusActor,
  chequeBalanceDelta,
  type NextChequeStatus,
  parseChequeDetails,
  serializeChequeDetails,
} from './details.ts';
import { IS_TO_GIVE_BACK } from './queue.ts';

async function applyChequeAllocationStatus(
  cheque: Row<'credit_transactions'>,
  status: 'cleared' | 'bounced',
  db: LocalDb,
): Promise<void> {
  const { id, store_id, transaction_id } = cheque;
  // Clearing makes the shares count towards their sales, and bouncing takes them back.
  const shareStatus = status === 'cleared' ? 'applied' : 'reversed';
  const saleIds = await setAllocationsStatusForCreditTransaction(id, shareStatus, store_id, db);
  // A cheque taken at the till has no share: it names its sale itself.
  if (transaction_id) saleIds.push(transaction_id);
  if (saleIds.length > 0) await customerHooks.refreshSalePaidStateForAllocations(store_id, saleIds, db);
}

/** Cleared and bounced are final, so the cheque, the balance and the allocations change in one transaction. */
export function updateChequeStatus(
  chequeId: string,
  next: NextChequeStatus,
  actor?: ChequeStatusActor,
  db?: LocalDb,
): Promise<Row<'credit_transactions'>> {
  const write = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    const before = await getRow('credit_transactions', chequeId, db);
    // A deleted row, or one that is not of a kind that clears later, is answered as if it did not
    // exist.
    if (!before || before.deleted_at || clearingOf(before) === null) throw new UserError('Cheque not found');
    // Asked of the database because this state is never stored: applyChequeStatus would see an
    // ordinary pending cheque and let it through.
    const sql = `SELECT 1 FROM credit_transactions entry WHERE id = ? AND ${IS_TO_GIVE_BACK}`;
    if (await db.first(sql, [chequeId]))
      throw new UserError('The sale of this cheque was called off or returned. Give the cheque back.');

    const now = nowIso();
    // Throws on a move that is not allowed, before anything has been written.
    const details = applyChequeStatus(parseChequeDetails(before.cheque_details), next, now, actor);
    const changes = { cheque_details: serializeChequeDetails(details), updated_at: now };
    const after = { ...before, ...changes };
    await updateRow('credit_transactions', chequeId, changes, db);
    // Needs the row as it was and as it is now, since the balance moves by the difference between
    // the two.
    await moveBalance(after.customer_id, chequeBalanceDelta(before, after), now, db);
    // The local row keeps its details as JSON text, while the queued payload carries them as an
    // object.
    const payload = { ...after, cheque_details: details };
    await enqueue({ entityType: 'credit_transactions', entityId: chequeId, operation: 'update', payload }, db);
    // A deposit settles nothing yet, so the allocations wait for cleared or bounced.
    if (next !== 'deposited') await applyChequeAllocationStatus(after, next, db);
    requestSync(db);
    return after;
  };
  return withDbTransaction(write, {
    db,
    changed: ['customers', 'credit_transactions', 'payment_allocations', 'payment_balance_allocations'],
    reason: 'cheque-status',
    label: `updateChequeStatus:${chequeId}`,
  });
}
