/*
 * Shows the counter's queue of live tickets, or the page of the one that is selected. Tickets are
 * read from the local database and then marked with the holds kept in this screen's state; the
 * ticket page reports selections and holds back here. An empty queue can be filled with made-up
 * preview tickets.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { isTicketClosed, loadLiveCounterTickets } from '#services/sales/fulfillment/counter/counter-ticket.ts';
import { buildCounterMockTickets } from '#services/sales/fulfillment/counter/preview-tickets.ts';
import { Banner, Button, EmptyState, LoadState, Page, WORDS_TO_COME } from '#ui/index.ts';
import { useOrderViewer } from '../use-order-viewer.ts';
import { CounterQueue, QueueStrip } from './counter-queue.tsx';
import { CounterTicketPage } from './counter-ticket-page.tsx';

export function CounterModeScreen() {
  const { storeId, scope } = useOrderViewer();
  const currency = useTillCurrency();
  // Holds the id, not the ticket, so each reload shows fresh data. If the ticket drops out of the
  // list, the screen falls back to the queue.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  // Holds live only in this state and are gone once the screen unmounts.
  const [heldIds, setHeldIds] = useState<readonly string[]>([]);
  const [wantsPreview, setWantsPreview] = useState(false);
  const live = useLocalQuery(
    (db) => loadLiveCounterTickets(storeId, undefined, scope, db),
    [storeId, JSON.stringify(scope)],
  );

  // A real order ends the preview.
  const isPreview = wantsPreview && live.data?.length === 0;
  const tickets = isPreview
    ? buildCounterMockTickets()
    : (live.data ?? []).map((ticket) => ({
        ...ticket,
        onHold: heldIds.includes(ticket.id) && !isTicketClosed(ticket),
      }));
  const open = tickets.filter((ticket) => !isTicketClosed(ticket));
  const selected = tickets.find(({ id }) => id === selectedId);
  const notice = isPreview && (
    <Banner
      action={<Button title="End preview" size="sm" variant="secondary" onPress={() => setWantsPreview(false)} />}
    >
      These tickets are made up, and take no steps.
    </Banner>
  );

  if (selected) {
    const others = open.filter(({ id }) => id !== selected.id);
    // Held tickets come last: with A selected, B held and C waiting, the next is C, and B only
    // once C is closed.
    const next = others.find(({ onHold }) => !onHold) ?? others[0];
    function hold(held: boolean): void {
      // Removing the id first keeps it from being listed twice.
      const rest = heldIds.filter((id) => id !== selectedId);
      setHeldIds(held && selectedId ? [...rest, selectedId] : rest);
      // Holding a ticket moves on to the next one, or to the queue if there is none; taking it off
      // hold stays put.
      if (held) setSelectedId(next?.id ?? null);
    }
    // The key gives each ticket a fresh page, so an open sheet or an asked sum can't carry over to
    // another customer.
    return (
      <CounterTicketPage
        key={selected.id}
        ticket={selected}
        storeId={storeId}
        currency={currency}
        top={notice || <QueueStrip tickets={tickets} currentId={selected.id} onSelect={setSelectedId} />}
        nextOpenId={next?.id}
        onSelect={setSelectedId}
        onHold={hold}
      />
    );
  }
  const nothing = (
    <EmptyState
      icon="storefront-outline"
      title="Nobody is waiting"
      description="Orders to hand over or send out show up here."
      actionLabel="See a preview"
      onAction={() => setWantsPreview(true)}
    />
  );
  // Emptiness is judged by `tickets`, not by the loaded data, because during a preview the loaded
  // list is empty while there are tickets to draw.
  return (
    <Page subtitle={live.data ? `${open.length} open` : WORDS_TO_COME}>
      {notice}
      <LoadState of={live} empty={nothing} isEmpty={() => tickets.length === 0}>
        {() => <CounterQueue tickets={tickets} currency={currency} onSelect={setSelectedId} />}
      </LoadState>
    </Page>
  );
}
