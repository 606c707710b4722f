/*
 * Finds a ticket's actions and puts its handover, age, money and command effects into the short
 * words and icon names that the screens show. Nothing is changed or stored here; the one outside
 * input is the clock, read when formatProcessAge gets no time.
 */
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { MINUTE_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { dotted } from '#lib/values.ts';
import type { FulfilmentTicket, TicketCommand, TicketEffect } from '#services/sales/fulfillment/tickets/types.ts';

/**
 * Gives undefined when the ticket does not offer the action, and callers use that as an answer in
 * itself.
 */
export const actionOf = (ticket: FulfilmentTicket, type: TicketCommand['type']) =>
  ticket.actions.find(({ command }) => command.type === type);

export const handoverIcon = ({ handover }: FulfilmentTicket) =>
  handover.kind === 'delivery' ? 'bicycle-outline' : 'bag-outline';

export function formatProcessAge(at: string, now = nowMs()): string {
  const placed = parseTimeMs(at);
  if (placed === null) return '0 min ago';
  // Units are rounded down: 1439 minutes read as 23 hr, 1440 as 1 day, and 10 days as 1 week. A
  // time ahead of the clock gives negative minutes, caught by the first test below.
  const minutes = Math.floor((now - placed) / MINUTE_MS);
  const [hours, days] = [Math.floor(minutes / 60), Math.floor(minutes / 1440)];
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  if (hours < 24) return `${hours} hr ago`;
  return `${days < 7 ? counted(days, 'day') : counted(Math.floor(days / 7), 'week')} ago`;
}

export function moneyLabel({ money }: FulfilmentTicket, currency: string): string {
  if (money.kind === 'owing') return formatCurrency(money.outstandingCents, currency);
  // A prepaid marketplace order whose method is cash passes this line and is worded by how it was
  // paid.
  if (money.via === 'prepaid_marketplace' && money.method !== 'cash') return 'Paid online';
  return dotted('Paid', money.paidBy.join(' and ').replaceAll('_', ' '));
}

export function effectMessage(effect: TicketEffect, currency: string): string | null {
  const amount = (cents: number) => formatCurrency(cents, currency);
  switch (effect.kind) {
    case 'stock_captured':
      return 'Stock deducted';
    case 'payment_recorded':
      return `Recorded ${amount(effect.cents)}`;
    case 'credit_payment_recorded':
      return `${amount(effect.cents)} on account`;
    case 'short_picked':
      // Nothing to ship outranks the money. A prepaid order gets null, as no sum is left to ask
      // for.
      if (!effect.anythingShips) return 'Order cancelled: no items available';
      return effect.prepaid ? null : `Remaining due ${amount(effect.remainingDueCents)}`;
    default:
      return null;
  }
}
