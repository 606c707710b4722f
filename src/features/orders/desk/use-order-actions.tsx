/*
 * Carries out what the desk can do with orders and owns the one dialog that may be open for it.
 * Each action goes through a shared runner that reports failures and tells the screen when work is
 * under way; all but taking payment first pass a check of the right to fulfil. Some actions only
 * open a dialog, and that dialog's submit does the writing. The caller draws the returned dialog
 * and disables its buttons while busy.
 */
import { type ReactNode, useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { errorMessage } from '#lib/values.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { handleApiError } from '#services/auth/handle-api-error.ts';
import { OfflineReadOnlyError } from '#services/auth/session/offline-read-only.ts';
import { isDeviceOffline } from '#services/cloud/api-failures.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import { getOutstandingSalePaymentCents } from '#services/sales/allocations/open-orders.ts';
import {
  bulkDeliveredSummary,
  markOrderDelivered,
  markOrdersDelivered,
  NO_FULFIL_PERMISSION_MESSAGE,
} from '#services/sales/fulfillment/delivery/delivery.ts';
import type { DeskOrder } from '#services/sales/fulfillment/orders/order-desk.ts';
import { confirmMarketplaceCodPayment, settleAskedPayment } from '#services/sales/fulfillment/settlement.ts';
import { markBatchPicked } from '#services/sales/fulfillment/stages/batches.ts';
import { uniqueBatchIds } from '#services/sales/fulfillment/stages/bulk-actions.ts';
import { mayTakePayment } from '#services/sales/payments/online/under-way.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { useAction } from '#ui/index.ts';
import { recordAsked } from '../asked-sum.ts';
import { CodOverrideReasonModal } from '../cod-override.tsx';
import type { OrderViewer } from '../use-order-viewer.ts';
import { AssignSheet } from './assign-sheet.tsx';
import { type Assignee, type Assignment, assign, mayBatch } from './assigning.ts';
import { customerTitle } from './order-words.ts';
import { SendOutSheet } from './send-out-sheet.tsx';

/**
 * A single value holds the kind and its data, so two dialogs can never be open at once. For an
 * override, owedCents is null when the sum is not known.
 */
type Dialog =
  | ({ kind: 'assign' } & Assignment)
  | { kind: 'send-out'; order: SalesRecord }
  | { kind: 'override'; order: SalesRecord; owedCents: number | null };

interface Desk {
  viewer: OrderViewer;
  currency: string;
  timeZone: string;
  clearSelection(): void;
}

/**
 * The cause goes to the console and the user gets a plain message.
 */
function statusUpdateFailed(error: unknown): void {
  console.error('[OrdersScreen] Failed to mark delivered:', error);
  showInfo('Error', 'Failed to update status');
}

/**
 * Takes the action's name first and returns the failure handler, so a report says which action
 * failed.
 */
const cloudFailed = (action: string) => (error: unknown) => handleApiError(error, { screen: 'Orders', action });

/** What the desk does to the open order or to the ticked ones, one thing at a time, and the dialogs that go with it. */
export function useOrderActions({ viewer, currency, timeZone, clearSelection }: Desk) {
  const { storeId, userId: actorId } = viewer;
  const [dialog, setDialog] = useState<Dialog | null>(null);
  const close = () => setDialog(null);
  // A refusal because the device is offline and read-only is explained in its own words, whatever
  // the action. Other errors go to the handler that came with the work, so nothing thrown by the
  // work itself gets past here.
  const { run, busy } = useAction(async (work: () => unknown, onFailure: (error: unknown) => void) => {
    try {
      await work();
    } catch (error) {
      if (error instanceof OfflineReadOnlyError) showInfo('Read-only', error.message);
      else onFailure(error);
    }
  });
  // Checks the right when the action is run, not just when its button is drawn. Without it the
  // work never starts.
  const fulfil: typeof run = async (work, onFailure) =>
    viewer.canFulfil ? run(work, onFailure) : showInfo('Permission needed', NO_FULFIL_PERMISSION_MESSAGE);

  // May run twice for one order. The first call has no reason; if the answer is that the order can
  // be delivered by override, the dialog asks for one and calls this again with it.
  const deliver = (order: SalesRecord, codOverrideReason?: string) =>
    fulfil(async () => {
      const result = await markOrderDelivered({
        ...viewer,
        actorId,
        saleId: order.id,
        isPos: order.saleChannel === 'pos',
        codOverrideReason,
      });
      if (result.status === 'delivered') {
        close();
        // The network is asked only if the delivery was queued. The note about syncing needs both:
        // queued and offline.
        const isWaiting = result.queued && !(await isOnline());
        showSuccessToast(`Order marked as Delivered${isWaiting ? ' (will sync when online)' : ''}`);
      } else if (result.canOverride && codOverrideReason === undefined) {
        // Only a call without a reason opens the dialog. A refusal in spite of a reason falls
        // through to the message, so the user is not asked the same thing in circles.
        setDialog({ kind: 'override', order, owedCents: result.owedCents });
      } else {
        showInfo('Not delivered', result.message);
      }
    }, statusUpdateFailed);

  function assignTo(assignment: Assignment, member: Assignee) {
    // Only names the action for a failure report; the assignment itself is the same for oneself
    // and for others.
    const single = member.userId === actorId ? 'Assign to me' : 'Assign to staff';
    const name = { single, batch: 'Batch & assign', reassign: 'Reassign batch' }[assignment.mode];
    return fulfil(async () => {
      // If the assignment did not go through, the sheet stays open and the ticks remain, so
      // another colleague can be chosen.
      if (!(await assign(assignment, member, viewer))) return;
      close();
      // A single assignment concerns the open order, so the ticked ones are left as they are.
      if (assignment.mode !== 'single') clearSelection();
    }, cloudFailed(name));
  }

  function drawDialog(): ReactNode {
    switch (dialog?.kind) {
      case 'assign':
        return (
          <AssignSheet
            {...dialog}
            viewer={viewer}
            busy={busy}
            onClose={close}
            onAssign={(member) => assignTo(dialog, member)}
          />
        );
      case 'send-out':
        return <SendOutSheet order={dialog.order} viewer={viewer} timeZone={timeZone} onClose={close} />;
      case 'override': {
        // Tests for null and not for falsy, so a sum of 0 is still written out as money.
        const owedLabel = dialog.owedCents === null ? null : formatCurrency(dialog.owedCents, currency);
        return (
          <CodOverrideReasonModal
            visible
            owedLabel={owedLabel}
            busy={busy}
            onCancel={close}
            onSubmit={(reason) => deliver(dialog.order, reason)}
          />
        );
      }
      default:
        return null;
    }
  }

  return {
    busy,
    dialog: drawDialog(),
    deliver,

    // Changes nothing yet: it opens the sheet, and the order is dispatched when that is submitted.
    sendOut: (order: SalesRecord) => fulfil(() => setDialog({ kind: 'send-out', order }), statusUpdateFailed),

    openAssignPicker: (mode: Assignment['mode'], orders: readonly SalesRecord[]) =>
      fulfil(async () => {
        // Only a new batch has to pass the check of its orders. For the other modes the call is
        // skipped and the sheet opens at once.
        if (mode !== 'batch' || (await mayBatch(storeId, orders))) setDialog({ kind: 'assign', mode, orders });
      }, cloudFailed('Batch & assign')),

    markPicked: (orders: readonly SalesRecord[]) =>
      fulfil(
        async () => {
          // Works by batch, not by order: three orders in two batches make two calls, one after
          // the other. If the second fails, the first stays marked, and the ticks remain because
          // they are cleared only at the end.
          for (const batchId of uniqueBatchIds(orders)) await markBatchPicked(storeId, batchId);
          clearSelection();
        },
        (error) => {
          // Being offline is something the user can put right, so it gets a hint instead of an
          // error report.
          if (isDeviceOffline(error)) showWarningToast('Connect to mark this batch picked');
          else cloudFailed('Mark picked')(error);
        },
      ),

    deliverAll: (orders: readonly SalesRecord[]) =>
      fulfil(async () => {
        // Looks the channel up by id, since the bulk call passes only ids. An id outside the given
        // orders counts as not from the register.
        const isPos = (saleId: string) => orders.some(({ id, saleChannel }) => id === saleId && saleChannel === 'pos');
        const result = await markOrdersDelivered({ ...viewer, actorId, saleIds: orders.map(({ id }) => id), isPos });
        // A summary, where there is one, takes the place of the success toast. The ticks are
        // cleared either way once the call has returned.
        const summary = bulkDeliveredSummary(result);
        if (summary) showInfo(summary.title, summary.message);
        else showSuccessToast(`${result.delivered.length} marked delivered`);
        clearSelection();
      }, statusUpdateFailed),

    // Uses the plain runner, because taking payment does not need the right to fulfil. A viewer
    // who may only take payment would otherwise be turned away from the one step offered to them.
    takePayment: (order: DeskOrder) =>
      run(
        async () => {
          if (!(await mayTakePayment({ storeId, saleId: order.id }))) return;
          // The sum is read anew instead of taken from the order on screen, which may be older
          // than the latest payment.
          const amountCents = await getOutstandingSalePaymentCents(order.id);
          const amount = formatCurrency(amountCents, currency);
          if (
            !(await confirm('Take payment', `${amount} in cash from ${customerTitle(order)}.`, {
              confirmText: 'Cash received',
            }))
          )
            return;
          // The amounts are settled by recordAsked, and the recording happens inside its callback.
          // Register sales are settled with all the sums; for other channels just the asked sum is
          // passed on.
          const receivedCents = await recordAsked(amountCents, currency, async (sums) => {
            if (order.saleChannel === 'pos')
              await settleAskedPayment({ saleId: order.id, storeId, recordedBy: actorId, ...sums });
            else await confirmMarketplaceCodPayment(order.id, storeId, sums.askedCents);
            return sums.receivedCents;
          });
          // Null means that no payment came of it, so there is neither a toast nor an open drawer.
          if (receivedCents === null) return;
          showSuccessToast(`${formatCurrency(receivedCents, currency)} received`);
          // Not awaited: the payment is already recorded, and the desk need not stay busy until
          // the drawer has opened.
          void openDrawerForCash();
        },
        (error) => showInfo('Payment not recorded', errorMessage(error)),
      ),
  };
}

/**
 * Derived from the hook, so the steps and the screen follow a changed signature without a second
 * list to maintain.
 */
export type OrderActions = ReturnType<typeof useOrderActions>;
