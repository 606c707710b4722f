// What the delivery, the payment and the return of one order all show of it.

import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import { suppliedLines } from '#lib/trade/orders/short-supply.ts';
import { dotted } from '#lib/values.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { standingOf } from '#services/sales/fulfillment/stages/status-words.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { IconButton, ListRow, MetaTitle, ModalCloseButton, Row, Section, Stack, Text } from '#ui/index.ts';
import { formatLineQuantityWithUnit, formatQuantityNumber } from './line-quantity.ts';
import { FulfillmentStatusMark } from './status-mark.tsx';

/**
 * Taken from the report's own type, so the item fields here follow any change made there.
 */
type TicketItem = OrderTicket['items'][number];

export interface TicketFacts {
  order: {
    id: string;
    storeId: string;
    fulfillmentStatus: string | null;
    paymentStatus: string;
    /**
     * This key is not used as it stands: the head passes it with paymentStatus through standingOf,
     * and the result goes before fulfillmentStatus in choosing the mark. The words beside the mark
     * come from displayStatusLabel.
     */
    displayStatusKey: string;
    displayStatusLabel: string;
    quantityTotal: number;
    items: readonly TicketItem[];
  };
  customerLabel: string;
  institutionLabel?: string | null;
  /** Beside the list, rather than in its place. */
  embedded?: boolean;
  /**
   * Without it the head shows no button to leave by, embedded or not.
   */
  onDismiss?(): void;
}

interface TicketHeadProps extends TicketFacts {
  amount: string;
  amountCaption: string;
  closeLabel: string;
  backLabel?: string;
  countsLabel?: string;
}

/**
 * The defaults read other props, so their order matters: closeLabel must be taken out before
 * backLabel, and order before countsLabel, or the default would read a name that is not set yet.
 * The default count gives the total quantity and the number of lines, so 5 pieces on two lines are
 * counted as 5 and 2.
 */
export function TicketHead({
  order,
  embedded,
  onDismiss,
  closeLabel,
  backLabel = closeLabel,
  countsLabel = `${formatQuantityNumber(order.quantityTotal)} qty · ${counted(order.items.length, 'item')}`,
  ...words
}: TicketHeadProps) {
  // At most one way out is shown: a back arrow in front when the ticket fills the page, or a close
  // button at the end when it stands beside the list.
  return (
    <Stack gap="sm">
      <Row wrap>
        {onDismiss && !embedded && <IconButton icon="arrow-back" label={backLabel} onPress={onDismiss} />}
        <Stack grow gap={0} style={{ flexBasis: 140 }}>
          <Text as="h2" weight="bold" lines={2}>
            {words.customerLabel}
          </Text>
          <Text variant="sm" tone="muted" lines={1}>
            {words.institutionLabel}
          </Text>
        </Stack>
        <Stack align="end" gap={0} style={{ marginLeft: 'auto' }}>
          <Text weight="bold" numeric>
            {words.amount}
          </Text>
          <Text variant="sm" tone="muted">
            {words.amountCaption}
          </Text>
        </Stack>
        {onDismiss && embedded && <ModalCloseButton label={closeLabel} onPress={onDismiss} />}
      </Row>
      <Row wrap>
        <FulfillmentStatusMark
          status={order.fulfillmentStatus}
          statusKey={standingOf(order.displayStatusKey, order.paymentStatus)}
          label={order.displayStatusLabel}
        />
        <Text variant="sm" tone="muted">
          {countsLabel}
        </Text>
      </Row>
    </Stack>
  );
}

/**
 * Lists what suppliedLines returns, while the default count in the head is taken from the order's
 * full item list. The two can differ when something was not supplied.
 */
export const TicketQuantities = ({ items }: { items: readonly TicketItem[] }) => (
  <Section title="Items">
    <div>
      {suppliedLines(items).map((item) => (
        <ListRow key={item.id} dense title={item.productName} value={formatLineQuantityWithUnit(item)} />
      ))}
    </div>
  </Section>
);

interface PurchasedItemsProps {
  /**
   * Narrowed to three fields, so a caller can show the items without having the statuses that the
   * head needs.
   */
  order: Pick<TicketFacts['order'], 'id' | 'storeId' | 'items'>;
  currency: string;
}

/** With what has come back since. */
export function PurchasedItems({ order: { id, storeId, items }, currency }: PurchasedItemsProps) {
  // Returns are not part of the order passed in; they are read from the local database, and again
  // when the store or the sale changes.
  const { data: sale } = useLocalQuery((db) => loadReturnableSale(storeId, id, db), [storeId, id]);
  // Until the sale is there this map is empty, so the items show at once and the returned
  // quantities join them later. It is keyed by line id, which has to match the ids of the order's
  // items.
  const returned = new Map(sale?.items.map((line) => [line.id, line.returnedQuantity]));
  // The `||` passes over 0 as well as null: a selected quantity of 0 with a quantity of 3 reads as
  // 3. Boolean turns a missing or zero amount into false, so that no "0 returned" is written.
  const about = (item: TicketItem) =>
    dotted(
      `qty ${formatQuantityNumber(item.selectedQuantity || item.quantity || 0)}`,
      soldUnit(item),
      `${formatCurrency(item.unitPriceCents, currency)} ea`,
      Boolean(item.unavailableSelectedQuantity) &&
        `${formatQuantityNumber(item.unavailableSelectedQuantity ?? 0)} not supplied`,
      Boolean(returned.get(item.id)) && `${formatQuantityNumber(returned.get(item.id) ?? 0)} returned`,
    );
  // The sum at the right of each row is soldCents as recorded. It is not worked out from the unit
  // price and quantity beside it, so it need not equal their product.
  return (
    <Stack gap="sm">
      <MetaTitle as="h3">Purchased items</MetaTitle>
      {items.length === 0 && <Text tone="muted">No line items recorded for this sale.</Text>}
      {items.map((item) => (
        <Row key={item.id}>
          <Stack gap={0} grow>
            <Text lines={2}>{item.productName}</Text>
            <Text variant="sm" tone="muted">
              {about(item)}
            </Text>
          </Stack>
          <Text weight="semiBold" numeric>
            {formatCurrency(item.soldCents, currency)}
          </Text>
        </Row>
      ))}
    </Stack>
  );
}
