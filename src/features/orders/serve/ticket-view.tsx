/*
 * Lays out one open ticket: customer, status, progress, items, payment and corrections, with a
 * footer for the next step. The ticket's next step drives the page: its command type chooses the
 * footer and the order of the sections, and its absence turns the page into a completed view.
 * Commands go out through commands.run, whose error and busy flag come back as the warning banner
 * and the disabled buttons.
 */
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { dotted } from '#lib/values.ts';
import type { FulfilmentTicket } from '#services/sales/fulfillment/tickets/types.ts';
import { Banner, Button, DetailPane, Row, StatusBadge, Text } from '#ui/index.ts';
import { CodOverrideCard } from '../cod-override.tsx';
import { DetailHeading, StepFooter } from '../queue-frame.tsx';
import { FulfillmentStatusMark } from '../status-mark.tsx';
import type { SupplyDrafts } from '../supply-line.tsx';
import { TicketCorrections } from './ticket-corrections.tsx';
import { GoodsButtons, TicketItems } from './ticket-items.tsx';
import { TicketPayment } from './ticket-payment.tsx';
import { TicketProgress } from './ticket-progress.tsx';
import { actionOf, formatProcessAge, handoverIcon } from './ticket-words.ts';
import type { ServeQueue } from './use-serve-queue.ts';
import type { TicketCommands } from './use-ticket-commands.ts';

function TicketStatus({ ticket }: { ticket: FulfilmentTicket }) {
  const { authority, handover } = ticket;
  const timeZone = useStoreTimezone(ticket.storeId);
  // This is false for a sale from outside a marketplace, and the badge then falls back to
  // In-store. The delivery text below works the same way, with Pickup as its fallback.
  const online = authority.kind === 'marketplace' && (authority.prepaid ? 'Online · paid' : 'Online');
  const delivery =
    handover.kind === 'delivery' &&
    (handover.expectedAt ? `Delivery · ${formatStoreDateTime(handover.expectedAt, timeZone)}` : 'Delivery');
  // A ticket without a stage is marked by its fulfilment status instead.
  return (
    <Row gap="sm" align="center" wrap role="group" aria-label="Ticket status">
      <FulfillmentStatusMark compact status={ticket.stage ?? ticket.fulfillmentStatus} />
      <StatusBadge label={online || 'In-store'} />
      <StatusBadge label={delivery || 'Pickup'} icon={handoverIcon(ticket)} />
    </Row>
  );
}

interface TicketViewProps {
  ticket: FulfilmentTicket;
  queue: ServeQueue;
  drafts: SupplyDrafts;
  commands: TicketCommands;
  currency: string;
  onOpen(ticketId: string): void;
  onBack?(): void;
  backLabel: string;
}

/**
 * What is left in props goes whole to the goods buttons, the items and the payment section, so a
 * prop added to TicketViewProps reaches them too unless it is taken out here.
 */
export function TicketView({ onBack, backLabel, onOpen, ...props }: TicketViewProps) {
  const { ticket, queue, commands, currency } = props;
  const { next, codDelivery } = ticket;
  const step = next?.command.type;
  // There is one banner for both, and a failed command's message goes before the reason why the
  // next step is blocked.
  const hint = commands.error ?? next?.blocked?.message;
  // The override needs the permission and a completion blocked for exactly this reason; any other
  // block hides the card. The test also proves to TypeScript that codDelivery exists where the
  // card reads owedCents.
  const mayOverride = codDelivery?.canOverride && actionOf(ticket, 'complete')?.blocked?.reason === 'cod_unpaid';
  // The search does not leave out the open ticket. It has no need to, as the result is used only
  // when this ticket has no next step.
  const following = queue.tickets.find((other) => other.next);

  const header = (
    <>
      <DetailHeading
        title={ticket.customerName}
        subtitle={dotted(`#${ticket.code}`, phoneText(ticket.customerPhone), formatProcessAge(ticket.placedAt))}
        backLabel={backLabel}
        onBack={onBack}
      />
      <TicketStatus ticket={ticket} />
      {ticket.handover.kind === 'delivery' && ticket.deliveryAddress && <Text as="p">{ticket.deliveryAddress}</Text>}
    </>
  );

  // Gives something falsy when there is no button to show: at the settle step, where taking money
  // is left to the payment section, and on a finished ticket when no other one has a step to take.
  // The frame around the footer is then left out as well.
  function nextStep() {
    if (step === 'confirm_goods') return <GoodsButtons {...props} />;
    if (!next)
      return (
        following && <Button size="next" title="Next order" variant="secondary" onPress={() => onOpen(following.id)} />
      );
    return (
      step !== 'settle' && (
        <Button
          size="next"
          title={next.label}
          icon={next.icon}
          disabled={Boolean(next.blocked) || commands.busy}
          onPress={() => commands.run(next.command)}
        />
      )
    );
  }
  const footer = nextStep();
  // What is to be done now stands first, so that nobody scrolls past a long order to take its money.
  const sections = [
    <TicketItems key="items" {...props} />,
    <TicketPayment key="payment" {...props} onPaid={queue.refresh} />,
  ];

  // The keys let React move the two sections, rather than rebuild them, when the settle step comes
  // or goes. The progress list is left out for a ticket without a stage.
  return (
    <DetailPane header={header} footer={footer && <StepFooter>{footer}</StepFooter>}>
      {ticket.note && <Text as="p">{ticket.note}</Text>}
      {hint && <Banner tone="warning">{hint}</Banner>}
      {!next && (
        <Banner tone="success" title="Ticket complete">
          {ticket.customerName} · {formatCurrency(ticket.charges.totalCents, currency)}
        </Banner>
      )}
      {ticket.stage && <TicketProgress ticket={ticket} ticks={queue.lineTicks(ticket)} currency={currency} />}
      {step === 'settle' ? sections.toReversed() : sections}
      {mayOverride && (
        <CodOverrideCard
          owedLabel={formatCurrency(codDelivery.owedCents, currency)}
          busy={commands.busy}
          onSubmit={(codOverrideReason) => commands.run({ type: 'complete', codOverrideReason })}
        />
      )}
      <TicketCorrections ticket={ticket} currency={currency} busy={commands.busy} />
    </DetailPane>
  );
}
