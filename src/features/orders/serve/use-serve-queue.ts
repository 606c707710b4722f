/*
 * Holds the state of serving a queue: the tickets, the one selected and the lines ticked as in
 * hand. Each load is followed by an effect that picks the selection from the list and the linked
 * sale. Commands run on the selected ticket, and the ticket they return covers the loaded one
 * until other data arrives. Two refs steer this: honouredId is the link already followed, and
 * heldId the ticket to keep listed.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { applyTicketCommand } from '#services/sales/fulfillment/tickets/commands.ts';
import { loadFulfilmentQueue, loadFulfilmentTicket } from '#services/sales/fulfillment/tickets/load-tickets.ts';
import type { FulfilmentTicket, TicketCommand, TicketLine } from '#services/sales/fulfillment/tickets/types.ts';
import { fulfilmentQueueIncludeUnassigned } from '#services/sales/order-queue-scope.ts';
import { canOpenAsTicket, pickSelectedTicketId } from './ticket-route.ts';
import { useServeViewer } from './use-ticket-commands.ts';

export function useServeQueue(storeId: string, { focusSaleId }: { focusSaleId: string | null }) {
  const viewer = useServeViewer();
  const onlyMine = !usePermission().can('orders', 'read_all');
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [focusMissed, setFocusMissed] = useState(false);
  /** By ticket and line: how much was in hand. */
  const [ticks, setTicks] = useState<Record<string, Readonly<Record<string, number>>>>({});
  // `over` is the data that was loaded when the command began, compared by identity. Once a reload
  // brings a new list, the answer no longer applies and the loaded ticket shows again.
  const [answered, setAnswered] = useState<{ over: unknown; ticket: FulfilmentTicket } | null>(null);
  const honouredId = useRef<string>(null);
  // The ticket in hand stays listed when it is finished, or a second tap would take a step on the next customer's.
  const heldId = useRef<string>(null);
  // A link counts once. After it has been followed or overruled this gives null, so a reload does
  // not pull the user back to it.
  const newFocus = () => (focusSaleId === honouredId.current ? null : focusSaleId);

  async function load(db?: LocalDb): Promise<FulfilmentTicket[]> {
    if (!storeId) return [];
    const includeUnassigned = fulfilmentQueueIncludeUnassigned(onlyMine, viewer.jobRole);
    const queue = await loadFulfilmentQueue({ storeId, viewer, excludeSettled: true, onlyMine, includeUnassigned }, db);
    // A new link goes before the ticket in hand. If the queue lacks that sale, it is loaded by
    // itself and put first.
    const saleId = newFocus() ?? heldId.current;
    if (!saleId || queue.some(({ id }) => id === saleId)) return queue;
    const extra = await loadFulfilmentTicket({ storeId, saleId, viewer }, db);
    // A held ticket is kept at any stage, while one reached by a link must not be delivered yet.
    return extra && (saleId === heldId.current || canOpenAsTicket(extra.stage)) ? [extra, ...queue] : queue;
  }
  // The viewer is a new object on each render, so its JSON is the key; the object itself would
  // look changed every time.
  const query = useLocalQuery(load, [storeId, JSON.stringify(viewer), onlyMine, focusSaleId]);
  const { data, loading } = query;

  // As an effect event it reads the current selection and link without making the effect run again
  // when they change.
  const choose = useEffectEvent((listed: FulfilmentTicket[]) => {
    const focus = newFocus();
    const id = pickSelectedTicketId({
      focusSaleId: focus,
      ticketIds: listed.map(({ id }) => id),
      currentId: selectedId,
    });
    // With no link in the route the mark is cleared, so the same sale can be linked to again
    // later. A missed link is not marked, and is tried again on the next load.
    if (!focusSaleId) honouredId.current = null;
    if (focus && id) honouredId.current = heldId.current = id;
    setFocusMissed(focus !== null && id === null);
    setSelectedId(id);
  });
  useEffect(() => {
    // Choosing waits for the load to end, or a new link could be called missed on the strength of
    // the old list.
    if (data && !loading) choose(data);
  }, [data, loading]);

  const latest = answered?.over === data ? answered?.ticket : undefined;
  const tickets = (data ?? []).map((ticket) => (ticket.id === latest?.id ? latest : ticket));
  const selected = tickets.find(({ id }) => id === selectedId) ?? null;
  /** A tick goes when there is more to get than was ticked. */
  const lineTicks = ({ id, lines }: FulfilmentTicket): string[] =>
    lines.filter((line) => (ticks[id]?.[line.id] ?? 0) >= line.baseQuantity).map((line) => line.id);

  return {
    query,
    tickets,
    selected,
    viewer,
    focusMissed,
    isLoading: loading,
    refresh: query.reload,
    lineTicks,

    select(ticketId: string): void {
      honouredId.current = focusSaleId;
      // The comparison must come before the assignment below, which would make the two equal. The
      // reload lets a finished ticket that was held until now drop out.
      if (heldId.current !== ticketId) query.reload();
      heldId.current = ticketId;
      setFocusMissed(false);
      setSelectedId(ticketId);
    },

    /** Once it is finished, the ticket in hand leaves the list. */
    release(): void {
      heldId.current = null;
      query.reload();
    },

    toggleLine(ticket: FulfilmentTicket, { id, baseQuantity }: TicketLine): void {
      // The quantity is kept rather than a flag: a line ticked at 2 loses its tick if it grows to
      // 3 and keeps it if it falls to 1.
      const inHand = lineTicks(ticket).includes(id) ? 0 : baseQuantity;
      setTicks({ ...ticks, [ticket.id]: { ...ticks[ticket.id], [id]: inHand } });
    },

    async run(command: TicketCommand) {
      const ticketId = selected?.id ?? '';
      heldId.current = ticketId;
      const outcome = await applyTicketCommand({ ticketId, storeId, command, viewer });
      if (outcome.ticket) setAnswered({ over: data, ticket: outcome.ticket });
      // A rejected confirmation keeps the ticks, so nobody has to gather the goods again. The
      // updater form is needed because ticks may have changed during the wait.
      if (command.type === 'confirm_goods' && outcome.status !== 'rejected')
        setTicks((all) => ({ ...all, [ticketId]: {} }));
      return outcome;
    },
  };
}

export type ServeQueue = ReturnType<typeof useServeQueue>;
