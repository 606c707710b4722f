/*
 * Draws the counter's tickets in two forms: a grid of cards for the whole queue, and a compact
 * strip for switching tickets while one is open. Both report the chosen ticket's id through
 * `onSelect` and leave the selection to their parent. The badges are shared with the ticket page,
 * so a ticket's state reads the same in both places.
 */
import { useState } from 'react';
import { Chips } from '#features/shared/chips.tsx';
import { dotted } from '#lib/values.ts';
import { type CounterTicket, isTicketClosed } from '#services/sales/fulfillment/counter/counter-ticket.ts';
import { PART_PAID_MONEY_LABEL } from '#services/sales/part-paid.ts';
import { Card, Grid, Money, Row, SelectField, Stack, StatusBadge, Text } from '#ui/index.ts';
import { nextTicketQueueUsesPicker, ticketQueuePosition } from '../serve/ticket-route.ts';
import { FulfillmentStatusMark } from '../status-mark.tsx';

/**
 * Keyed by a ticket's `moneyStatus`; a status without an entry here would leave the badge with no
 * label.
 */
const MONEY_BADGES = {
  unpaid: { label: 'Unpaid', tone: 'warning' },
  part_paid: { label: PART_PAID_MONEY_LABEL, tone: 'warning' },
  paid: { label: 'Paid', tone: 'success' },
  escrow: { label: 'In escrow', tone: 'primary' },
  refunded: { label: 'Refunded', tone: 'neutral' },
} as const;

/**
 * An unpaid ticket that is to be paid on delivery gets a plain badge instead of the "Unpaid"
 * warning, since no money is expected yet.
 */
export const TicketBadges = ({ ticket }: { ticket: CounterTicket }) => (
  <Row gap="sm" align="center" wrap>
    <FulfillmentStatusMark compact status={ticket.fulfillmentStatus} />
    {ticket.moneyStatus === 'unpaid' && ticket.payWhen === 'on_delivery' ? (
      <StatusBadge label="Pays on delivery" />
    ) : (
      <StatusBadge {...MONEY_BADGES[ticket.moneyStatus]} />
    )}
    {ticket.onHold && <StatusBadge label="On hold" icon="pause" />}
  </Row>
);

interface QueueProps {
  tickets: readonly CounterTicket[];
  onSelect(id: string): void;
}

/**
 * Closed tickets stay in the grid with a muted name.
 */
export const CounterQueue = ({ tickets, currency, onSelect }: QueueProps & { currency: string }) => (
  <Grid min={280} gap="md">
    {tickets.map((ticket) => (
      <Card key={ticket.id} onPress={() => onSelect(ticket.id)}>
        <Stack gap="sm">
          <Stack gap={0}>
            <Text weight="bold" lines={1} tone={isTicketClosed(ticket) ? 'muted' : undefined}>
              {ticket.customerName}
            </Text>
            <Text variant="sm" tone="muted">
              {dotted(ticket.number, ticket.placedLabel, ticket.dueLabel)}
            </Text>
          </Stack>
          <Money cents={ticket.totalCents} currency={currency} variant="lg" weight="bold" />
          <TicketBadges ticket={ticket} />
        </Stack>
      </Card>
    ))}
  </Grid>
);

/** A few tickets are chips; more are a list to pick from. */
export function QueueStrip({ tickets, currentId, onSelect }: QueueProps & { currentId: string }) {
  // The last answer is fed back into the next decision, so the choice can depend on what was shown
  // before as well as on the number of tickets.
  const [usedPicker, setUsedPicker] = useState(false);
  const usesPicker = nextTicketQueueUsesPicker(tickets.length, usedPicker);
  // Setting state during render makes React render again at once. The comparison is what stops
  // this from looping.
  if (usesPicker !== usedPicker) setUsedPicker(usesPicker);
  const options = tickets.map(({ id, customerName, ref }) => ({ id, label: `${customerName} · ${ref}` }));
  const { index, total } = ticketQueuePosition(
    options.map(({ id }) => id),
    currentId,
  );
  // Both controls take the same props, so either can stand in for the other.
  const Picker = usesPicker ? SelectField : Chips;
  return <Picker label={`Ticket ${index} of ${total}`} options={options} value={currentId} onChange={onSelect} />;
}
