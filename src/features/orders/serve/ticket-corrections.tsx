/*
 * Offers to cancel or edit the order behind a ticket, each only when the user's rights and the
 * order itself allow it. Cancelling works from the ticket, but editing needs the full sale, which
 * is read separately from the local database.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { isEditablePosOrder } from '#services/sales/booking-edit/booking-rules.ts';
import type { FulfilmentTicket } from '#services/sales/fulfillment/tickets/types.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { Button, Row } from '#ui/index.ts';
import { RepBookingEditModal } from '../booking-edit/rep-booking-edit-modal.tsx';
import { useCancelOrder } from '../cancel/use-cancel-order.tsx';
import { useOrderViewer } from '../use-order-viewer.ts';

export function TicketCorrections({
  ticket,
  currency,
  busy,
}: {
  ticket: FulfilmentTicket;
  currency: string;
  busy: boolean;
}) {
  const { id, storeId } = ticket;
  const { userId, role } = useOrderViewer();
  const { can } = usePermission();
  // Null until the sale has been read. The edit check receives that null too, and the modal waits
  // for a real order.
  const { data: order = null } = useLocalQuery((db) => salesService.getSaleDetail(storeId, id, db), [storeId, id]);
  const cancelling = useCancelOrder(currency);
  const [isEditing, setEditing] = useState(false);
  // Both dialogs are drawn outside the conditions of their buttons. If the ticket stops being
  // eligible while one is open, its button goes but the dialog is not taken away with it.
  return (
    <Row gap="sm" wrap>
      {can('orders', 'cancel') && ticket.cancelEligible && (
        <Button
          title="Cancel order"
          aria-label={`Cancel order ${ticket.code}`}
          variant="dangerSoft"
          disabled={busy}
          onPress={() => cancelling.start(ticket)}
        />
      )}
      {/* Last, as it is known last. */}
      {isEditablePosOrder(order, userId, role, can('orders', 'update')) && (
        <Button
          title="Edit order"
          icon="create-outline"
          variant="secondary"
          disabled={busy}
          onPress={() => setEditing(true)}
        />
      )}
      {cancelling.dialog}
      {isEditing && order && (
        <RepBookingEditModal
          order={order}
          storeId={storeId}
          currencyCode={currency}
          onClose={() => setEditing(false)}
        />
      )}
    </Row>
  );
}
