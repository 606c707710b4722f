import { formatLineQuantityWithUnit } from '#features/orders/line-quantity.ts';
import { OrderSalePaymentsSection } from '#features/orders/order-sale-payments-section.tsx';
import { FulfillmentStatusMark } from '#features/orders/status-mark.tsx';
import { Button, Card, IconButton, KeyValueList, Row, Section, Stack, StatusBadge, Text } from '#ui/index.ts';
import styles from './collections.module.css';

interface PaymentDetailBodyProps {
  order: {
    id: string;
    fulfillmentStatus?: string | null;
    displayStatusKey?: string;
    displayStatusLabel?: string;
    quantityTotal: number;
    items: readonly (Parameters<typeof formatLineQuantityWithUnit>[0] & { id: string; productName: string | null })[];
  };
  currencyCode: string;
  orderPaidCents: number;
  customerLabel: string;
  institutionLabel?: string | null;
  goodsTotalLabel: string;
  orderIdLabel: string;
  dueLabel: string;
  paymentMethodLabel: string;
  paymentStatusLabel: string;
  deliveryFeeUnpaidLabel: string | null;
  settleLabel: string;
  goodsOnlyHint?: string | null;
  canSettle: boolean;
  isSettling: boolean;
  canCollectFee: boolean;
  isCollectingFee: boolean;
  embedded?: boolean;
  onDismiss?(): void;
  onSettle(): void;
  onCollectFee(): void;
  onOpenInOrders(): void;
}

/** What is still to pay on one order, and the ways to take it. */
export function PaymentDetailBody(props: PaymentDetailBodyProps) {
  const { order, canSettle, canCollectFee, onDismiss } = props;
  const hasAction = canSettle || canCollectFee;
  return (
    <Stack gap="lg" className={styles.detail}>
      <Row>
        {onDismiss &&
          (props.embedded ? (
            <IconButton icon="close" label="Close payment detail" onPress={onDismiss} />
          ) : (
            <IconButton icon="arrow-back" label="Back to Outstanding" onPress={onDismiss} />
          ))}
        <Stack grow gap={0}>
          <Text as="h2" weight="bold">
            {props.customerLabel}
          </Text>
          <Text variant="sm" tone="muted">
            {props.institutionLabel}
          </Text>
        </Stack>
        <Stack gap={0} align="end">
          <Text numeric weight="bold">
            {props.goodsTotalLabel}
          </Text>
          <Text variant="sm" tone="muted">
            Goods
          </Text>
        </Stack>
      </Row>
      <Row>
        <FulfillmentStatusMark
          status={order.fulfillmentStatus}
          statusKey={order.displayStatusKey}
          label={order.displayStatusLabel}
        />
        <Text variant="sm" tone="muted">{`${order.quantityTotal} qty · ${order.items.length} items`}</Text>
      </Row>
      <Section title="Payment">
        <Card>
          <Stack gap="md">
            <Text>{`${props.orderIdLabel} · Due ${props.dueLabel}`}</Text>
            <Row>
              <StatusBadge label={props.paymentMethodLabel} />
              <StatusBadge label={props.paymentStatusLabel} tone={hasAction ? 'warning' : 'neutral'} />
            </Row>
            {props.goodsOnlyHint && <Text tone="muted">{props.goodsOnlyHint}</Text>}
            {props.deliveryFeeUnpaidLabel && (
              <Row>
                <StatusBadge label={props.deliveryFeeUnpaidLabel} tone="warning" />
              </Row>
            )}
            {canSettle && (
              <Button
                title={props.settleLabel}
                icon="cash-outline"
                loading={props.isSettling}
                onPress={props.onSettle}
              />
            )}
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
      <Section title="Items">
        <Card>
          <KeyValueList
            items={order.items.map((item) => ({
              label: item.productName ?? 'Item',
              value: formatLineQuantityWithUnit(item),
            }))}
          />
        </Card>
      </Section>
    </Stack>
  );
}
