/*
 * Shows the queue of open orders beside, or on a narrow page in place of, the ticket being served.
 * The queue hook owns the tickets and the selection; this screen adds which ticket was opened and
 * whether a link from another page opened it. A row press selects and opens a ticket, while a sale
 * id in the route does the same once the queue has loaded it. Commands run through the queue on
 * the selected ticket.
 */
import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { counted } from '#lib/quantity.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { showWarningToast } from '#platform/toast.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import type { FulfilmentTicket } from '#services/sales/fulfillment/tickets/types.ts';
import {
  Avatar,
  Card,
  EmptyState,
  Icon,
  ListPane,
  ListRow,
  LoadState,
  MetaTitle,
  moneyFigure,
  Stack,
  Text,
  useMinPageWidth,
  VirtualList,
} from '#ui/index.ts';
import { QueueFrame, useQueueSplit } from '../queue-frame.tsx';
import { useSupplyDrafts } from '../supply-line.tsx';
import { useOrderViewer } from '../use-order-viewer.ts';
import { firstRouteParam } from './ticket-route.ts';
import { TicketView } from './ticket-view.tsx';
import { formatProcessAge, handoverIcon } from './ticket-words.ts';
import { useServeQueue } from './use-serve-queue.ts';
import { useTicketCommands } from './use-ticket-commands.ts';

/** From here a row has its order's number, items and age on one line. */
const ONE_LINE_MIN = 1280;

const NO_TICKETS = (
  <EmptyState
    icon="receipt-outline"
    title="No tickets waiting"
    description="Open orders from this store will show up here. The queue is empty."
  />
);

export function ServeScreen() {
  const focusSaleId = firstRouteParam(useRouteParams().saleId);
  const queue = useServeQueue(useOrderViewer().storeId, { focusSaleId });
  const { tickets, selected, focusMissed, isLoading } = queue;
  const currency = useTillCurrency();
  const commands = useTicketCommands(selected, queue.run, currency);
  // Held here and not in TicketView, which is mounted anew for each ticket, so drafted quantities
  // survive a switch to another ticket and back.
  const drafts = useSupplyDrafts();
  const isSplit = useQueueSplit();
  const isWide = useMinPageWidth(ONE_LINE_MIN);
  // On a phone. When that ticket goes away the list comes back, not another customer's ticket.
  const [openedId, setOpenedId] = useState<string | null>(null);
  /** It was opened on another page, to which Back leads. */
  const [isLinked, setLinked] = useState(false);
  const leave = useSafeBackHandler('/orders');
  // Closes the ticket first, then either leaves for the page that linked here or lets the queue
  // release its selection.
  function closeDetail(): void {
    // A step back would otherwise only close the ticket.
    flushSync(() => setOpenedId(null));
    if (isLinked) leave();
    else queue.release();
  }
  // Opening from the list clears the link mark, so Back returns to the list even if the screen was
  // first reached through a link.
  function open(ticketId: string): void {
    queue.select(ticketId);
    setOpenedId(ticketId);
    setLinked(false);
  }
  // Only tickets with a next step count as waiting, so this number can be lower than the number of
  // rows.
  const waiting = tickets.filter(({ next }) => next).length;

  // True once loading is over and the queue has really selected the sale named in the route.
  // Opening earlier would set an id that does not match the selection.
  const isFocused = !isLoading && focusSaleId !== null && selected?.id === focusSaleId;
  // Clearing the route parameter makes the link count once. When focusSaleId turns null, isFocused
  // turns false and the rerun stops at the first line, so a ticket closed later is not opened
  // again.
  useEffect(() => {
    if (!isFocused) return;
    router.setParams({ saleId: null });
    setOpenedId(focusSaleId);
    setLinked(true);
  }, [isFocused, focusSaleId]);
  // Reduced to an id or null so that the effect below depends on a plain value: one missed sale
  // gives one toast, however often the screen draws again.
  const missedId = focusMissed && !isLoading ? focusSaleId : null;
  useEffect(() => {
    if (missedId) showWarningToast('This order is not on Process.');
  }, [missedId]);

  // On a wide page number, item count and age share the subtitle. On a narrower one the subtitle
  // keeps the number and the rest moves to the detail. The avatar is dropped only when the page is
  // split but not wide, where the list has the least room.
  function renderRow(ticket: FulfilmentTicket) {
    const [name, number] = [ticket.customerName, `#${ticket.code}`];
    const about = `${counted(ticket.lines.length, 'item')} · ${formatProcessAge(ticket.placedAt)}`;
    return (
      <ListRow
        leading={
          (isWide || !isSplit) && <Avatar name={name} seed={ticket.customerId ?? ticket.id} sign={walkInSign(name)} />
        }
        title={name}
        titleBadge={<Icon name={handoverIcon(ticket)} size={16} />}
        subtitle={isWide ? `${number} · ${about}` : number}
        detail={!isWide && about}
        {...moneyFigure(ticket.charges.totalCents, currency)}
        note={fulfillmentStatusLabel(ticket.stage ?? ticket.fulfillmentStatus)}
        noteTone={ticket.stage && !isAtOrPast(ticket.stage, 'packing') ? 'warning' : undefined}
        selected={isSplit && ticket.id === selected?.id}
        onPress={() => open(ticket.id)}
      />
    );
  }
  const list = (
    <ListPane header={queue.query.data && <MetaTitle>Open orders ({waiting})</MetaTitle>}>
      <LoadState of={queue.query} empty={NO_TICKETS}>
        {() => <VirtualList label="Open orders" rows={tickets} renderRow={renderRow} />}
      </LoadState>
      {/* Under a list that is still coming it would be pushed away. */}
      {(queue.query.data || queue.query.error) && (
        <Stack padding="md">
          <Card
            accessibilityLabel="Open Team flow: assign, batches, packing lists"
            onPress={() => router.push('/(tabs)/orders')}
          >
            <Text variant="sm" tone="muted">
              Assign staff, batches and packing lists live in the Team flow.
            </Text>
          </Card>
        </Stack>
      )}
    </ListPane>
  );

  // The key gives each ticket a fresh TicketView, so state inside it does not pass from one
  // customer to the next. The detail counts as open only while the opened id equals the selected
  // one, so a selection that moves by itself does not open anything. In the split layout there is
  // no back button, as the list stays in view.
  return (
    <QueueFrame
      subtitle={
        queue.query.data && (waiting > 0 ? `${waiting} waiting · Finish one order at a time` : 'No orders waiting')
      }
      list={list}
      detail={
        selected && (
          <TicketView
            key={selected.id}
            ticket={selected}
            queue={queue}
            drafts={drafts}
            commands={commands}
            currency={currency}
            onOpen={open}
            onBack={isSplit ? undefined : closeDetail}
            backLabel={isLinked ? 'Go back' : 'Back to process list'}
          />
        )
      }
      emptyDetail={
        <EmptyState
          icon="receipt-outline"
          title="Select an order"
          description="Choose a row to confirm goods, take payment, and hand over."
        />
      }
      detailOpen={openedId === selected?.id}
      onCloseDetail={closeDetail}
    />
  );
}
