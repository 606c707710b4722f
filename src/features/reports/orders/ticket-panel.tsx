/*
 * Shows what was bought on a ticket, what has been given back, and the steps that can follow. The
 * frequent steps are buttons of their own, and the others go into a More menu that is left out
 * when it would be empty. The panel carries out nothing itself: presses go to the shared actions,
 * to the handlers made for this ticket, or to the Orders page.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { PurchasedItems } from '#features/orders/ticket-parts.tsx';
import { canCollect } from '#services/reports/orders/collect-payment.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { isDelivery } from '#services/reports/orders/view-rows.ts';
import { refundInWords } from '#services/sales/money-back/words.ts';
import { AnchoredMenu, Button, type MenuAction, Row, Stack, Text } from '#ui/index.ts';
import styles from './order-report.module.css';
import { openInOrders, SETTLE_LABEL, type TicketActions, useTicketCorrections } from './use-ticket-actions.tsx';

interface TicketPanelProps {
  ticket: OrderTicket;
  currency: string;
  actions: TicketActions;
}

/** What opens under a ticket of the Sales tab. */
export function TicketPanel({ ticket, currency, actions }: TicketPanelProps) {
  // Taking a payment needs both this permission and a ticket that canCollect accepts. The return
  // button goes by canReturn alone.
  const { can } = usePermission();
  const { canReturn, onReturnItems, others } = useTicketCorrections(ticket, actions);
  // Sets the order of the menu: edit first, then the way to Orders for a delivery, then the
  // remaining corrections. The two filters on others are exact opposites, so no correction is lost
  // or listed twice.
  const offered: (MenuAction | false)[] = [
    ...others.filter(({ key }) => key === 'edit'),
    isDelivery(ticket) && {
      key: 'open_in_orders',
      label: 'Open in Orders',
      icon: 'open-outline',
      onPress: () => openInOrders(ticket.id),
    },
    ...others.filter(({ key }) => key !== 'edit'),
  ];
  // Removes the false left by a ticket that is no delivery; otherwise the length check below would
  // count it as an entry.
  const overflow = offered.filter((action) => action !== false);
  // Renamed because refundInWords takes these fields in snake case.
  const { paymentMethod: payment_method, totalCents: total_cents, metadata } = ticket;
  const givenBack = refundInWords({ payment_method, total_cents, metadata }, currency);
  return (
    <Stack className={styles.panel}>
      <PurchasedItems order={ticket} currency={currency} />
      {givenBack && <Text variant="sm">{givenBack}</Text>}
      <Row wrap>
        {canCollect(ticket) && can('payments', 'process') && (
          <Button title={SETTLE_LABEL} icon="cash-outline" onPress={() => actions.collect(ticket)} />
        )}
        <Button
          title="View receipt"
          icon="receipt-outline"
          variant="outline"
          onPress={() => actions.viewReceipt(ticket)}
        />
        {canReturn && (
          <Button title="Return items" icon="arrow-undo-outline" variant="outline" onPress={onReturnItems} />
        )}
        {overflow.length > 0 && (
          <AnchoredMenu items={overflow} runSingleItemDirectly={false}>
            <Button title="More" aria-label="More for this ticket" icon="ellipsis-horizontal" variant="outline" />
          </AnchoredMenu>
        )}
      </Row>
    </Stack>
  );
}
