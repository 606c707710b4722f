/*
 * Shows the delivery side of one order and lets the user change its date and fee, set its
 * settlement and print its receipt. Date and fee each have a draft that is null until something is
 * typed, so the fields follow the ticket up to then. `confirmDate` and `saveFee` check the draft
 * first, run the write through their own edit hook, and leave edit mode only when the write has
 * succeeded.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { DeliveryDetailBody } from '#features/orders/delivery/delivery-detail-body.tsx';
import { useDeliveryEdit, useDeliverySettlement } from '#features/orders/delivery/use-delivery-edit.ts';
import { useQueueSplit } from '#features/orders/queue-frame.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useOpened } from '#features/shared/use-opened.ts';
import { businessDateInTimezone, formatStoreDate, parseStoreInstant } from '#lib/calendar/index.ts';
import { formatCurrency, plainAmount } from '#lib/money.ts';
import { nowMs } from '#lib/time.ts';
import { showWarningToast } from '#platform/toast.ts';
import { deliveryReceiptOf, printTicketReceipt } from '#services/reports/orders/ticket-receipts.ts';
import { customerLabelOf, deliveryDateOf } from '#services/reports/orders/ticket-words.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { asDelivered } from '#services/reports/orders/view-rows.ts';
import {
  confirmDeliveryDate,
  loadSuggestedDeliveryFee,
  parseDeliveryFeeText,
  saveDeliveryFee,
} from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { deliveryPaymentStatusLabel } from '#services/sales/fulfillment/delivery/delivery-fee.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useAction } from '#ui/index.ts';
import type { Place } from './use-order-report.ts';

/** Give it the ticket's id as its key: what was typed belongs to one order. */
export function DeliveryDetail({ ticket, place, onDismiss }: { ticket: OrderTicket; place: Place; onDismiss(): void }) {
  const { id, storeId, shippingCents } = ticket;
  const packed = asDelivered(ticket);
  // The value of the goods feeds both the goods total and the lookup of the suggested fee.
  const { valueCents } = packed;
  const { can } = usePermission();
  const userId = useAuthStore((auth) => auth.user?.id ?? null);
  // Null means not typed. An emptied field is an empty string, which `??` keeps, so clearing the
  // field does not bring the ticket's value back.
  const [typedDay, setTypedDay] = useState<string | null>(null);
  const [typedFee, setTypedFee] = useState<string | null>(null);
  const [editing, setEditing] = useState({ day: false, fee: false });
  // The hook is told whether a fee draft exists. `saveFee` sends this sum along with the new one,
  // and not `shippingCents`, which may have changed while the user was typing.
  const shownCents = useOpened(shippingCents, typedFee !== null);
  const locking = useDeliveryEdit('confirm delivery date');
  const saving = useDeliveryEdit('save delivery fee');
  const settlement = useDeliverySettlement(id);
  const print = useAction(() => printTicketReceipt(deliveryReceiptOf(ticket)));
  const suggested = useLocalQuery(
    (db) => loadSuggestedDeliveryFee(storeId, valueCents, db),
    [storeId, valueCents],
  ).data;

  const money = (cents: number) => formatCurrency(cents, place.currency);
  const date = deliveryDateOf(ticket);
  // A calendar day in the report's time zone, not in UTC: 23:30 UTC on the 4th is already the 5th
  // at UTC+1. A delivery date that cannot be read falls back to today.
  const day = typedDay ?? businessDateInTimezone(parseStoreInstant(date) ?? nowMs(), place.timeZone);
  // A suggestion that is still loading or is zero counts as none. The input below takes the same
  // suggestion: with a fee of 0 and 1500 suggested it starts at 1500, so saving it untouched
  // stores the suggested fee.
  const noFee = suggested ? `None set · suggested ${money(suggested)}` : 'None set';

  // What was not typed follows a colleague's change.
  const fee = typedFee ?? plainAmount(shippingCents || suggested || 0);
  // Used to open and to cancel. Both drop the draft, so each edit starts from the ticket's own
  // date, and the updater form leaves the fee's flag as it is.
  function editDay(day: boolean) {
    setEditing((now) => ({ ...now, day }));
    setTypedDay(null);
  }
  // Dropping the draft also tells `useOpened` above that nobody is typing a fee any more.
  function editFee(fee: boolean) {
    setEditing((now) => ({ ...now, fee }));
    setTypedFee(null);
  }

  // An emptied date field arrives as an empty string and is stopped here, before the write.
  function confirmDate() {
    if (!day) return showWarningToast('Pick a valid delivery date to confirm.');
    // Edit mode ends after the awaited write. If that throws, the line is not reached, and the
    // field stays open with the typed day in it.
    return locking.run(async () => {
      await confirmDeliveryDate(id, day, userId);
      editDay(false);
      return 'Delivery date confirmed';
    });
  }

  // Compares with null and not for falsiness, because 0 is a valid entry: it removes the fee.
  function saveFee() {
    const cents = parseDeliveryFeeText(fee);
    if (cents === null) return showWarningToast('Enter a valid delivery charge with up to 2 decimal places.');
    return saving.run(async () => {
      await saveDeliveryFee(id, cents, shownCents);
      editFee(false);
      return cents > 0 ? 'Delivery fee saved' : 'Delivery fee removed';
    });
  }

  // `useQueueSplit` is a hook called inside this JSX, so an early return added above would change
  // the order of hooks between renders.
  return (
    <DeliveryDetailBody
      order={packed}
      canEdit={can('orders', 'update')}
      embedded={useQueueSplit()}
      onDismiss={onDismiss}
      customerLabel={customerLabelOf(ticket)}
      institutionLabel={ticket.institutionName ?? 'No institution'}
      goodsTotalLabel={money(valueCents)}
      goodsOnlyHint="Goods total stays separate from delivery. Fee never adds to Due."
      dateStatusLabel={`${ticket.deliveryDateLocked ? 'Confirmed' : 'Proposed'} · ${formatStoreDate(date, place.timeZone)}`}
      dateDraftInput={day}
      isEditingDate={editing.day}
      isLockingDate={locking.busy}
      onStartEditDate={() => editDay(true)}
      onCancelEditDate={() => editDay(false)}
      onChangeDateDraft={setTypedDay}
      onConfirmDate={confirmDate}
      chargeValueLabel={shippingCents > 0 ? money(shippingCents) : noFee}
      chargeInputValue={fee}
      isEditingCharge={editing.fee}
      isSavingCharge={saving.busy}
      onStartEditCharge={() => editFee(true)}
      onCancelEditCharge={() => editFee(false)}
      onChangeChargeDraft={setTypedFee}
      onSaveCharge={saveFee}
      settlement={ticket.deliverySettlement}
      settlementStatusLabel={deliveryPaymentStatusLabel(ticket.deliveryPaymentStatus)}
      isSavingSettlement={settlement.busy}
      onChangeSettlement={settlement.set}
      onMarkDeliveryCollected={settlement.markCollected}
      isPrinting={print.busy}
      onPrint={() => print.run()}
    />
  );
}
