/*
 * Shows what one customer owes, the actions for it, and a list of their orders. It keeps no state
 * and loads nothing: the data arrives in the props, and each press goes back to the host through a
 * callback. The large amount is the customer's own due, not a sum of the orders below, so the two
 * can differ when the list covers only some orders.
 */
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import type { CustomerOutstandingRow } from '#services/customers/collecting/debtors.ts';
import { formatPaymentFollowUpMethodLabel } from '#services/sales/allocations/follow-up.ts';
import { Button, Card, ListRow, ModalCloseButton, Money, Row, Section, Stack, Text } from '#ui/index.ts';
import { localDay } from '../payments/allocation-cards.tsx';
import styles from './collections.module.css';

interface CustomerDetailProps {
  /**
   * The id is left out because nothing here needs it. The callbacks for paying and opening the
   * customer pass none either, so the host must know whom it is showing.
   */
  customer: Omit<CustomerOutstandingRow, 'customerId'>;
  currencyCode: string;
  dueLabel?: string;
  historyOrders: readonly {
    id: string;
    orderDate: string | null;
    paymentMethod: string | null;
    /**
     * The order's value goes in the row's subtitle, while dueCents below is the figure at its
     * side.
     */
    valueCents: number;
    dueCents: number;
  }[];
  canRecordPayment: boolean;
  embedded?: boolean;
  onDismiss?(): void;
  onRecordPayment(): void;
  onOpenCustomer(): void;
  onOpenOrder(orderId: string): void;
}

export function PaymentFollowUpCustomerDetail(props: CustomerDetailProps) {
  const { customer, currencyCode, historyOrders, onDismiss } = props;
  // Both are needed: an embedded view without onDismiss gets no header, since its close button
  // would have nothing to call.
  const hasHeader = props.embedded && onDismiss;
  // Built once and placed either in the header or in the card, so the name appears exactly once.
  // Only its size depends on the place.
  const name = (
    <Text as="h2" variant={hasHeader ? 'lg' : undefined} weight="bold">
      {customer.name}
    </Text>
  );
  // A customer who is switched off gets a notice but loses no button, because the balance is still
  // owed; canRecordPayment alone decides whether a payment can be recorded here. An empty order
  // list says nothing about the due above it.
  return (
    <Stack gap="lg" className={styles.detail}>
      {hasHeader && (
        <Row>
          <Stack grow>{name}</Stack>
          <ModalCloseButton label="Close customer" onPress={onDismiss} />
        </Row>
      )}
      <Card>
        <Stack gap="md">
          <Stack gap="xs">
            {!hasHeader && name}
            {customer.phone && <Text tone="muted">{phoneText(customer.phone)}</Text>}
            {!customer.isActive && <Text tone="danger">Switched off — balance still owed</Text>}
          </Stack>
          <Stack gap={0}>
            <Text variant="sm" tone="muted">
              {props.dueLabel ?? 'Due'}
            </Text>
            <Money cents={customer.dueCents} currency={currencyCode} tone="warning" lead exact />
          </Stack>
          {props.canRecordPayment && (
            <Button title="Record payment" icon="cash-outline" onPress={props.onRecordPayment} />
          )}
          <Button title="Open customer" variant="secondary" onPress={props.onOpenCustomer} />
        </Stack>
      </Card>
      <Section
        title="Recent orders (history)"
        hint="Payments reduce the customer's Due and can be split across their open orders."
      >
        {historyOrders.length === 0 ? (
          <Text tone="muted">No recent unpaid tickets for this customer in the current filter.</Text>
        ) : (
          <Card padded={false}>
            {historyOrders.map(({ id, orderDate, paymentMethod, valueCents, dueCents }) => (
              <ListRow
                key={id}
                dense
                title={localDay(orderDate)}
                value={formatCurrency(dueCents, currencyCode)}
                subtitle={`${formatPaymentFollowUpMethodLabel(paymentMethod)} · ${formatCurrency(valueCents, currencyCode)}`}
                showChevron
                onPress={() => props.onOpenOrder(id)}
              />
            ))}
          </Card>
        )}
      </Section>
    </Stack>
  );
}
