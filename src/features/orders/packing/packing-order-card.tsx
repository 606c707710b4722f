/*
 * Draws one order on a packing page, with a supply line per item, and lets the packer record that
 * less can be supplied than was ordered. Drafted quantities live in the queue's drafts, not in the
 * card: a change on a line goes to drafts.change and is read back at render through drafts.of. The
 * button hands the order, with lines built from those drafts, to the queue's short-pick action.
 * Once a decision is recorded the lines lose their change handler and a badge takes the button's
 * place.
 */
import { formatStoreDate } from '#lib/calendar/index.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { dotted, firstText } from '#lib/values.ts';
import { isMarketplaceChannel } from '#services/sales/fulfillment/delivery/handover.ts';
import { orderHasFulfillmentDecision, type PackingOrder } from '#services/sales/fulfillment/packing/pages.ts';
import type { ShortPickLine } from '#services/sales/fulfillment/stock/short-pick.ts';
import { Button, Card, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import { FulfillmentStatusMark } from '../status-mark.tsx';
import { isShortOf, type SupplyDrafts, SupplyLine } from '../supply-line.tsx';
import type { PackingQueue } from './use-packing-queue.ts';

/**
 * Gives a line for every item, not just the short ones, so an item nobody touched goes out at its
 * full selected quantity. With 5 ordered and a draft of 3 the line says 3; without a draft it says
 * 5.
 */
export const shortPickLinesOf = (order: PackingOrder, drafts: SupplyDrafts): ShortPickLine[] =>
  order.items.map((item) => {
    // The default applies only to undefined, so a drafted 0 stays 0 and is not turned back into
    // the full quantity.
    const { quantity = item.selectedQuantity, reason } = drafts.of(order.id, item.id);
    // A reason is filled in on full lines too. The draft's own goes before the stored one.
    const shortReason = firstText(reason, item.shortReason) ?? 'unavailable';
    return { itemId: item.id, fulfilledSelectedQuantity: quantity, shortReason };
  });

interface PackingOrderCardProps {
  order: PackingOrder;
  queue: PackingQueue;
  isEligible: boolean;
  busy: boolean;
}

export function PackingOrderCard({ order, queue, isEligible, busy }: PackingOrderCardProps) {
  const { drafts } = queue;
  const isDecided = orderHasFulfillmentDecision(order);
  // Drafts are read and lines can be changed only while this holds. Afterwards the card shows what
  // is stored on the items, and a leftover draft has no say.
  const isOpen = isEligible && !isDecided;
  const lines = order.items.map((item) => {
    const draft = isOpen ? drafts.of(order.id, item.id) : {};
    // `??` rather than `||`, as 0 is a real answer here: a recorded 0 of 5 must show as 0 / 5, not
    // 5 / 5.
    const supplied = draft.quantity ?? item.fulfilledSelectedQuantity ?? item.selectedQuantity;
    return { item, supplied, ordered: item.selectedQuantity, reason: draft.reason ?? item.shortReason };
  });
  return (
    <Card>
      <Stack gap="sm">
        <Row gap="sm" align="center" justify="space-between" wrap>
          <FulfillmentStatusMark compact status={order.fulfillmentStatus} />
          <Text variant="sm" tone="muted" numeric>
            {dotted(
              order.expectedDeliveryAt && formatStoreDate(order.expectedDeliveryAt, queue.timeZone),
              `#${orderNumber(order.id, order.paymentRef)}`,
            )}
          </Text>
        </Row>
        {order.deliveryAddress && <Text variant="sm">{order.deliveryAddress}</Text>}
        <div>
          {lines.map(({ item, ...line }) => (
            <SupplyLine
              key={item.id}
              {...line}
              name={item.productName ?? 'Item'}
              about={`Ordered ${countText({ quantity: line.ordered, unit: item.selectedUomName ?? '' })}`}
              outcome={`${line.supplied} / ${line.ordered}`}
              disabled={busy}
              onChange={isOpen ? (changes) => drafts.change(order.id, item.id, changes) : undefined}
            />
          ))}
        </div>
        <Row justify="end">
          {isOpen && (
            <Button
              title="Can't supply some"
              variant="outline"
              loading={queue.shortPickingOrderId === order.id}
              disabled={busy || !lines.some(({ supplied, ordered }) => isShortOf(supplied, ordered))}
              onPress={() => queue.handleShortPickOrder(order, shortPickLinesOf(order, drafts))}
            />
          )}
          {isDecided && (
            <StatusBadge
              tone="success"
              icon="checkmark"
              label={isMarketplaceChannel(order.saleChannel) ? 'Short-pick saved' : 'Fulfil qty recorded'}
            />
          )}
        </Row>
      </Stack>
    </Card>
  );
}
