/*
 * Fits a ticket into the shared queue row, taking the name, avatar and amount from the ticket,
 * while the caller supplies the subtitle and the standing.
 */
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { customerLabelOf } from '#services/reports/orders/ticket-words.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { moneyFigure, SalesStockQueueRow, type Tone } from '#ui/index.ts';

interface TicketQueueRowProps {
  ticket: OrderTicket;
  /** In place of the ticket's value. */
  cents?: number;
  currency: string;
  subtitle: string;
  standing: { label: string; tone: Tone };
  selected: boolean;
  onPress(): void;
}

/**
 * The ticket's value steps in only when cents is undefined, so a passed 0 is shown as nought.
 */
export function TicketQueueRow({ ticket, cents = ticket.valueCents, currency, standing, ...row }: TicketQueueRowProps) {
  // When moneyFigure gives no longer form, the short one serves for both.
  const { value, fullValue = value } = moneyFigure(cents, currency);
  return (
    <SalesStockQueueRow
      {...row}
      title={customerLabelOf(ticket)}
      avatarSeed={ticket.customerId}
      sign={walkInSign(ticket.customerName)}
      trailingFull={fullValue}
      trailingDisplay={value}
      statusLabel={standing.label}
      statusTone={standing.tone}
    />
  );
}
