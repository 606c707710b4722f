/*
 * Lays out one order for returns: its heading, its payment facts, the purchased items, and buttons
 * to return items or view the receipt. It keeps no state and makes no decision about the return.
 * Whether one is allowed, and the reason if not, come in as props, and presses go back out through
 * the callbacks.
 */
import type { ReactNode } from 'react';
import { counted } from '#lib/quantity.ts';
import { Button, Card, MetaTitle, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import { formatQuantityNumber } from '../line-quantity.ts';
import { PurchasedItems, type TicketFacts, TicketHead } from '../ticket-parts.tsx';

/**
 * Total, date and payment labels arrive ready to show, so their wording stays with the caller. The
 * order itself comes with TicketFacts.
 */
interface OrderReturnsDetailBodyProps extends TicketFacts {
  currency: string;
  totalLabel: string;
  orderIdLabel: string;
  orderDateLabel: string;
  paymentMethodLabel: string;
  paymentStatusLabel: string;
  /**
   * Only disables the button. The explanation below it hangs on whyNoReturn alone, so a caller
   * that passes false gives the reason separately.
   */
  canReturn: boolean;
  whyNoReturn?: string | null;
  isLoadingReturn?: boolean;
  /** Under its row, which already says whose it is. */
  inline?: boolean;
  /** Further buttons. */
  children?: ReactNode;
  onReturnItems(): void;
  onViewReceipt(): void;
}

export function OrderReturnsDetailBody(props: OrderReturnsDetailBodyProps) {
  // In the heading the props are spread first, so the amount, captions and embedded flag named
  // after them win. The item count there is the number of lines, while qty is the order's
  // quantityTotal.
  return (
    <Stack>
      {!props.inline && (
        <TicketHead
          {...props}
          embedded
          amount={props.totalLabel}
          amountCaption="Total"
          closeLabel="Close return detail"
          countsLabel={`${counted(props.order.items.length, 'item')} · ${formatQuantityNumber(props.order.quantityTotal)} qty`}
        />
      )}
      <Card>
        <Stack gap="sm">
          <MetaTitle as="h3">Ticket</MetaTitle>
          <Row wrap>
            <Text>{`${props.orderIdLabel} · ${props.orderDateLabel}`}</Text>
            <StatusBadge label={props.paymentMethodLabel} />
            <StatusBadge label={props.paymentStatusLabel} />
          </Row>
        </Stack>
      </Card>
      <Card>
        <PurchasedItems order={props.order} currency={props.currency} />
      </Card>
      <Row wrap>
        <Button
          title="Return items"
          icon="arrow-undo-outline"
          variant="outline"
          disabled={!props.canReturn}
          loading={props.isLoadingReturn}
          onPress={props.onReturnItems}
        />
        <Button variant="outline" title="View receipt" icon="receipt-outline" onPress={props.onViewReceipt} />
        {props.children}
      </Row>
      {props.whyNoReturn && (
        <Text as="p" variant="sm" tone="muted">
          {props.whyNoReturn}
        </Text>
      )}
    </Stack>
  );
}
