/*
 * Runs the order desk: a filtered list on one side and the open order on the other. The filters
 * feed the list query, whose rows supply the first order to open, the ticked orders and the
 * export. The open order is loaded separately by its id, and its steps, corrections and dialogs
 * come from hooks that share the viewer and the store's currency and time zone. Much of the state
 * serves one question: whether the open order was chosen by somebody, and so must stay, or was
 * opened by the screen, and may be swapped.
 */
import { useCallback, useEffectEvent, useState } from 'react';
import { OlderSalesNotice } from '#features/shared/older-sales-notice.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { errorMessage, toggled } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { showErrorToast } from '#platform/toast.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import { loadDeskOrder, orderStatusOf, ordersCsv } from '#services/sales/fulfillment/orders/order-desk.ts';
import { type BulkActionId, deriveBulkActions } from '#services/sales/fulfillment/stages/bulk-actions.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import {
  Button,
  EmptyState,
  LoadState,
  NoResults,
  Panel,
  PhoneAction,
  Stack,
  useMinPageWidth,
  useOnShown,
  useOpenFirst,
  useResponsive,
  useTabTitle,
  VirtualList,
  WorkPage,
} from '#ui/index.ts';
import { useFulfilmentMode } from '../use-fulfillment-mode.ts';
import { useOrderViewer } from '../use-order-viewer.ts';
import { OrderBulkActionBar } from './bulk-bar.tsx';
import { DeskMenu } from './desk-menu.tsx';
import { OrderSearch, StageFilters } from './order-filters.tsx';
import { OrderPanel } from './order-panel.tsx';
import { OrdersQueueRow } from './order-row.tsx';
import { stepsOf } from './order-steps.ts';
import styles from './orders.module.css';
import { useNewOrder } from './use-new-order.tsx';
import { useOrderActions } from './use-order-actions.tsx';
import { useOrderCorrections } from './use-order-corrections.tsx';
import { NO_FILTERS, type OrderFilters, useOrderList } from './use-order-list.ts';

/** From here a row has room for its stage between the name and the amount. */
const WIDE_ROWS_MIN = 1024;

/** By then the list has been read anew after one came back to it. */
const FRESH_FOR_MS = 1000;

/**
 * A failed export ends in a toast, so callers need not await or catch it. The file is named after
 * the business date in the store's time zone, not the device's.
 */
const exportOrders = (orders: readonly SalesRecord[], timeZone: string) =>
  reportExportService
    .exportCsv(`orders_${businessDateInTimezone(nowMs(), timeZone)}`, ordersCsv(orders, timeZone))
    .catch((error) => showErrorToast(errorMessage(error, 'Could not export the orders')));

export function OrdersScreen() {
  const viewer = useOrderViewer();
  const { storeId } = viewer;
  const { mode } = useFulfilmentMode();
  const { isMobile } = useResponsive();
  const wide = useMinPageWidth(WIDE_ROWS_MIN);
  const place = { currency: useTillCurrency(), timeZone: useStoreTimezone(storeId) };
  const [filters, setFilters] = useState(NO_FILTERS);
  // May hold ids that the current filters hide. They stay ticked and count again once their rows
  // are back in view.
  const [tickedIds, setTickedIds] = useState<ReadonlySet<string>>(new Set());
  const [openId, setOpenId] = useState<string | null>(null);
  // True when the screen opened the order by itself. Only then may a change of the list put
  // another order in its place.
  const [isUnasked, setUnasked] = useState(false);
  const { openOrderId, openedAt } = useRouteParams();
  const [followedLink, setFollowedLink] = useState<string>();
  // Runs during render, so the linked order is set before anything is drawn. The remembered key
  // stops the state updates from looping. It includes openedAt, so a second link to the same
  // order, with 9 instead of 5 for example, is followed again even if the panel was closed in
  // between.
  if (openOrderId && followedLink !== `${openOrderId}:${openedAt}`) {
    setFollowedLink(`${openOrderId}:${openedAt}`);
    setOpenId(openOrderId);
    setUnasked(false);
  }
  const clearSelection = () => setTickedIds(new Set());

  const { desk, from, rows, isCurrent, countAt, showOlder } = useOrderList(viewer, filters, place.timeZone);
  // On a phone nothing opens by itself, since the open order would cover the list.
  const { isOpening, onUse } = useOpenFirst(!isMobile, openId !== null, {
    first: rows[0],
    openFirst(order) {
      setOpenId(order?.id ?? null);
      setUnasked(true);
    },
  });
  // The filters whose result has already been dealt with. They lag behind the chosen ones until
  // the rows are current; comparing earlier would test the open order against the old list.
  const [followed, setFollowed] = useState(filters);
  if (followed !== filters && isCurrent) {
    setFollowed(filters);
    // An order that nobody chose would otherwise stand beside a list that it is not in.
    if (isUnasked && !isMobile && !rows.some(({ id }) => id === openId)) setOpenId(rows[0]?.id ?? null);
  }
  // Whoever has just booked an order comes for that one. Later ones must not take the place of what is being read.
  const [firstWhenLeft, setFirstWhenLeft] = useState<string>();
  // An effect event, so that it reads the top row at the moment of leaving and not the one from
  // when the screen was shown.
  const leave = useEffectEvent(() => setFirstWhenLeft(rows[0]?.id));
  // The top row is noted on leaving and forgotten a second after coming back. Leaving again within
  // that second cancels the timer, so it cannot wipe the newer note.
  useOnShown(() => {
    const settled = setTimeout(() => setFirstWhenLeft(undefined), FRESH_FOR_MS);
    return () => {
      clearTimeout(settled);
      leave();
    };
  });
  // Left with order A on top and back with B on top: B opens, provided nobody chose A. The note is
  // cleared at once, so this happens once per return, and a change that comes after the second has
  // passed finds no note and leaves the panel alone.
  if (firstWhenLeft && rows[0] && rows[0].id !== firstWhenLeft) {
    setFirstWhenLeft(undefined);
    if (isUnasked && !isMobile) setOpenId(rows[0].id);
  }
  // Kept stable across renders because the memoized rows receive it. Choosing an order marks it as
  // asked for, which protects it from the swaps above.
  const choose = useCallback(
    (id: string) => {
      onUse();
      setOpenId(id);
      setUnasked(false);
    },
    [onUse],
  );
  // Gives null without touching the database while no order is open.
  const open = useLocalQuery(async (db) => (openId ? loadDeskOrder(storeId, openId, db) : null), [storeId, openId], {
    ahead: true,
  });
  const actions = useOrderActions({ viewer, ...place, clearSelection });
  const corrections = useOrderCorrections(viewer, place.currency);
  const newOrder = useNewOrder(storeId, place.currency);
  // Only what is in view: a filter must not hide an order that a bulk action would still change.
  const ticked = rows.filter(({ id }) => tickedIds.has(id));
  // The raw status is replaced by the one the desk shows, so the bulk actions are worked out from
  // the same status that the rows display.
  const bulk = deriveBulkActions(
    ticked.map((order) => ({ ...order, fulfillmentStatus: orderStatusOf(order) })),
    { canFulfill: viewer.canFulfil, fulfilmentMode: mode },
  );

  // Covers the rows as they are filtered now, while the bulk export takes just the ticked ones.
  const exportAll = useCallback(() => exportOrders(rows, place.timeZone), [rows, place.timeZone]);

  // The Record type demands an entry for each bulk action id, so a new action cannot be forgotten
  // here. Packing and locking only lead to a report and change nothing themselves.
  const onBulk: Record<BulkActionId, () => unknown> = {
    batch_assign: () => actions.openAssignPicker('batch', ticked),
    reassign: () => actions.openAssignPicker('reassign', ticked),
    mark_picked: () => actions.markPicked(ticked),
    pack: () => router.push('/packing-list-report'),
    lock_delivery: () => router.push('/delivery-schedule-report'),
    mark_delivered: () => actions.deliverAll(ticked),
    export: () => exportOrders(ticked, place.timeZone),
  };

  // Builds a new set each time, because React would not notice a change inside the old one. The
  // updater form lets the callback stay the same for all rows.
  const toggle = useCallback((id: string) => setTickedIds((ids) => new Set(toggled([...ids], id))), []);
  // On a phone a press ticks the row as soon as one visible order is ticked, and opens it
  // otherwise. Elsewhere a press opens the order even while others are ticked.
  const renderRow = (order: SalesRecord) => (
    <OrdersQueueRow
      {...place}
      order={order}
      wide={wide}
      selected={order.id === openId}
      batchSelected={tickedIds.has(order.id)}
      showsTick={!isMobile || ticked.length > 0}
      onPress={isMobile && ticked.length > 0 ? toggle : choose}
      onToggleSelect={toggle}
    />
  );

  const title = useTabTitle();

  const change = useCallback(
    (changes: Partial<OrderFilters>) => setFilters((filters) => ({ ...filters, ...changes })),
    [],
  );
  const filtering = { filters, onChange: change };
  // Compared by content: each change makes a new object, so filters set and then put back would
  // otherwise still count as filtering and show the wrong empty message.
  const isFiltered = JSON.stringify(filters) !== JSON.stringify(NO_FILTERS);
  const nothing = isFiltered ? (
    <NoResults title="No orders match" onClear={() => setFilters(NO_FILTERS)} />
  ) : (
    <EmptyState
      icon="reader-outline"
      title="No orders yet"
      description="Sales for later delivery and online orders wait here."
      {...(newOrder.start && { actionLabel: 'New order', onAction: newOrder.start })}
    />
  );
  const order = open.data;
  // The first order opens right after the list.
  const isComing = openId ? open.loading : isOpening || (desk.loading && !desk.data);
  // The key gives each order a panel of its own, so nothing typed or unfolded for one carries over
  // to the next. While the next order loads, corrections are withheld and the steps are busy.
  const panel = order ? (
    // While another order loads this one is still drawn, and must take no step in its name.
    <OrderPanel
      key={order.id}
      {...place}
      order={order}
      steps={stepsOf(order, mode, viewer, actions)}
      corrections={open.loading ? [] : corrections.actionsOf(order)}
      busy={actions.busy || open.loading}
      isUnasked={isUnasked}
    />
  ) : (
    <Panel>
      <LoadState of={isComing ? { ...open, data: undefined } : open}>
        {() => (
          <EmptyState
            icon="reader-outline"
            title="No order open"
            description={rows.length > 0 ? 'Choose one from the list.' : undefined}
          />
        )}
      </LoadState>
    </Panel>
  );

  // The panel counts as open only once its order has loaded. The dialogs of the three hooks are
  // drawn beside the page, so they do not depend on which panel or row is on screen.
  return (
    <>
      <WorkPage
        title={null}
        toolbar={<OrderSearch {...filtering} />}
        actions={
          <>
            {wide && newOrder.start && (
              <Button size="chrome" variant="secondary" icon="add" title="New order" onPress={newOrder.start} />
            )}
            <DeskMenu onNewOrder={wide || isMobile ? undefined : newOrder.start} onExport={exportAll} />
          </>
        }
        top={<StageFilters {...filtering} countAt={countAt} />}
        panel={panel}
        panelOpen={openId !== null && !open.loading}
        onPanelClose={() => setOpenId(null)}
      >
        <h1 className="sr">{title}</h1>
        <OlderSalesNotice from={from} />
        {(rows.length > 0 || isFiltered) && (
          <PhoneAction
            action={newOrder.start && { key: 'new', label: 'New order', icon: 'add', onPress: newOrder.start }}
          />
        )}
        <LoadState of={desk} empty={nothing} isEmpty={() => rows.length === 0}>
          {({ hasOlder }) => (
            <Stack gap="sm">
              <VirtualList surface label="Orders" rows={rows} renderRow={renderRow} />
              {hasOlder && (
                <Button title="Show older orders" variant="secondary" className={styles.older} onPress={showOlder} />
              )}
            </Stack>
          )}
        </LoadState>
        {ticked.length > 0 && (
          <OrderBulkActionBar
            {...bulk}
            count={ticked.length}
            busy={actions.busy}
            onClear={clearSelection}
            onAction={(id) => onBulk[id]()}
          />
        )}
      </WorkPage>
      {actions.dialog}
      {corrections.dialogs}
      {newOrder.dialog}
    </>
  );
}
