// What becomes of a share that the cloud refuses or corrects, or that a reviewer decides. The payment itself is never
// touched: money whose share stops counting stays on the customer's account.
import { deleteRow, getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { wholeCents } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import { firstNumber, firstText, type JsonRecord, omit, statusWord } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { refreshSalePaidStateForAllocations } from './paid-state.ts';

/**
 * What came back with a refusal: the operation that was refused and, where the cloud has one, its
 * own row.
 */
interface Refused {
  operation?: string;
  serverRow?: JsonRecord | null;
}

interface Share {
  id: string;
  store_id: string;
  status: string;
  amount_cents: number;
}

const FOR_SALE_SHARE = { changed: ['payment_allocations', 'sales'] } as const;

/**
 * A function, so that each reversal gets the time at which it happens and not that of loading the
 * module.
 */
const REVERSED = () => ({ status: 'reversed', updated_at: nowIso() });

/** The cloud's figures for the share, or null when its row is another outlet's. */
function serverFigures(local: Share, server: JsonRecord) {
  // A server row that names no outlet is taken to belong to the share's own.
  if ((firstText(server.tenant_id, server.store_id) ?? local.store_id) !== local.store_id) return null;
  const status = statusWord(server.status, local.status);
  const amount_cents = wholeCents(firstNumber(server.amount_cents) ?? local.amount_cents);
  return {
    differs: status !== local.status || amount_cents !== local.amount_cents,
    changes: { status, amount_cents, updated_at: firstText(server.updated_at) ?? nowIso() },
  };
}

/**
 * Only corrects a share that exists here; an unknown id or another outlet's row changes nothing.
 * The sale is refreshed even when the figures agree, as its state may still lag behind them.
 */
export async function adoptServerPaymentAllocationRow(server: JsonRecord, db?: LocalDb): Promise<void> {
  const id = firstText(server.id);
  if (!id) return;
  const write = async (db: LocalDb) => {
    const local = await getRow('payment_allocations', id, db);
    const figures = local && serverFigures(local, server);
    if (!local || !figures) return;
    if (figures.differs) await updateRow('payment_allocations', id, figures.changes, db);
    await refreshSalePaidStateForAllocations(local.store_id, [local.sale_id], db);
    // Comes after the refresh, which may have just written a mark. With the mark gone, later
    // refreshes leave a sale that counts as paid as it is.
    if (figures.changes.status === 'applied') await deleteRow('sale_allocation_paid_marks', local.sale_id, db);
  };
  await withDbTransaction(write, {
    ...FOR_SALE_SHARE,
    db,
    source: 'background-sync',
    reason: 'allocation-server-row',
    label: `adoptServerAllocation:${id}`,
  });
}

/**
 * These shares belong to no order, so no sale is refreshed. If status and amount agree, nothing is
 * written, not even a newer version.
 */
export async function adoptServerPaymentBalanceAllocationRow(server: JsonRecord, db?: LocalDb): Promise<void> {
  const id = firstText(server.id);
  if (!id) return;
  const write = async (db: LocalDb) => {
    const local = await getRow('payment_balance_allocations', id, db);
    const figures = local && serverFigures(local, server);
    if (!local || !figures?.differs) return;
    // A server row without a version keeps the local one.
    const version = Math.round(firstNumber(server.version) ?? local.version);
    // The table is named as changed only here, past the check above, so a row that agrees reports
    // no change.
    await withDbTransaction((db) => updateRow('payment_balance_allocations', id, { ...figures.changes, version }, db), {
      db,
      changed: ['payment_balance_allocations'],
      source: 'background-sync',
      reason: 'balance-allocation-server-row',
    });
  };
  await withDbTransaction(write, { db, label: `adoptServerBalanceAllocation:${id}` });
}

/** Queues nothing: the cloud never took the row, or the review has rewritten its upload. */
async function reverseShare(id: string, db: LocalDb): Promise<void> {
  const share = await getRow('payment_allocations', id, db);
  if (!share) return;
  // A share that is reversed already keeps its time, but its sale is refreshed all the same.
  if (statusWord(share.status) !== 'reversed') await updateRow('payment_allocations', id, REVERSED(), db);
  await refreshSalePaidStateForAllocations(share.store_id, [share.sale_id], db);
}

/**
 * So that everybody sees what became of the payment, and which order its card was asked for: without that, other tills
 * would look for the money in the drawer. They may also have heard of the share before the cloud was set back.
 */
async function tellOfReversed(
  entityType: 'payment_allocations' | 'use_credit_allocations',
  share: Row<'payment_allocations' | 'use_credit_allocations'>,
  db: LocalDb,
): Promise<void> {
  // Looks at the row as it was before the reversal, so callers must read it first. Read
  // afterwards, it would say reversed and nothing would be queued.
  if (statusWord(share.status) === 'reversed') return;
  // The upload calls the outlet `tenant_id` where the local row has `store_id`. The reversed
  // status is spread last, so it wins over the old one in `share`.
  const { id: entityId, store_id: tenant_id, recorded_by } = share;
  await enqueue(
    {
      entityType,
      entityId,
      operation: 'create',
      payload: { ...omit(share, ['store_id']), tenant_id, ...REVERSED() },
      createdByUserId: recorded_by ?? undefined,
      assertPolicy: false,
    },
    db,
  );
}

/**
 * If the cloud sent its own row, that one is adopted. Otherwise the share is reversed here and the
 * reversal queued, both in one transaction.
 */
export async function reconcilePaymentAllocationAfterPushReject(id: string, refused: Refused = {}): Promise<void> {
  if (refused.serverRow?.id) {
    await adoptServerPaymentAllocationRow(refused.serverRow);
    return requestSync();
  }
  const write = async (db: LocalDb) => {
    const share = await getRow('payment_allocations', id, db);
    // After a refused update the share stands as it is, and only a sync is asked for. A deleted
    // share is not brought back as a reversed one.
    if (refused.operation !== 'update' && share && !share.deleted_at) {
      await reverseShare(id, db);
      // `share` is still the row read before `reverseShare`, which is what `tellOfReversed` needs.
      await tellOfReversed('payment_allocations', share, db);
    }
    requestSync(db);
  };
  await withDbTransaction(write, {
    changed: ['payment_allocations', 'sales', 'customers'],
    source: 'background-sync',
    reason: 'allocation_push_rejected',
    label: `reconcileAllocationReject:${id}`,
  });
}

/** The order has been paid at another till: the store credit is still the customer's. */
export async function reconcileUseCreditAfterPushReject(id: string): Promise<void> {
  const write = async (db: LocalDb) => {
    const share = await getRow('use_credit_allocations', id, db);
    if (!share) return;
    // Must come before the refresh, which reads the sale's account anew and would otherwise still
    // find the credit as it was.
    await updateRow('use_credit_allocations', id, REVERSED(), db);
    await tellOfReversed('use_credit_allocations', share, db);
    await refreshSalePaidStateForAllocations(share.store_id, [share.sale_id], db);
    requestSync(db);
  };
  await withDbTransaction(write, {
    changed: ['use_credit_allocations', 'sales', 'transactions'],
    source: 'background-sync',
    reason: 'allocation_push_rejected',
  });
}

/**
 * A refused update or delete leaves the local row alone. Only a refused create reverses it, and no
 * sale needs a refresh.
 */
export async function reconcilePaymentBalanceAllocationAfterPushReject(id: string, refused: Refused = {}) {
  if (refused.serverRow?.id) return adoptServerPaymentBalanceAllocationRow(refused.serverRow);
  if (refused.operation === 'update' || refused.operation === 'delete') return requestSync();
  // The test on the status makes a second refusal of the same share change nothing, its time
  // included.
  const sql = `UPDATE payment_balance_allocations SET status = 'reversed', updated_at = ?
    WHERE id = ? AND deleted_at IS NULL AND lower(status) <> 'reversed'`;
  await withDbTransaction((db) => db.run(sql, [nowIso(), id]), {
    changed: ['payment_balance_allocations', 'customers'],
    source: 'background-sync',
    reason: 'balance_allocation_push_rejected',
  });
}

/**
 * The share is read before it is deleted, because the refresh needs its outlet and sale. It runs
 * after the deletion, so the share no longer counts.
 */
export function discardLocalPaymentAllocationForServerWins(id: string): Promise<void> {
  const write = async (db: LocalDb) => {
    const share = await getRow('payment_allocations', id, db);
    await deleteRow('payment_allocations', id, db);
    if (share) await refreshSalePaidStateForAllocations(share.store_id, [share.sale_id], db);
  };
  return withDbTransaction(write, {
    ...FOR_SALE_SHARE,
    reason: 'allocation-server-wins',
    label: `discardAllocation:${id}`,
  });
}

/**
 * Writes neither a ledger row nor a balance: a share of 40 stops counting for its order, and the
 * payment of 40 stays as booked.
 */
export const keepLocalAllocationAsCustomerCredit = (id: string): Promise<void> =>
  withDbTransaction((db) => reverseShare(id, db), {
    ...FOR_SALE_SHARE,
    reason: 'allocation-kept-as-credit',
    label: `keepAllocationAsCredit:${id}`,
  });
