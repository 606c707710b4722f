import {
  DELIVERY_SETTLEMENT_OPTIONS,
  type DeliverySettlement,
  deliverySettlementLabel,
  deliverySettlementOption,
} from '#services/sales/fulfilment/delivery-fee.ts';
import {
  Button,
  DatePickerField,
  FilterChip,
  HorizontalCarouselScrollView,
  IconButton,
  ListRow,
  Row,
  Section,
  Stack,
  StatusBadge,
  Text,
  TextField,
} from '#ui/index.ts';
import { formatLineQuantityWithUnit, formatQuantityNumber, type LineQuantity } from '../line-quantity.ts';
import { FulfillmentStatusMark } from '../status-mark.tsx';

interface DeliveryDetailProps {
  order: {
    fulfillmentStatus: string | null;
    displayStatusKey: string;
    displayStatusLabel: string;
    quantityTotal: number;
    items: readonly (LineQuantity & { id: string; productName: string | null })[];
    deliveryDateLocked: boolean;
    deliveryPaymentStatus: string;
    shippingCents: number;
  };
  customerLabel: string;
  institutionLabel: string;
  goodsTotalLabel: string;
  dateStatusLabel: string;
  dateDraftInput: string;
  isEditingDate: boolean;
  isLockingDate: boolean;
  chargeValueLabel: string;
  chargeInputValue: string;
  isEditingCharge: boolean;
  isSavingCharge: boolean;
  settlement: DeliverySettlement;
  settlementStatusLabel: string;
  isSavingSettlement: boolean;
  goodsOnlyHint: string;
  isPrinting: boolean;
  /** Beside the list, rather than in its place. */
  embedded?: boolean;
  onDismiss?(): void;
  onStartEditDate(): void;
  onCancelEditDate(): void;
  onChangeDateDraft(date: string): void;
  onConfirmDate(): void;
  onStartEditCharge(): void;
  onCancelEditCharge(): void;
  onChangeChargeDraft(amount: string): void;
  onSaveCharge(): void;
  onChangeSettlement(settlement: DeliverySettlement): void;
  onMarkDeliveryCollected?(): void;
  onPrint(): void;
}

function DeliveryDate(props: DeliveryDetailProps) {
  const locked = props.order.deliveryDateLocked;
  const editing = !locked || props.isEditingDate;
  const change = !editing && (
    <Button title="Change date" icon="calendar-outline" variant="ghost" onPress={props.onStartEditDate} />
  );
  return (
    <Section title="Delivery date" action={change}>
      <Stack gap="md">
        <Row gap="sm" wrap>
          <Text weight="semiBold">{props.dateStatusLabel}</Text>
          {!locked && <StatusBadge label="Needs confirm" tone="warning" />}
        </Row>
        {editing && (
          <>
            <DatePickerField
              label="Pick date"
              placeholder="Select date"
              value={props.dateDraftInput}
              onChange={props.onChangeDateDraft}
            />
            <Row gap="sm" justify="end" wrap>
              {locked && <Button title="Cancel" variant="secondary" onPress={props.onCancelEditDate} />}
              <Button
                title={locked ? 'Update confirmed date' : 'Confirm delivery date'}
                loading={props.isLockingDate}
                onPress={props.onConfirmDate}
              />
            </Row>
          </>
        )}
      </Stack>
    </Section>
  );
}

function DeliveryFee(props: DeliveryDetailProps) {
  const { order, settlement, isEditingCharge, isSavingSettlement, onMarkDeliveryCollected } = props;
  const isCollectable =
    settlement === 'store_collect' && order.deliveryPaymentStatus === 'unpaid' && order.shippingCents > 0;
  const edit = !isEditingCharge && (
    <Button title="Edit amount" icon="pencil-outline" variant="ghost" onPress={props.onStartEditCharge} />
  );
  return (
    <Section title="Delivery fee" hint={props.goodsOnlyHint} action={edit}>
      <Stack gap="md">
        {isEditingCharge ? (
          <>
            <TextField
              label="Fee amount"
              inputMode="decimal"
              placeholder="0.00"
              value={props.chargeInputValue}
              onChange={props.onChangeChargeDraft}
              onFocus={(event) => event.target.select()}
            />
            <Row gap="sm" justify="end">
              <Button title="Cancel" variant="secondary" onPress={props.onCancelEditCharge} />
              <Button title="Save" loading={props.isSavingCharge} onPress={props.onSaveCharge} />
            </Row>
          </>
        ) : (
          <Text weight="semiBold" numeric>
            {props.chargeValueLabel}
          </Text>
        )}
        <Text variant="sm" tone="muted">
          Who pays
        </Text>
        <HorizontalCarouselScrollView role="group" aria-label="Who pays delivery fee">
          {DELIVERY_SETTLEMENT_OPTIONS.map(({ id, label }) => (
            <FilterChip
              key={id}
              label={label}
              selected={id === settlement}
              disabled={isSavingSettlement}
              onPress={() => props.onChangeSettlement(id)}
            />
          ))}
        </HorizontalCarouselScrollView>
        <Text variant="sm" tone="muted">
          {deliverySettlementOption(settlement)?.hint ??
            'Pick how this fee is settled. It never adds to the goods total or Due.'}
        </Text>
        <Text
          variant="sm"
          weight="semiBold"
        >{`${deliverySettlementLabel(settlement)} · ${props.settlementStatusLabel}`}</Text>
        {isCollectable && onMarkDeliveryCollected && (
          <Button
            title="Mark delivery fee collected"
            variant="secondary"
            loading={isSavingSettlement}
            onPress={onMarkDeliveryCollected}
          />
        )}
      </Stack>
    </Section>
  );
}

/** One order of the delivery schedule. It holds no state: the screen around it does. */
export function DeliveryDetailBody(props: DeliveryDetailProps) {
  const { order, embedded, onDismiss } = props;
  return (
    <Stack gap="group">
      <Row gap="sm">
        {onDismiss && (
          <IconButton
            icon={embedded ? 'close' : 'arrow-back'}
            label={embedded ? 'Close delivery detail' : 'Back to delivery queue'}
            onPress={onDismiss}
          />
        )}
        <Stack grow gap={0}>
          <Text as="h2" weight="bold" lines={1}>
            {props.customerLabel}
          </Text>
          <Text variant="sm" tone="muted" lines={1}>
            {props.institutionLabel}
          </Text>
        </Stack>
        <Stack align="end" gap={0}>
          <Text weight="bold" numeric>
            {props.goodsTotalLabel}
          </Text>
          <Text variant="sm" tone="muted">
            Goods
          </Text>
        </Stack>
      </Row>
      <Row gap="sm" wrap>
        <FulfillmentStatusMark
          status={order.fulfillmentStatus}
          statusKey={order.displayStatusKey}
          label={order.displayStatusLabel}
        />
        <Text
          variant="sm"
          tone="muted"
        >{`${formatQuantityNumber(order.quantityTotal)} qty · ${order.items.length} items`}</Text>
      </Row>
      <DeliveryDate {...props} />
      <DeliveryFee {...props} />
      <Button
        title="Print receipt"
        icon="print-outline"
        variant="secondary"
        loading={props.isPrinting}
        onPress={props.onPrint}
      />
      <Section title="Items">
        {order.items.map((item) => (
          <ListRow key={item.id} dense title={item.productName} value={formatLineQuantityWithUnit(item)} />
        ))}
      </Section>
    </Stack>
  );
}
