/*
 * Draws the detail of one delivery order: address, delivery date, delivery fee, receipt printing
 * and quantities. What is shown, drafts included, arrives through one props object, which the body
 * spreads whole into its head, date and fee sections, so a single flat interface serves them all.
 * Edits go the other way through callbacks: a section reports a start, a draft change, a cancel or
 * a confirm, and what it draws next depends on the flags the parent hands back.
 */
import {
  DELIVERY_SETTLEMENT_OPTIONS,
  type DeliverySettlement,
  deliverySettlementLabel,
  deliverySettlementOption,
} from '#services/sales/fulfillment/delivery/delivery-fee.ts';
import {
  Button,
  DatePickerField,
  FilterChip,
  MoneyField,
  moneyAsText,
  Row,
  Section,
  Stack,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import { type TicketFacts, TicketHead, TicketQuantities } from '../ticket-parts.tsx';

interface DeliveryDetailProps extends TicketFacts {
  /**
   * An intersection, so an order passed here must satisfy the shared ticket parts as well as the
   * four delivery fields below.
   */
  order: TicketFacts['order'] & {
    deliveryAddress: string | null;
    deliveryDateLocked: boolean;
    deliveryPaymentStatus: string;
    /**
     * Compared with zero to decide whether there is a fee to collect. The amount on screen doesn't
     * come from here but ready formatted in chargeValueLabel.
     */
    shippingCents: number;
  };
  canEdit: boolean;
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
  onStartEditDate(): void;
  onCancelEditDate(): void;
  onChangeDateDraft(date: string): void;
  onConfirmDate(): void;
  onStartEditCharge(): void;
  onCancelEditCharge(): void;
  onChangeChargeDraft(amount: string): void;
  onSaveCharge(): void;
  /**
   * 'unset' can be shown but not sent: the type keeps it out, so a settlement once picked can't be
   * put back to unset from here.
   */
  onChangeSettlement(settlement: Exclude<DeliverySettlement, 'unset'>): void;
  /**
   * Optional. Without it the button for marking the fee collected is not drawn, even where the fee
   * could be collected.
   */
  onMarkDeliveryCollected?(): void;
  onPrint(): void;
}

/**
 * The lock decides what is offered. An unlocked date shows "Needs confirm" until the order is
 * delivered, and its editor has no Cancel, because there is no closed state to go back to. A
 * locked date gets Cancel, and its confirm button speaks of an update.
 */
function DeliveryDate(props: DeliveryDetailProps) {
  const locked = props.order.deliveryDateLocked;
  // An unlocked date is open for editing at once, while a locked one waits for isEditingDate. With
  // canEdit and the lock both true and isEditingDate false, this is false, and the date stands as
  // text beside "Change date".
  const editing = props.canEdit && (!locked || props.isEditingDate);
  const change = props.canEdit && !editing && (
    <Button title="Change date" icon="calendar-outline" variant="ghost" onPress={props.onStartEditDate} />
  );
  return (
    <Section title="Delivery date" action={change}>
      <Stack gap="md">
        <Row gap="sm" wrap>
          <Text weight="semiBold">{props.dateStatusLabel}</Text>
          {!locked && props.order.displayStatusKey !== 'delivered' && (
            <StatusBadge label="Needs confirm" tone="warning" />
          )}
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

/**
 * The amount and the payer are edited separately. The amount swaps between a text row and a field,
 * where Enter saves as the button does. The payer has no draft: a press on a chip calls
 * onChangeSettlement at once, and the chips stay disabled while isSavingSettlement is set.
 */
function DeliveryFee(props: DeliveryDetailProps) {
  const { order, settlement, isEditingCharge, isSavingSettlement, onMarkDeliveryCollected } = props;
  // All three must hold. 'store_collect' with 'unpaid' and 500 cents can show the button; the same
  // order with 0 cents can't, as there is nothing to collect.
  const isCollectable =
    settlement === 'store_collect' && order.deliveryPaymentStatus === 'unpaid' && order.shippingCents > 0;
  const edit = props.canEdit && (
    <Button title="Edit amount" icon="pencil-outline" variant="ghost" onPress={props.onStartEditCharge} />
  );
  return (
    <Section title="Delivery fee" hint={props.goodsOnlyHint}>
      <Stack gap="md">
        {isEditingCharge ? (
          <>
            <MoneyField
              label="Fee amount"
              prefix={undefined}
              align="start"
              {...moneyAsText(props.chargeInputValue, props.onChangeChargeDraft)}
              autoFocus
              onKeyDown={(event) => event.key === 'Enter' && props.onSaveCharge()}
            />
            <Row gap="sm" justify="end">
              <Button title="Cancel" variant="secondary" onPress={props.onCancelEditCharge} />
              <Button title="Save" loading={props.isSavingCharge} onPress={props.onSaveCharge} />
            </Row>
          </>
        ) : (
          <Row justify="space-between">
            <Text weight="semiBold" numeric>
              {props.chargeValueLabel}
            </Text>
            {edit}
          </Row>
        )}
        <Text variant="sm" tone="muted">
          Who pays
        </Text>
        <Row wrap role="group" aria-label="Who pays delivery fee">
          {DELIVERY_SETTLEMENT_OPTIONS.map(({ id, label }) => (
            <FilterChip
              key={id}
              label={label}
              selected={id === settlement}
              disabled={isSavingSettlement || !props.canEdit}
              onPress={() => props.onChangeSettlement(id)}
            />
          ))}
        </Row>
        <Text variant="sm" tone="muted">
          {deliverySettlementOption(settlement)?.hint ??
            'Pick how this fee is settled. It never adds to the goods total or Due.'}
        </Text>
        <Text
          variant="sm"
          weight="semiBold"
        >{`${deliverySettlementLabel(settlement)} · ${props.settlementStatusLabel}`}</Text>
        {isCollectable && props.canEdit && onMarkDeliveryCollected && (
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
  // In the head, the amount and labels come after the spread, so they win over props of the same
  // name. The address section is left out for null and for an empty text alike.
  return (
    <Stack gap="group">
      <TicketHead
        {...props}
        amount={props.goodsTotalLabel}
        amountCaption="Goods"
        closeLabel="Close delivery detail"
        backLabel="Back to delivery queue"
      />
      {props.order.deliveryAddress && (
        <Section title="Deliver to">
          <Text as="p">{props.order.deliveryAddress}</Text>
        </Section>
      )}
      <DeliveryDate {...props} />
      <DeliveryFee {...props} />
      <Button
        title="Print receipt"
        icon="print-outline"
        variant="secondary"
        loading={props.isPrinting}
        onPress={props.onPrint}
      />
      <TicketQuantities items={props.order.items} />
    </Stack>
  );
}
