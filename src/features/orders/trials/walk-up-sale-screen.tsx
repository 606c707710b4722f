/*
 * Shows a queue of walk-up tickets beside the one being served, and lets the user tick goods,
 * record payment and close the sale. Tickets are loaded for the viewer's store, and each edit is
 * laid over the loaded list by ticket id. The pane passes a ticket through a pure transition and
 * hands the whole result up; the screen stores it and both the card and the pane redraw from it.
 * The phase, totals and counts are derived again on each render, so they cannot drift from the
 * ticket.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import {
  Banner,
  Button,
  Card,
  cx,
  DetailPane,
  EmptyState,
  ListPane,
  LoadState,
  Money,
  Row,
  Stack,
  StatusBadge,
  showWarningToast,
  Text,
  Total,
} from '#ui/index.ts';
import { DetailHeading, QueueFrame, StepFooter, useQueueSplit } from '../queue-frame.tsx';
import { useOrderViewer } from '../use-order-viewer.ts';
import { TickLine } from './trial-parts.tsx';
import styles from './trials.module.css';
import {
  canCloseSale,
  closeSale,
  deriveCounterPhase,
  lineAmountCents,
  loadWalkUpTickets,
  markAllInHand,
  readyLineCount,
  recordTender,
  ticketTotalCents,
  toggleLineReady,
  type WalkUpTicket,
} from './walk-up-tickets.ts';

/**
 * Keyed by the results of deriveCounterPhase, so a phase added there needs an entry here before it
 * can be drawn.
 */
const PHASES = {
  waiting: { label: 'Waiting', tone: 'neutral' },
  serving: { label: 'Serving', tone: 'warning' },
  ready: { label: 'Ready', tone: 'primary' },
  closed: { label: 'Closed', tone: 'success' },
} as const;

/**
 * Covers each payment method a ticket can hold except null, which paymentLabel turns into the
 * prompt to collect at the counter.
 */
const PAID = { marketplace: 'Paid online', momo: 'Paid · MoMo', cash: 'Paid · cash' };

const cedi = (cents: number) => formatCurrency(cents, 'GHS');
const channelLabel = ({ channel }: WalkUpTicket) => (channel === 'walk_in' ? 'Walk-in' : 'Marketplace pickup');
const paymentLabel = ({ paymentMethod }: WalkUpTicket) => (paymentMethod ? PAID[paymentMethod] : 'Collect at counter');

/**
 * The card computes its total once, for both the visible amount and the spoken label, so the two
 * agree. A closed ticket is dimmed, but not while it is selected, so the one being looked at stays
 * readable.
 */
function TicketCard({ ticket, selected, onPress }: { ticket: WalkUpTicket; selected: boolean; onPress(): void }) {
  const phase = deriveCounterPhase(ticket);
  const { label, tone } = PHASES[phase];
  const total = ticketTotalCents(ticket);
  return (
    <Card
      selected={selected}
      onPress={onPress}
      className={cx(phase === 'closed' && !selected && styles.dimmed)}
      accessibilityLabel={`${ticket.customer}, ${label}, ${cedi(total)}`}
    >
      <Stack gap="xs">
        <Row justify="space-between">
          <StatusBadge label={ticket.number} tone={tone} showDot />
          <Money cents={total} currency="GHS" />
        </Row>
        <Text weight="bold" lines={1}>
          {ticket.customer}
        </Text>
        <Row justify="space-between" wrap>
          <Text variant="sm" tone="muted">
            {channelLabel(ticket)} · {label}
          </Text>
          <Text variant="sm" tone="muted">
            {paymentLabel(ticket)}
          </Text>
        </Row>
      </Stack>
    </Card>
  );
}

/**
 * Holds no state of its own. Once the ticket is closed, the footer and the payment buttons go and
 * the lines are disabled, which matches the transitions, since they leave a closed ticket as it
 * is.
 */
function TicketPane({
  ticket,
  onChange,
  onBack,
}: {
  ticket: WalkUpTicket;
  /**
   * Receives a complete replacement ticket with the same id, not a partial change; the screen
   * files it under that id.
   */
  onChange(ticket: WalkUpTicket): void;
  /**
   * Left out when the list and the detail are side by side, as there is then nothing to go back
   * to.
   */
  onBack?(): void;
}) {
  // Payment can be taken before the goods are in hand. The tender buttons disappear as soon as it
  // is recorded, so this pane offers no way to change it afterwards.
  const isPaid = ticket.paymentStatus === 'paid';
  const isClosed = deriveCounterPhase(ticket) === 'closed';
  function close() {
    // The button stays usable on an unfinished ticket, so that pressing it tells the user what is
    // still missing. closeSale would return the same ticket without giving a reason.
    const answer = canCloseSale(ticket);
    if (answer.ok) onChange(closeSale(ticket));
    else showWarningToast(answer.reason);
  }
  return (
    <DetailPane
      header={
        <DetailHeading
          title={`${ticket.number} · ${ticket.customer}`}
          subtitle={`${ticket.phone} · ${ticket.placedAgo}`}
          backLabel="Back to the queue"
          onBack={onBack}
        />
      }
      footer={
        !isClosed && (
          <StepFooter>
            <Button title="Close sale" onPress={close} />
          </StepFooter>
        )
      }
    >
      <Row wrap>
        <StatusBadge
          label={fulfillmentStatusLabel(ticket.fulfillmentStatus)}
          tone={PHASES[deriveCounterPhase(ticket)].tone}
        />
        <StatusBadge label={paymentLabel(ticket)} tone={isPaid ? 'success' : 'warning'} />
        <StatusBadge label={`In hand ${readyLineCount(ticket)} of ${ticket.lines.length}`} />
      </Row>
      {ticket.note && (
        <Text as="p" tone="muted">
          {ticket.note}
        </Text>
      )}
      {ticket.lines.map((line) => {
        // Built once because the count appears in the subtitle and again in the label for screen
        // readers.
        const count = countText({ quantity: line.qty, unit: line.uom });
        return (
          <TickLine
            key={line.id}
            title={line.name}
            subtitle={`${count} · ${cedi(line.unitCents)} each`}
            amount={cedi(lineAmountCents(line))}
            icon="hand-left-outline"
            ticked={line.ready}
            disabled={isClosed}
            accessibilityLabel={`${line.name}, ${count}, ${line.ready ? 'in hand, tap to undo' : 'tap to confirm in hand'}`}
            onPress={() => onChange(toggleLineReady(ticket, line.id))}
          />
        );
      })}
      <Total label="Total" cents={ticketTotalCents(ticket)} currency="GHS" />
      {!isClosed && (
        <Row wrap>
          <Button
            variant="outline"
            icon="checkmark-done"
            title="All in hand"
            onPress={() => onChange(markAllInHand(ticket))}
          />
          {!isPaid && (
            <Button
              variant="outline"
              icon="cash-outline"
              title="Cash"
              onPress={() => onChange(recordTender(ticket, 'cash'))}
            />
          )}
          {!isPaid && (
            <Button
              variant="outline"
              icon="phone-portrait-outline"
              title="MoMo"
              onPress={() => onChange(recordTender(ticket, 'momo'))}
            />
          )}
        </Row>
      )}
    </DetailPane>
  );
}

export function WalkUpSaleScreen() {
  const { storeId } = useOrderViewer();
  const loaded = useLocalQuery((db) => loadWalkUpTickets(storeId, db), [storeId], { once: true });
  // Edited tickets by id, and only those. They live as long as this screen is mounted; leaving it
  // drops them, in keeping with the banner's promise.
  const [changed, setChanged] = useState<Record<string, WalkUpTicket>>({});
  // Null means that no ticket has been opened, which is also what keeps the detail closed in
  // detailOpen.
  const [openedId, setOpenedId] = useState<string | null>(null);
  const isSplit = useQueueSplit();
  // An edited ticket takes the place of the loaded one at the same position, so working on a
  // ticket does not reorder the queue. Before the data arrives the list is empty.
  const tickets = loaded.data?.map((ticket) => changed[ticket.id] ?? ticket) ?? [];
  // Falls back to the first ticket, so a split layout has something to show before anybody presses
  // a card. It is taken from the same array as the cards, which is why comparing by identity is
  // enough to mark the selected one.
  const selected = tickets.find(({ id }) => id === openedId) ?? tickets[0];
  const back = () => setOpenedId(null);
  return (
    <QueueFrame
      subtitle="Confirm the goods, take payment, close"
      top={
        selected && (
          <Banner tone="warning">
            {selected.source === 'demo' ? 'Demo tickets.' : "This outlet's orders."} A trial: nothing done here is
            saved.
          </Banner>
        )
      }
      list={
        <ListPane>
          <LoadState of={loaded} empty="Nobody is waiting">
            {() => (
              <Stack gap="sm" padding="sm">
                {tickets.map((ticket) => (
                  <TicketCard
                    key={ticket.id}
                    ticket={ticket}
                    selected={isSplit && ticket === selected}
                    onPress={() => setOpenedId(ticket.id)}
                  />
                ))}
              </Stack>
            )}
          </LoadState>
        </ListPane>
      }
      detail={
        selected && (
          <TicketPane
            ticket={selected}
            onChange={(ticket) => setChanged({ ...changed, [ticket.id]: ticket })}
            onBack={isSplit ? undefined : back}
          />
        )
      }
      emptyDetail={<EmptyState icon="receipt-outline" title="Select a ticket" />}
      detailOpen={openedId !== null}
      onCloseDetail={back}
    />
  );
}
