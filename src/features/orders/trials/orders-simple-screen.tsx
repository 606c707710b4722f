/*
 * Lists the store's orders for today or all open ones, with the chosen order in a detail pane. The
 * view picks the filters of a local query, and demo mode swaps its result for sample orders
 * without stopping the query. Pressing a card stores its record, which the detail pane uses as a
 * starting point for its own lookup. Refreshing tries a sync first and rereads the local list
 * afterwards; fulfilling is left to Serve, which this screen only links to.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { attempt } from '#lib/attempt.ts';
import { formatStoreTime } from '#lib/calendar/index.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { endOfDay, startOfDay } from '#services/reports/orders/date-presets.ts';
import { asPacked } from '#services/sales/records/linked-money.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import {
  Button,
  Card,
  EmptyState,
  FilterChip,
  IconButton,
  ListPane,
  LoadState,
  Money,
  Row,
  Segmented,
  Stack,
  StatusBadge,
  Text,
  useAction,
  VirtualList,
} from '#ui/index.ts';
import { QueueFrame } from '../queue-frame.tsx';
import { FulfillmentStatusMark } from '../status-mark.tsx';
import { useOrderViewer } from '../use-order-viewer.ts';
import { InboxDetailPane, isDelivered } from './inbox-detail.tsx';
import { type InboxOrder, isSampleOrderId, SAMPLE_SALES_RECORDS } from './sample-orders.ts';

const VIEWS = [
  { id: 'today', label: 'Today' },
  { id: 'open', label: 'All open' },
] as const;

/**
 * The keys must match the ids in VIEWS: they type the view state and pick the empty text for it.
 */
const NOTHING = {
  today: { title: 'No orders today', description: 'New orders will appear here. Fulfil them in Serve.' },
  open: { title: 'No open orders', description: "Everything is delivered. Switch to Today to see this day's work." },
};

/**
 * Without a store id this returns an empty list and runs no query.
 */
async function loadList(storeId: string, view: keyof typeof NOTHING, db?: LocalDb): Promise<InboxOrder[]> {
  if (!storeId) return [];
  // False for the open view, and spreading false adds no fields, so that view sends no date
  // limits. Today's limits are worked out again at each load, so a reload after midnight moves to
  // the new day.
  const day = view === 'today' && { startDate: startOfDay(new Date()), endDate: endOfDay(new Date()) };
  // Both views share the queue and cancelled filters but differ on excludeSettledClean: false for
  // today, true for all open.
  const waiting = { fulfilmentQueueOnly: true, excludeSettledClean: !day, excludeCancelled: true };
  return (await salesService.getSalesRecords({ storeId, ...waiting, ...day }, db)).map(asPacked);
}

export function OrdersSimpleScreen() {
  const { storeId } = useOrderViewer();
  const currency = useTillCurrency();
  const [view, setView] = useState<keyof typeof NOTHING>('today');
  const [isDemo, setDemo] = useState(false);
  // Holds the record itself, not just its id, so the pane has something to show before its query
  // ends. A reload of the list does not update this copy.
  const [selected, setSelected] = useState<InboxOrder | null>(null);
  const orders = useLocalQuery((db) => loadList(storeId, view, db), [storeId, view]);
  // Only the rows and the error are replaced; the other fields still belong to the live query.
  // Clearing the error keeps a failed live read from covering the samples.
  const shown = isDemo ? { ...orders, data: SAMPLE_SALES_RECORDS, error: null } : orders;
  // The reload is chained so that it reads the list after the sync attempt has resolved; run side
  // by side, it could miss rows the sync brings in.
  const refresh = useAction(() =>
    attempt('[orders-simple] Sync failed', () => triggerForegroundSync()).then(orders.reload),
  );
  const close = () => setSelected(null);

  // Selection is compared by id, because a reload can yield new objects for the same orders.
  const renderRow = (order: InboxOrder) => (
    <Stack padding="xs">
      <Card selected={order.id === selected?.id} onPress={() => setSelected(order)}>
        <Stack gap="xs">
          <Row>
            <Text weight="bold">#{orderNumber(order.id, order.paymentRef)}</Text>
            {isSampleOrderId(order.id) && <StatusBadge label="DEMO" tone="warning" />}
            <Text variant="sm" tone="muted">
              {formatStoreTime(order.createdAt)}
            </Text>
          </Row>
          <Row justify="space-between">
            <Text lines={1}>{order.customerName ?? 'Walk-in'}</Text>
            <Money cents={order.totalCents} currency={currency} />
          </Row>
          <Row wrap>
            <FulfillmentStatusMark compact status={order.fulfillmentStatus} />
            <StatusBadge label={order.buyerPaid ? 'Paid' : 'Unpaid'} tone={order.buyerPaid ? 'success' : 'warning'} />
            {!isDelivered(order) && (
              <Text variant="sm" tone="muted">
                Prototype · open in Serve
              </Text>
            )}
          </Row>
        </Stack>
      </Card>
    </Stack>
  );
  // Loading the demo orders from here gives the list rows, which takes this empty state off the
  // screen.
  const nothing = (
    <EmptyState icon="receipt-outline" {...NOTHING[view]} actionLabel="Load demo orders" onAction={() => setDemo(true)}>
      <Text variant="sm" tone="muted">
        The inbox design
      </Text>
    </EmptyState>
  );
  const top = (
    <Row wrap padding="sm">
      <StatusBadge label="Inbox" tone="primary" />
      <Segmented label="Show" options={VIEWS} value={view} onChange={(id) => setView(id)} />
      <FilterChip
        label={isDemo ? 'Demo on' : 'Demo'}
        aria-label="Toggle demo data"
        selected={isDemo}
        onPress={() => setDemo(!isDemo)}
      />
      <IconButton
        icon={refresh.busy ? 'hourglass-outline' : 'refresh'}
        label="Refresh"
        onPress={() => void refresh.run()}
      />
      <Button
        size="sm"
        variant="outline"
        title="Serve"
        aria-label="Open Serve"
        onPress={() => router.push('/(tabs)/serve')}
      />
      <Button
        size="sm"
        variant="outline"
        title="Team workflow"
        aria-label="Open team workflow"
        onPress={() => router.push('/(tabs)/orders')}
      />
    </Row>
  );

  return (
    <QueueFrame
      subtitle="Comparison prototype. Fulfil tickets in Serve."
      top={top}
      list={
        <ListPane onRefresh={() => refresh.run()}>
          <LoadState
            of={shown}
            empty={nothing}
            skeleton={<EmptyState icon="hourglass-outline" title="Loading today's orders…" />}
          >
            {(rows) => <VirtualList label="Orders" rows={rows} renderRow={renderRow} />}
          </LoadState>
        </ListPane>
      }
      detail={
        selected && (
          <InboxDetailPane key={selected.id} record={selected} storeId={storeId} currency={currency} onClose={close} />
        )
      }
      first={shown.data?.[0]}
      openFirst={(order) => setSelected(order ?? null)}
      emptyDetail={<EmptyState icon="receipt-outline" title="Select an order" />}
      detailOpen
      onCloseDetail={close}
    />
  );
}
