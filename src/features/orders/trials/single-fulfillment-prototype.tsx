/*
 * Puts an order on a four-step timeline, from received to handed over, mixing the store's latest
 * sales with demo orders. The steps don't alter an order in place: they compute a new one and pass
 * it up through onChange, and the top component lays these copies over the loaded orders by id.
 * Ticks, quantity changes and tenders therefore stay in memory. Finishing goes further: for a live
 * order it calls the delivery service before the copy is updated.
 */
import { type ReactNode, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { errorMessage } from '#lib/values.ts';
import {
  Banner,
  Button,
  Card,
  DetailPane,
  EmptyState,
  Icon,
  ListPane,
  Money,
  Placeholder,
  Pressable,
  Row,
  Stack,
  StatusBadge,
  showInfo,
  showSuccessToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { DetailHeading, QueueFrame, StepFooter, useQueueSplit } from '../queue-frame.tsx';
import { useOrderViewer } from '../use-order-viewer.ts';
import {
  adjustShortLine,
  applyTender,
  DEMO_ORDERS,
  finishOrder,
  flipInHand,
  MOMO,
  oneLess,
  stepItemsInHand,
  type TimelineOrder,
  toTimelineOrder,
} from './timeline-orders.ts';
import { TickLine } from './trial-parts.tsx';
import styles from './trials.module.css';
import { loadLatestSales } from './walk-up-tickets.ts';

type StepState = 'done' | 'active' | 'exception' | 'pending';

/**
 * A change hands over a complete replacement order, not a patch, and its id must stay the same
 * because the copies are stored by it.
 */
interface OrderProps {
  order: TimelineOrder;
  onChange(order: TimelineOrder): void;
}

const nameOf = (order: TimelineOrder) => `${order.customerName}${order.isLiveStoreData ? ' (Live DB)' : ''}`;

/**
 * The order of the checks matters: a delivered order shows as complete before any exception is
 * looked at, and one without an exception is ready to finish even when unpaid.
 */
function Standing({ order: { isDelivered, exceptionType } }: { order: TimelineOrder }) {
  if (isDelivered) return <StatusBadge label="Complete" tone="success" icon="checkmark-circle" />;
  if (!exceptionType) return <StatusBadge label="Ready to Finish" tone="primary" />;
  return <StatusBadge label={exceptionType === 'short_stock' ? 'Short Stock' : 'Payment Alert'} tone="danger" />;
}

interface StepProps {
  number: number;
  title: string;
  status: string;
  state: StepState;
  /** Marks the step as the one being worked on. What it holds shows either way. */
  opening?: { isOpen: boolean; toggle(): void };
  children?: ReactNode;
}

/**
 * The marker shows a tick when done, an exclamation mark for an exception and otherwise the
 * number. Without opening the title is plain text; with it the title becomes a button, though the
 * children are rendered in both cases.
 */
function Step({ number, title, status, state, opening, children }: StepProps) {
  const name = `${number}. ${title}`;
  return (
    <li className={styles.step} data-state={state}>
      <span className={styles.node}>
        {state === 'done' ? <Icon name="checkmark" /> : state === 'exception' ? '!' : number}
      </span>
      <Stack gap="xs" grow>
        <Text as="h3" weight="bold">
          {opening ? (
            <Pressable className={styles.opener} aria-expanded={opening.isOpen} onPress={opening.toggle}>
              {name} <Icon name={opening.isOpen ? 'chevron-up' : 'chevron-down'} />
            </Pressable>
          ) : (
            name
          )}
        </Text>
        <Text variant="sm" tone="muted">
          {status}
        </Text>
        {children}
      </Stack>
    </li>
  );
}

function ItemsStep({ order, onChange }: OrderProps) {
  const isShort = order.exceptionType === 'short_stock';
  const [isOpen, setOpen] = useState(false);
  // A short order is held open: pressing then stores false, so the step goes back to closed once
  // the shortage is resolved. Otherwise a press just flips the flag.
  const opening = { isOpen: isOpen || isShort, toggle: () => setOpen(!isOpen && !isShort) };
  // The shortage is tested first, so ticking all the lines does not clear it; adjusting a short
  // line does.
  const [state, status] = isShort
    ? (['exception', 'Short Stock Exception'] as const)
    : stepItemsInHand(order)
      ? (['done', 'All items picked'] as const)
      : (['active', 'Check items'] as const);
  // In the short demo order, the unticked oil line of 3 offers Adjust Qty to 2, while the ticked
  // sugar line offers no adjustment.
  return (
    <Step number={2} title="Items in Hand" state={state} status={status} opening={opening}>
      {order.items.map((line) => (
        <Row key={line.id}>
          <TickLine
            title={`${line.quantity}x ${line.name}`}
            subtitle={line.sku}
            ticked={line.inHand}
            disabled={order.isDelivered}
            onPress={() => onChange(flipInHand(order, line))}
          />
          {isShort && !line.inHand && (
            <Button
              size="sm"
              variant="outline"
              title={`Adjust Qty to ${oneLess(line)}`}
              onPress={() => onChange(adjustShortLine(order, line))}
            />
          )}
        </Row>
      ))}
      {isShort && (
        <Banner tone="danger" title="Stock discrepancy noted">
          {order.exceptionMessage ?? 'Items requested exceed available shelf stock.'}
        </Banner>
      )}
    </Step>
  );
}

function PaymentStep({ order, onChange }: OrderProps) {
  const hasFailed = order.exceptionType === 'payment_failed';
  // The failure is read from exceptionType, not from the payment status, so an unpaid order, or a
  // failed one whose exception has been cleared, shows as pending.
  const state = hasFailed ? 'exception' : order.paymentStatus === 'paid' ? 'done' : 'pending';
  // A live order must never look paid when no money was taken.
  const tender = (method: string) =>
    order.isLiveStoreData
      ? showInfo('Not taken here', 'Take this payment in Serve.')
      : onChange(applyTender(order, method));
  return (
    <Step
      number={3}
      title="Payment"
      state={state}
      status={`${order.paymentMethod} • ${order.paymentStatus.toUpperCase()}`}
    >
      {hasFailed && (
        <>
          <Banner tone="danger" title="MoMo Payment Timeout">
            {order.exceptionMessage} Switch to cash or retry prompt.
          </Banner>
          <Row wrap>
            <Button
              title={`Collect Cash (${formatCurrency(order.totalCents, 'GHS')})`}
              onPress={() => tender('Cash')}
            />
            <Button variant="outline" title="Resend Prompt" onPress={() => tender(MOMO)} />
          </Row>
        </>
      )}
    </Step>
  );
}

function Timeline({ order, onChange, onBack }: OrderProps & { onBack?(): void }) {
  const viewer = useOrderViewer();
  // A thrown error is turned into a message, so a refusal and a failure take the same path: a
  // string brings up the notice and leaves the order on screen as it was. An order object means
  // success and replaces the current one.
  const finish = useAction(async () => {
    const outcome = await finishOrder(order, viewer).catch((error) => {
      console.warn('[SingleFulfillmentPrototype] Could not update DB for live order finish:', error);
      return errorMessage(error, 'Could not check the payment on this order. Try again.');
    });
    if (typeof outcome === 'string') return showInfo('Not delivered', outcome);
    onChange(outcome);
    if (order.isLiveStoreData) showSuccessToast('Order fulfilled & saved to store ledger!');
  });
  // The items step is keyed on delivery, so finishing mounts it afresh and its opened state
  // returns to closed.
  return (
    <DetailPane
      header={
        <DetailHeading
          title={`#${order.number}`}
          subtitle={`${nameOf(order)} · ${order.customerPhone}`}
          backLabel="Back to the orders"
          onBack={onBack}
        />
      }
      footer={
        !order.isDelivered && (
          <StepFooter>
            <Button title="Finish order" loading={finish.busy} onPress={() => void finish.run()} />
          </StepFooter>
        )
      }
    >
      {order.isLiveStoreData && !order.isDelivered && (
        <Banner tone="warning">A real order: finishing marks it delivered, and takes no payment.</Banner>
      )}
      <ol className={styles.timeline}>
        <Step number={1} title="Order Received" state="done" status={`${order.channel} • ${order.timeAgo}`} />
        <ItemsStep key={String(order.isDelivered)} order={order} onChange={onChange} />
        <PaymentStep order={order} onChange={onChange} />
        <Step
          number={4}
          title="Handover"
          state={order.isDelivered ? 'done' : 'pending'}
          status={order.isDelivered ? 'Delivered' : 'Not handed over yet'}
        />
      </ol>
    </DetailPane>
  );
}

export function SingleFulfillmentPrototype() {
  const { storeId } = useOrderViewer();
  const live = useLocalQuery(async (db) => (await loadLatestSales({ storeId }, db)).map(toTimelineOrder), [storeId], {
    once: true,
  });
  // Edited copies by order id. They win over the loaded and demo orders and last until this
  // component unmounts.
  const [changed, setChanged] = useState<Record<string, TimelineOrder>>({});
  const [openedId, setOpenedId] = useState<string | null>(null);
  const isSplit = useQueueSplit();
  // Live orders come first; with no live data the demo orders stand alone. An edited demo-700102
  // replaces its original without moving in the list.
  const orders = [...(live.data ?? []), ...DEMO_ORDERS].map((order) => changed[order.id] ?? order);
  // Not before the live orders are here: a press meant for a demo order would land on a real one.
  const selected = orders.find(({ id }) => id === openedId) ?? (live.loading ? undefined : orders[0]);
  const back = () => setOpenedId(null);
  // The highlight is limited to the split layout; elsewhere the fallback order would look chosen
  // although nobody opened it.
  const cards = orders.map((order) => (
    <Card key={order.id} selected={isSplit && order === selected} onPress={() => setOpenedId(order.id)}>
      <Stack gap="xs">
        <Row wrap gap="xs" justify="space-between">
          <Text weight="bold">#{order.number}</Text>
          <Text variant="sm" tone="muted">
            {order.timeAgo}
          </Text>
        </Row>
        <Text lines={1}>{nameOf(order)}</Text>
        <Row justify="space-between">
          <Money cents={order.totalCents} currency="GHS" />
          <Standing order={order} />
        </Row>
      </Stack>
    </Card>
  ));
  // Keying the timeline by id gives each order its own component state, so nothing carries over
  // when another is opened. Changes are merged into the latest map, so a finish that ends late
  // keeps edits made to other orders meanwhile.
  return (
    <QueueFrame
      subtitle="A trial. Finishing a live order marks it delivered."
      top={
        live.error && (
          <Banner tone="danger">This outlet's orders could not be read. Only the demo orders are shown.</Banner>
        )
      }
      list={
        <ListPane>
          <Stack gap="sm" padding="sm">
            {live.loading && !live.data ? <Placeholder /> : cards}
          </Stack>
        </ListPane>
      }
      detail={
        selected && (
          <Timeline
            key={selected.id}
            order={selected}
            onChange={(order) => setChanged((all) => ({ ...all, [order.id]: order }))}
            onBack={isSplit ? undefined : back}
          />
        )
      }
      emptyDetail={<EmptyState icon="receipt-outline" title="Select an order" />}
      detailOpen={openedId !== null}
      onCloseDetail={back}
    />
  );
}
