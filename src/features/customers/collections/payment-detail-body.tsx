/*
 * Lays out one order's payment: its head, the due date and status badges, the buttons that apply,
 * the payments made so far and the quantities. It holds no state and decides no rights: the caller
 * passes finished labels, flags and callbacks. The flags choose which buttons appear and which of
 * them leads.
 */
import { OrderSalePaymentsSection } from '#features/orders/order-sale-payments-section.tsx';
import { type TicketFacts, TicketHead, TicketQuantities } from '#features/orders/ticket-parts.tsx';
import { Button, Card, Row, Section, Stack, StatusBadge, Text } from '#ui/index.ts';
import styles from './collections.module.css';

/**
 * The order itself comes from `TicketFacts`, and the whole set of props is also spread into the
 * ticket's head, so a prop added here reaches that component too.
 */
interface PaymentDetailBodyProps extends TicketFacts {
  currencyCode: string;
  /**
   * In cents, unlike the amounts around it, which arrive as finished text; the payments section
   * takes the number.
   */
  orderPaidCents: number;
  goodsTotalLabel: string;
  orderIdLabel: string;
  dueLabel: string;
  paymentMethodLabel: string;
  paymentStatusLabel: string;
  /**
   * Null hides the badge. It does not depend on `canCollectFee`, so an unpaid fee can be shown to
   * someone who gets no button for it.
   */
  deliveryFeeUnpaidLabel: string | null;
  settleLabel: string;
  goodsOnlyHint?: string | null;
  /**
   * Besides showing its button, this turns the status badge to a warning and makes the fee button
   * secondary. With only `canCollectFee` set, the fee button is the primary one.
   */
  canSettle: boolean;
  canCollectFee: boolean;
  isCollectingFee: boolean;
  onSettle(): void;
  onCollectFee(): void;
  onOpenInOrders(): void;
}

/** What is still to pay on one order, and the ways to take it. */
export function PaymentDetailBody(props: PaymentDetailBodyProps) {
  const { order, canSettle, canCollectFee } = props;
  // One action is enough to drop the "No payment action" line; the payments made are listed either
  // way.
  const hasAction = canSettle || canCollectFee;
  return (
    <Stack gap="lg" className={styles.detail}>
      <TicketHead
        {...props}
        amount={props.goodsTotalLabel}
        amountCaption="Goods"
        closeLabel="Close payment detail"
        backLabel="Back to Outstanding"
      />
      <Section title="Payment">
        <Card>
          <Stack gap="md">
            <Text>{`${props.orderIdLabel} · Due ${props.dueLabel}`}</Text>
            <Row>
              <StatusBadge label={props.paymentMethodLabel} />
              <StatusBadge label={props.paymentStatusLabel} tone={canSettle ? 'warning' : 'neutral'} />
            </Row>
            {props.goodsOnlyHint && <Text tone="muted">{props.goodsOnlyHint}</Text>}
            {props.deliveryFeeUnpaidLabel && (
              <Row>
                <StatusBadge label={props.deliveryFeeUnpaidLabel} tone="warning" />
              </Row>
            )}
            {canSettle && <Button title={props.settleLabel} icon="cash-outline" onPress={props.onSettle} />}
            {canCollectFee && (
              <Button
                title="Collect delivery fee"
                icon="bicycle-outline"
                variant={canSettle ? 'secondary' : 'primary'}
                loading={props.isCollectingFee}
                onPress={props.onCollectFee}
              />
            )}
            {!hasAction && <Text tone="muted">No payment action on this ticket.</Text>}
            <OrderSalePaymentsSection
              saleId={order.id}
              currencyCode={props.currencyCode}
              paidCents={props.orderPaidCents}
            />
          </Stack>
        </Card>
      </Section>
      <Button title="Open in Orders" variant="outline" onPress={props.onOpenInOrders} />
      <TicketQuantities items={order.items} />
    </Stack>
  );
}
