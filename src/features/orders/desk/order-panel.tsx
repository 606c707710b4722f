/*
 * Shows one order in full and offers what can be done with it next. The caller decides which steps
 * and corrections there are; the panel makes one step its big button, following the stage chosen
 * on the stepper. When the order reaches another stage, that choice is dropped and a reading timer
 * starts, which the Enter shortcut must outlast before it acts. The goods, the money and the
 * warnings are drawn from the same order record.
 */
import { useEffect, useRef, useState } from 'react';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { useShortcut } from '#features/till/shortcuts/use-shortcut.ts';
import { formatStoreDate, formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { isAsideStage, wayOf } from '#lib/trade/orders/fulfillment-stage.ts';
import { suppliedLineCents } from '#lib/trade/orders/short-supply.ts';
import { dotted } from '#lib/values.ts';
import { withPrintWindow } from '#platform/print-document.ts';
import { prefersDigitalReceiptDelivery } from '#services/printing/capabilities.ts';
import {
  type DeskOrder,
  isOrderUndone,
  orderOwing,
  orderStatusOf,
} from '#services/sales/fulfillment/orders/order-desk.ts';
import { laterStageMessage } from '#services/sales/fulfillment/stages/status-words.ts';
import { suppliedCents } from '#services/sales/records/linked-money.ts';
import type { SaleItemRecord } from '#services/sales/records/types.ts';
import {
  AnchoredMenu,
  Avatar,
  Banner,
  Button,
  IconButton,
  ListRow,
  type MenuAction,
  Panel,
  Row,
  Stack,
  Steps,
  Text,
  Total,
  useAction,
  watchReadingTime,
} from '#ui/index.ts';
import { FeeToCollect } from '../delivery/fee-to-collect.tsx';
import { formatQuantityNumber } from '../line-quantity.ts';
import { OrderSalePaymentsSection } from '../order-sale-payments-section.tsx';
import { ignoreSecondClick } from '../queue-frame.tsx';
import { FulfillmentStatusMark } from '../status-mark.tsx';
import {
  batchLabel,
  customerTitle,
  displayStage,
  formatOrderDetailTitle,
  paidByLabel,
  STAGE_STEPS,
  tenderLabel,
} from './order-words.ts';
import styles from './orders.module.css';

/** An Enter this soon after a step is the second half of a double press, and no stage can be taken back. */
const DOUBLE_PRESS_MS = 500;

/**
 * Says where the money for goods not supplied stands. Apart from the first, a sentence appears
 * only for an amount above zero. With 1000 cents missing, 600 booked, 0 credited and 400
 * unrefunded, it names the 1000, the 600 and the 400, and the 400 turns the banner into a warning.
 */
function ShortSupply({ order, currency }: { order: DeskOrder; currency: string }) {
  const { shortSupplyGoodsCents: missing, shortUnrefundedCents: refund } = order;
  const { shortRefundedCents: booked, shortCreditedCents: credited } = order;
  // With nothing missing the banner stays away, whatever the other amounts are.
  if (!missing) return null;
  return (
    <Banner tone={refund > 0 ? 'warning' : undefined}>
      {`${formatCurrency(missing, currency)} not supplied.`}
      {booked > 0 && ` A refund of ${formatCurrency(booked, currency)} is booked.`}
      {credited > 0 && ` ${formatCurrency(credited, currency)} is credited to the customer's account.`}
      {refund > 0 && ` The refund of ${formatCurrency(refund, currency)} is not recorded here.`}
    </Banner>
  );
}

/**
 * Shows what was supplied, not what was ordered: with 5 selected and 2 unavailable the count reads
 * 3 and the note "2 short". suppliedLineCents takes the line's amount as lineTotalCents, so the
 * subtotal is passed under that name.
 */
function Line({ item, currency }: { item: SaleItemRecord; currency: string }) {
  const missing = item.unavailableSelectedQuantity;
  return (
    <ListRow
      dense
      className={styles.line}
      leading={
        <Text numeric className={styles.count}>
          {formatQuantityNumber(item.selectedQuantity - missing)}
        </Text>
      }
      title={item.productName ?? 'Item'}
      subtitle={item.selectedUomName}
      value={formatCurrency(suppliedLineCents({ ...item, lineTotalCents: item.subtotalCents }), currency)}
      note={missing > 0 && `${formatQuantityNumber(missing)} short`}
      noteTone="warning"
    />
  );
}

interface OrderPanelProps {
  order: DeskOrder;
  /**
   * The first that every order takes is the big button, unless another stage is chosen on the stepper. All stand in the
   * menu.
   */
  steps: readonly MenuAction[];
  /** Edit, return, cancel, void. Enter never takes one of these. */
  corrections: readonly MenuAction[];
  /**
   * While set, Enter and the menu are off and the big button shows as loading.
   */
  busy: boolean;
  /** Nobody has chosen this order yet, and Enter must not take it a step further. */
  isUnasked: boolean;
  currency: string;
  timeZone: string;
}

export function OrderPanel({ order, steps, corrections, busy, isUnasked, currency, timeZone }: OrderPanelProps) {
  // Can be empty. A status mark then takes the place of the stepper, and a banner tells about the
  // later stage unless the order is undone.
  const stage = displayStage(order);
  const [chosenStage, setChosenStage] = useState<string | null>(null);
  // A chosen stage that is no longer among the steps falls through to the first one that is not
  // aside. If only aside stages are left, there is no big button until one of them is chosen.
  const next = steps.find(({ key }) => key === chosenStage) ?? steps.find(({ key }) => !isAsideStage(key));
  // The receipt code is loaded when printing, not with the panel. withPrintWindow is given the
  // function rather than a started promise, so the reprint begins when it says so.
  const print = useAction(() => {
    const reprint = async () => (await import('#services/printing/order-receipt.ts')).reprintOrderReceipt(order);
    return prefersDigitalReceiptDelivery() ? withPrintWindow(reprint) : reprint();
  });
  // Infinity lets Enter work at once on the stage the panel opened with; only a change of stage
  // puts a real timer here. A ref is enough, since nothing drawn depends on it.
  const arrival = useRef({ stage, readingTime: () => Infinity });
  useEffect(() => {
    // The effect also runs on mount, where the stage is still the same. Without this return the
    // timer would start then and hold back the first Enter.
    if (arrival.current.stage === stage) return;
    arrival.current = { stage, readingTime: watchReadingTime() };
    // The choice was made for the stage before and must not steer the big button after the move.
    setChosenStage(null);
  }, [stage]);
  // The time is read at the key press. A reading time of 200 or exactly 500 is refused, and 501
  // runs the step; without a next step nothing happens.
  useShortcut('primaryContinue', () => arrival.current.readingTime() > DOUBLE_PRESS_MS && next?.onPress(), {
    enabled: !busy && !isUnasked,
  });

  const { owedCents } = orderOwing(order);
  // The due date shows only until the order is delivered or undone. If a condition fails, the
  // value is falsy and the line under the customer falls back to the delivery time.
  const due =
    stage !== 'delivered' &&
    !isOrderUndone(order) &&
    order.expectedDeliveryAt &&
    `Due ${formatStoreDate(order.expectedDeliveryAt, timeZone)}`;
  const delivered = order.deliveredAt && `Delivered ${formatStoreDateTime(order.deliveredAt, timeZone)}`;
  const batch = batchLabel(order);
  // The rule is drawn only between two groups, so it can't open or close the menu.
  const rule = steps.length > 0 && corrections.length > 0 ? [{ key: 'rule', type: 'separator' } as const] : [];
  // Return gets a button of its own only when no step is left for the big one. It stays in the
  // menu too.
  const takeBack = !next && corrections.find(({ key }) => key === 'return');
  // On the stepper a stage can be pressed only if it is the current one or among the steps. The
  // footer shows the debt where there is one: 1200 owed reads "Owes" 1200, while 0 owed with 4500
  // supplied reads "Total" 4500. ignoreSecondClick is set on the capture phase around the big
  // button, so it sees a click before the button does.
  return (
    <Panel
      title={formatOrderDetailTitle(order)}
      actions={
        <>
          <IconButton icon="print-outline" label="Print receipt" loading={print.busy} onPress={print.run} />
          {(steps.length > 1 || corrections.length > 0) && (
            <AnchoredMenu items={[...steps, ...rule, ...corrections]} runSingleItemDirectly={false} disabled={busy}>
              <IconButton icon="ellipsis-horizontal" label="More for this order" />
            </AnchoredMenu>
          )}
        </>
      }
      top={
        <>
          <Row>
            <Avatar
              name={customerTitle(order)}
              seed={order.customerId ?? order.id}
              sign={walkInSign(order.customerName)}
            />
            <Stack gap={0} grow>
              <Text weight="semiBold">{phoneText(order.customerPhone) || customerTitle(order)}</Text>
              <Text variant="sm" tone="muted" numeric>
                {dotted(formatStoreDateTime(order.createdAt, timeZone), due || delivered, batch && `Batch ${batch}`)}
              </Text>
              {order.deliveryAddress && <Text variant="sm">{order.deliveryAddress}</Text>}
            </Stack>
          </Row>
          {stage ? (
            <Steps
              label="Stage"
              steps={STAGE_STEPS.filter(({ key }) => wayOf(stage).includes(key)).map((step) => ({
                ...step,
                disabled: step.key !== stage && !steps.some(({ key }) => key === step.key),
              }))}
              current={stage}
              chosen={next?.key === chosenStage ? chosenStage : null}
              onSelect={setChosenStage}
            />
          ) : (
            <FulfillmentStatusMark status={orderStatusOf(order)} style={{ alignSelf: 'start' }} />
          )}
        </>
      }
      footer={
        <>
          <Total
            label={owedCents > 0 ? 'Owes' : 'Total'}
            note={dotted(paidByLabel(order.paidBy) || tenderLabel(order), stage && order.moneyStatusLabel)}
            cents={owedCents || suppliedCents(order)}
            currency={currency}
          />
          {next && (
            <Stack onClickCapture={ignoreSecondClick}>
              <Button
                size="next"
                title={next.label}
                keyHint={isUnasked ? undefined : 'Enter'}
                loading={busy}
                onPress={next.onPress}
              />
            </Stack>
          )}
          {takeBack && (
            <Button
              variant="secondary"
              size="lg"
              title={takeBack.label}
              icon={takeBack.icon}
              onPress={takeBack.onPress}
            />
          )}
        </>
      }
    >
      {!stage && !isOrderUndone(order) && <Banner>{laterStageMessage(order.fulfillmentStatus)}</Banner>}
      {order.notes && <Text as="p">{order.notes}</Text>}
      {order.items.map((item) => (
        <Line key={item.id} item={item} currency={currency} />
      ))}
      <ShortSupply order={order} currency={currency} />
      <FeeToCollect storeId={order.storeId} saleId={order.id} currency={currency} />
      <OrderSalePaymentsSection
        saleId={order.id}
        currencyCode={currency}
        // A paid order has its whole total there, also where less was packed.
        paidCents={Math.min(order.amountReceivedCents ?? 0, suppliedCents(order))}
      />
    </Panel>
  );
}
