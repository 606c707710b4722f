// Handing orders to somebody, which puts them in a pick batch.
import { counted } from '#lib/quantity.ts';
import { firstText } from '#lib/values.ts';
import { showAlert, showInfo } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { isOnline } from '#platform/network.ts';
import { showInfoToast, showSuccessToast } from '#platform/toast.ts';
import { getSaleSyncState } from '#services/sales/fulfillment/stages/batch-rows.ts';
import { createFulfillmentBatch, reassignBatch } from '#services/sales/fulfillment/stages/batches.ts';
import { uniqueBatchIds } from '#services/sales/fulfillment/stages/bulk-actions.ts';
import { canAssignOrdersToOtherStaff } from '#services/sales/order-queue-scope.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { assignTransaction } from '#services/sales/transactions/assign-sale.ts';
import { warehouseHref } from '../packing/batch-words.ts';
import type { OrderViewer } from '../use-order-viewer.ts';

export interface Assignment {
  /** "single" is for the open order, the others for the ticked ones. */
  mode: 'single' | 'batch' | 'reassign';
  orders: readonly SalesRecord[];
}

export interface Assignee {
  userId: string;
  displayName: string;
  username: string;
}

export const assigneeName = (member: Assignee): string =>
  firstText(member.displayName, member.username) ?? 'staff member';

/**
 * Typed as the literal false, so a check can return it directly or join it with || and tell the
 * user in the same step.
 */
function refuse(title: string, message: string): false {
  showInfo(title, message);
  return false;
}

/** Says why not, where the orders can't go into one batch now. */
export async function mayBatch(storeId: string, orders: readonly SalesRecord[]): Promise<boolean> {
  const state = await getSaleSyncState(
    storeId,
    orders.map(({ id }) => id),
  );
  // The connection is asked about only when all orders are uploaded. A selection wholly on this
  // device passes offline as well.
  if (state === 'all_synced' && !(await isOnline()))
    return refuse('Offline', 'Connect to assign uploaded orders to a pick batch.');
  return (
    state !== 'mixed' ||
    refuse(
      'Mixed selection',
      'Some selected orders have uploaded and some are still only on this device. Select orders that are all uploaded, or all still on this device.',
    )
  );
}

/**
 * The batch exists before this is shown, so the answer only decides where the user goes next, and
 * assign doesn't wait for it.
 */
const offerWarehouse = (batchId: string, message: string) =>
  showAlert('Batch created', message, [
    { text: 'Stay here', style: 'cancel' },
    { text: 'Open Warehouse', onPress: () => router.push(warehouseHref(batchId)) },
  ]);

/** False when it was refused, and the user has been told why. */
export async function assign(
  { mode, orders }: Assignment,
  member: Assignee,
  { storeId, userId, role }: OrderViewer,
): Promise<boolean> {
  // A refusal gives false, but a service call that fails rejects, as nothing here catches it.
  // mayBatch isn't called either: a caller that wants its check has to run it first.
  const isSelf = member.userId === userId;
  if (!isSelf && !canAssignOrdersToOtherStaff(role)) return refuse('Assign', 'You can only assign orders to yourself.');
  const saleIds = orders.map(({ id }) => id);

  if (mode === 'reassign') {
    // Two ids are enough to tell none, one and several apart: [A] goes on, while [] and [A, B] are
    // refused.
    const [batchId, another] = uniqueBatchIds(orders);
    if (!batchId || another) return refuse('Reassign', 'Select orders from a single batch to reassign.');
    await reassignBatch(storeId, batchId, member.userId);
    showSuccessToast('Batch reassigned');
    return true;
  }
  // Offline, a single order can still be claimed by the viewer, without a batch. This path is for
  // 'single' alone; 'batch' goes straight on to creating one.
  if (mode === 'single' && !(await isOnline())) {
    if (!isSelf) return refuse('Offline', 'Connect to assign orders to another staff member.');
    // One after another, so if a claim fails, the ones before it have been made and the rest are
    // not tried.
    for (const id of saleIds) await assignTransaction(id, member.userId);
    showInfoToast('Offline — claimed for you locally; sync when online to create a batch.');
    return true;
  }

  // createdLocally changes only the wording of the toasts. The count shown for 'batch' is taken
  // from the returned sale_ids, not from the orders asked for.
  const { batch, sale_ids, createdLocally } = await createFulfillmentBatch({
    storeId,
    saleIds,
    assignedTo: member.userId,
    cashierId: userId,
  });
  const { id, code } = batch;
  // A batch of ticked orders, or one order taken for oneself, ends with the offer to open the
  // warehouse. An order handed to somebody else ends with the toast alone.
  if (mode === 'batch') {
    showSuccessToast(
      `Batch ${code} created${createdLocally ? ' on this device' : ''} (${counted(sale_ids.length, 'order')})`,
    );
    offerWarehouse(id, `${code} · Mark picked when ready, or open Warehouse.`);
  } else if (isSelf) {
    showSuccessToast(`Batch ${code} created ${createdLocally ? 'on this device' : '— Processing started'}`);
    offerWarehouse(id, `${code} · Open Warehouse to pick this batch?`);
  } else {
    showSuccessToast(
      `Assigned to ${assigneeName(member)} ${createdLocally ? 'on this device' : `— batch ${code} created`}`,
    );
  }
  return true;
}
