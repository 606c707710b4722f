/*
 * Fills the pane beside the list of unpaid sales with either a customer's debt or a single order.
 * Both components read from the local database, work out labels, figures and permissions, and
 * leave the layout to shared bodies. They keep no selection of their own: opening an order, going
 * back and taking money are passed to the caller through callbacks.
 */
import type { LocalDb } from '#db/types.ts';
// What Outstanding opens beside its list: a customer, or one of their orders.
import { usePermission } from '#features/auth/use-permission.ts';
import { buildCustomerDetailHref } from '#features/customers/account/detail-href.ts';
import { PaymentFollowUpCustomerDetail } from '#features/customers/collections/follow-up-customer-detail.tsx';
import { PaymentDetailBody } from '#features/customers/collections/payment-detail-body.tsx';
import { useDeliverySettlement } from '#features/orders/delivery/use-delivery-edit.ts';
import { useQueueSplit } from '#features/orders/queue-frame.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { router } from '#platform/navigation.ts';
import { canRecordCustomerPayment } from '#services/customers/collecting/collect-rules.ts';
import type { CustomerOutstandingRow } from '#services/customers/collecting/debtors.ts';
import { canCollect } from '#services/reports/orders/collect-payment.ts';
import { customerLabelOf, methodLabelOf, referenceOf } from '#services/reports/orders/ticket-words.ts';
import { loadOrderTicket, type OrderTicket } from '#services/reports/orders/tickets.ts';
import { feeToCollectCents } from '#services/reports/orders/view-rows.ts';
import { readOpenSales } from '#services/sales/allocations/open-orders.ts';
import { Banner, Button, LoadState } from '#ui/index.ts';
import { type OrderReportState, SALE_NOT_HERE } from './use-order-report.ts';
import { openInOrders, SETTLE_LABEL } from './use-ticket-actions.tsx';

/**
 * Reads a customer's open sales and reshapes them into the rows that the customer's history shows.
 */
async function unpaidOrders(customerId: string, db?: LocalDb) {
  // Sales with nothing left to pay are dropped here, so an order with 0 cents open does not reach
  // the history.
  const orders = (await readOpenSales([customerId], db)).filter((order) => openCents(order) > 0);
  // Turns round the order in which the sales were read. The filter has already made a new array,
  // so reversing in place does not disturb the one that was read. Goods in short supply are taken
  // off the value: a total of 10000 cents with 1500 short gives 8500.
  return orders.reverse().map(({ sale, ...order }) => ({
    id: sale.id,
    orderDate: sale.created_at,
    paymentMethod: sale.payment_method,
    valueCents: sale.total_cents - sale.short_supply_goods_cents,
    dueCents: openCents(order),
  }));
}

interface DebtorDetailProps {
  report: OrderReportState;
  customer: CustomerOutstandingRow;
  dueLabel: string;
  onDismiss(): void;
  onRecordPayment(): void;
  onOpenOrder(saleId: string): void;
}

/**
 * What is left in `detail` is spread into the body as it stands, so a prop added to
 * `DebtorDetailProps` reaches it without a change here.
 */
export function DebtorDetail({ report, ...detail }: DebtorDetailProps) {
  const { customerId } = detail.customer;
  const { can } = usePermission();
  // From the account, since an old debt may lie beyond the newest tickets that the report reads.
  const unpaid = useLocalQuery((db) => unpaidOrders(customerId, db), [customerId]);
  // Under a shorter period or a filter the history shows the report's own rows of this customer,
  // in step with the narrowed list. The account's unpaid sales are shown over all time without
  // filters.
  const isNarrowed = report.preset !== 'all' || report.filterCount > 0;
  return (
    <LoadState of={unpaid}>
      {(orders) => (
        <PaymentFollowUpCustomerDetail
          {...detail}
          embedded
          currencyCode={report.place.currency}
          historyOrders={isNarrowed ? report.filtered.filter((row) => row.customerId === customerId) : orders}
          canRecordPayment={canRecordCustomerPayment(can('payments', 'process'))}
          onOpenCustomer={() => router.push(buildCustomerDetailHref(customerId, { tab: 'credit' }))}
        />
      )}
    </LoadState>
  );
}

interface PaymentDetailProps {
  report: OrderReportState;
  saleId: string;
  onSettle(ticket: OrderTicket): void;
  onDismiss(): void;
}

/**
 * Shows one order and what may still be collected for it, goods and delivery fee apart.
 */
export function PaymentDetail({ report: { scope, place }, saleId, onSettle, onDismiss }: PaymentDetailProps) {
  const { can } = usePermission();
  const isSplit = useQueueSplit();
  const fee = useDeliverySettlement(saleId);
  // Read by id and not looked up in the report's rows, so an order that the current filters leave
  // out can still be opened, for example from a customer's history.
  const read = useLocalQuery((db) => loadOrderTicket(scope, saleId, db), [scope.cashierId, saleId]);
  const money = (cents: number) => formatCurrency(cents, place.currency);

  // Null means that the read found no such order. The notice carries its own way back, because the
  // body that normally has `onDismiss` is not drawn then.
  function body(ticket: OrderTicket | null) {
    if (!ticket)
      return (
        <Banner action={<Button size="sm" variant="secondary" title="Back" onPress={onDismiss} />}>
          {SALE_NOT_HERE}
        </Banner>
      );
    const { valueCents, dueCents } = ticket;
    // The fee is reckoned apart from `dueCents` and asks for another permission: collecting it
    // needs 'update' on orders, settling the goods needs 'process' on payments.
    const feeCents = feeToCollectCents(ticket);
    // The paid amount falls back to value less due when none is recorded, and is held between 0
    // and the value. With a value of 10000 and 4000 due, 6000 is paid; a recorded 12000 would show
    // as 10000. The label names the rest for a part payment alone: 4000 due of 10000 adds 'still
    // due', while 0 or the full 10000 adds nothing.
    return (
      <PaymentDetailBody
        order={ticket}
        embedded={isSplit}
        onDismiss={onDismiss}
        currencyCode={place.currency}
        orderPaidCents={Math.max(0, Math.min(ticket.amountPaidCents ?? valueCents - dueCents, valueCents))}
        customerLabel={customerLabelOf(ticket)}
        institutionLabel={ticket.institutionName ?? 'No institution'}
        goodsTotalLabel={
          money(valueCents) + (dueCents > 0 && dueCents < valueCents ? ` · ${money(dueCents)} still due` : '')
        }
        orderIdLabel={referenceOf(ticket)}
        dueLabel={formatStoreDate(ticket.expectedDeliveryAt, place.timeZone)}
        paymentMethodLabel={methodLabelOf(ticket)}
        paymentStatusLabel={ticket.moneyStatusLabel}
        deliveryFeeUnpaidLabel={feeCents > 0 ? `Delivery fee unpaid · ${money(feeCents)}` : null}
        goodsOnlyHint="Goods total stays separate from delivery. Collecting a delivery fee does not change Due."
        settleLabel={SETTLE_LABEL}
        canSettle={canCollect(ticket) && can('payments', 'process')}
        canCollectFee={feeCents > 0 && can('orders', 'update')}
        isCollectingFee={fee.busy}
        onSettle={() => onSettle(ticket)}
        onCollectFee={fee.markCollected}
        onOpenInOrders={() => openInOrders(saleId)}
      />
    );
  }
  return <LoadState of={read}>{body}</LoadState>;
}
