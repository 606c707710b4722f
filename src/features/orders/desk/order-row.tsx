/*
 * Draws one order as a row of the desk's list. The order is first boiled down to a few words: who
 * it is for, how it is paid, what is still owed and how far it has come. A wide row puts those
 * words in the subtitle and the progress in the middle; a narrow one moves the debt and the
 * progress to slots of their own. Ticking and opening go back to the list through callbacks that
 * take the order's id.
 */
import { memo } from 'react';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { wayOf } from '#lib/trade/orders/fulfillment-stage.ts';
import { dotted } from '#lib/values.ts';
import { isOrderCalledOff, orderOwing, orderStatusOf } from '#services/sales/fulfillment/orders/order-desk.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import { PART_PAID_MONEY_LABEL } from '#services/sales/part-paid.ts';
import { suppliedCents, type WithLinkedDue } from '#services/sales/records/linked-money.ts';
import { RETURNED_LABELS } from '#services/sales/records/money-status.ts';
import { Avatar, Checkbox, ListRow, moneyFigure, Stage, Text } from '#ui/index.ts';
import { SaleOriginBadge } from '../sale-origin-marks.tsx';
import { batchLabel, customerTitle, displayStage, tenderLabel } from './order-words.ts';
import styles from './orders.module.css';

interface OrdersQueueRowProps {
  order: WithLinkedDue;
  currency: string;
  timeZone: string;
  selected: boolean;
  batchSelected: boolean;
  /** On a phone the tick boxes appear with the first long press. */
  showsTick: boolean;
  wide: boolean;
  /**
   * Both callbacks take an id, so the list can hand the same function to its rows. A new function
   * on each render would defeat the memo below.
   */
  onPress(id: string): void;
  onToggleSelect(id: string): void;
}

/** The screen is drawn anew for each step of the open order, which concerns few rows. */
export const OrdersQueueRow = memo((props: OrdersQueueRowProps) => {
  const { order, currency, timeZone, wide } = props;
  const toggle = () => props.onToggleSelect(order.id);
  const title = customerTitle(order);
  const { owedCents, partPaid } = orderOwing(order);
  // Null for an order that was undone. The money word and the stage bar then both drop out, and
  // the plain status text remains.
  const stage = displayStage(order);
  // "On Account" alone reads as if it were still owed.
  const isPaidSince = stage && owedCents === 0 && PAID_LATER.includes(order.paymentMethod);
  // A label for returned money wins over "Paid". An account order that owes 0 reads "Paid"; one
  // that still owes 500 cents gets no word here, because the debt is written out separately.
  const money = (stage && RETURNED_LABELS.get(order.paymentStatus)) || (isPaidSince && 'Paid');
  const tender = tenderLabel(order);
  const when = dotted(formatStoreDate(order.createdAt, timeZone), batchLabel(order));
  // The debt is left out on purpose: the wide subtitle sets it between tender and date, the narrow
  // row shows it as detail, and the spoken label adds it last.
  const about = dotted(tender, money, when);
  // False when nothing is owed, which also switches off the hint built from it.
  const owed =
    owedCents > 0 && dotted(partPaid && PART_PAID_MONEY_LABEL, `Owes ${formatCurrency(owedCents, currency)}`);
  const hint = owed && (
    <Text weight="semiBold" tone={partPaid ? 'warning' : undefined} className={styles.owed}>
      {owed}
    </Text>
  );
  const status = fulfillmentStatusLabel(orderStatusOf(order));
  // The bar counts from 1: a stage at index 2 of a way with five stages is drawn as 3 of 5.
  // Without a way the status is written out instead, in the danger tone if the order was called
  // off.
  const way = stage && wayOf(stage);
  const progress = way ? (
    <Stage label={status} at={way.indexOf(stage) + 1} of={way.length} />
  ) : (
    <Text variant="xs" weight="semiBold" tone={isOrderCalledOff(order) ? 'danger' : undefined}>
      {status}
    </Text>
  );
  return (
    <ListRow
      className={styles.row}
      leading={
        <>
          {props.showsTick && (
            <Checkbox aria-label={`Select ${title}`} checked={props.batchSelected} onChange={toggle} />
          )}
          {(wide || !props.showsTick) && (
            <Avatar name={title} seed={order.customerId ?? order.id} sign={walkInSign(title)} />
          )}
        </>
      }
      title={title}
      titleBadge={order.origin === 'field' && <SaleOriginBadge origin="field" />}
      subtitle={
        wide && hint ? (
          <>
            {tender} · {hint} · {when}
          </>
        ) : (
          about
        )
      }
      detail={!wide && hint}
      middle={wide && <span className={styles.stage}>{progress}</span>}
      note={!wide && <span className={styles.narrowStage}>{progress}</span>}
      {...moneyFigure(suppliedCents(order), currency)}
      selected={props.selected}
      accessibilityLabel={[title, about, formatCurrency(suppliedCents(order), currency), status, owed]
        .filter(Boolean)
        .join(', ')}
      onPress={() => props.onPress(order.id)}
      onLongPress={toggle}
    />
  );
});
