import { firstText } from '#lib/values.ts';
import type { SaleItemRecord } from '#services/sales/records/types.ts';
import { Button, Card, IconButton, MetaTitle, Row, ScrollArea, Stack, StatusBadge, Text } from '#ui/index.ts';
import { FulfillmentStatusMark } from '../status-mark.tsx';

type Item = Pick<
  SaleItemRecord,
  'id' | 'productName' | 'quantity' | 'selectedUomAbbreviation' | 'selectedUomName' | 'unitPriceCents' | 'subtotalCents'
>;

interface OrderReturnsDetailBodyProps {
  order: {
    fulfillmentStatus: string | null;
    displayStatusKey?: string | null;
    displayStatusLabel?: string | null;
    itemCount: number;
    quantityTotal: number;
    items: readonly Item[];
  };
  customerLabel: string;
  institutionLabel?: string | null;
  totalLabel: string;
  orderIdLabel: string;
  orderDateLabel: string;
  paymentMethodLabel: string;
  paymentStatusLabel: string;
  canReturn: boolean;
  isLoadingReturn?: boolean;
  isLoadingReceipt?: boolean;
  /** In a pane beside the list. */
  embedded?: boolean;
  /** Under its row, which already says whose it is. */
  inline?: boolean;
  onDismiss?(): void;
  onReturnItems(): void;
  onViewReceipt(): void;
  formatItemQuantity(quantity: number): string;
  formatMoney(cents: number): string;
}

function Heading({ order, onDismiss, embedded, ...labels }: OrderReturnsDetailBodyProps) {
  return (
    <>
      <Row>
        {onDismiss && (
          <IconButton
            icon={embedded ? 'close' : 'arrow-back'}
            label={embedded ? 'Close return detail' : 'Back to order returns'}
            onPress={onDismiss}
          />
        )}
        <Stack gap={0} grow>
          <Text as="h2" variant="md" weight="bold" lines={1}>
            {labels.customerLabel}
          </Text>
          <Text variant="sm" tone="muted" lines={1}>
            {labels.institutionLabel}
          </Text>
        </Stack>
        <Stack gap={0} align="end">
          <Text variant="md" weight="bold" numeric>
            {labels.totalLabel}
          </Text>
          <Text variant="xs" tone="muted">
            Total
          </Text>
        </Stack>
      </Row>
      <Row wrap>
        <FulfillmentStatusMark
          status={order.fulfillmentStatus}
          statusKey={order.displayStatusKey}
          label={order.displayStatusLabel}
        />
        <Text variant="sm" tone="muted">
          {order.itemCount} items · {order.quantityTotal} qty
        </Text>
      </Row>
    </>
  );
}

export function OrderReturnsDetailBody(props: OrderReturnsDetailBodyProps) {
  const { order, formatMoney } = props;
  const about = (item: Item) =>
    [
      `qty ${props.formatItemQuantity(item.quantity)}`,
      firstText(item.selectedUomAbbreviation, item.selectedUomName),
      `${formatMoney(item.unitPriceCents)} ea`,
    ]
      .filter(Boolean)
      .join(' · ');
  const body = (
    <Stack padding="md">
      {!props.inline && <Heading {...props} />}
      <Card>
        <Stack gap="sm">
          <MetaTitle as="h3">Ticket</MetaTitle>
          <Text>
            {props.orderIdLabel} · {props.orderDateLabel}
          </Text>
          <Row wrap>
            <StatusBadge label={props.paymentMethodLabel} />
            <StatusBadge label={props.paymentStatusLabel} />
          </Row>
        </Stack>
      </Card>
      <Card>
        <Stack gap="sm">
          <MetaTitle as="h3">Purchased items</MetaTitle>
          {order.items.length === 0 && <Text tone="muted">No line items recorded for this sale.</Text>}
          {order.items.map((item) => (
            <Row key={item.id}>
              <Stack gap={0} grow>
                <Text lines={2}>{item.productName}</Text>
                <Text variant="sm" tone="muted">
                  {about(item)}
                </Text>
              </Stack>
              <Text weight="semiBold" numeric>
                {formatMoney(item.subtotalCents)}
              </Text>
            </Row>
          ))}
        </Stack>
      </Card>
      <Button
        fullWidth
        title="Return items"
        icon="arrow-undo-outline"
        disabled={!props.canReturn}
        loading={props.isLoadingReturn}
        onPress={props.onReturnItems}
      />
      <Button
        fullWidth
        variant="outline"
        title="View receipt"
        icon="receipt-outline"
        loading={props.isLoadingReceipt}
        onPress={props.onViewReceipt}
      />
    </Stack>
  );
  return props.inline ? body : <ScrollArea>{body}</ScrollArea>;
}
