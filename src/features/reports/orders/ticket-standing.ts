// The word at the end of a ticket's row, and its colour.
import { dotted, firstText, statusWord } from '#lib/values.ts';
import { isCancelledTicket, type OrderTicket } from '#services/reports/orders/tickets.ts';
import { feeToCollectCents } from '#services/reports/orders/view-rows.ts';
import { standingOf } from '#services/sales/fulfillment/stages/status-words.ts';
import { COVERED_BY_CREDIT_LABEL } from '#services/sales/records/linked-money.ts';
import type { Tone } from '#ui/index.ts';

interface Standing {
  label: string;
  tone: Tone;
}

/**
 * These are compared with what statusWord returns, so they must be written in that form; the
 * shared label is put through it for the same reason.
 */
const SETTLED = ['paid', 'paid out', 'store received', statusWord(COVERED_BY_CREDIT_LABEL)];
const WAITING = ['unpaid', 'partial', 'in escrow', 'awaiting buyer', 'payout queued', 'buyer paid'];

/**
 * The order decides: settled words first, then failures, then waiting ones. Failure is matched as
 * part of the word, so "payout failed" is danger without being listed. An unknown word is neutral.
 */
export function moneyTone(label: string): Tone {
  const word = statusWord(label);
  if (SETTLED.includes(word)) return 'success';
  if (word.includes('failed') || word === 'disputed') return 'danger';
  return WAITING.includes(word) ? 'warning' : 'neutral';
}

/** Money in escrow is with the provider, but the customer has paid, as the till has said. */
export const moneyWordsOf = ({ storeFundsState, buyerPaid, moneyStatusLabel }: OrderTicket): string =>
  dotted(storeFundsState === 'held_in_escrow' && buyerPaid && 'Paid', moneyStatusLabel);

export function salesPerspectivesTrailingMeta(row: OrderTicket): Standing {
  const label = firstText(moneyWordsOf(row));
  // Tested before the two neutral cases, so a failed or disputed payment keeps its warning colour
  // even on a cancelled ticket.
  if (label && moneyTone(row.moneyStatusLabel) === 'danger') return { label, tone: 'danger' };
  if (row.storeFundsReceived || isCancelledTicket(row)) return { label: label ?? 'Received', tone: 'neutral' };
  return { label: label ?? 'Outstanding', tone: 'warning' };
}

/**
 * Names the first thing still to be done, so the order of the checks matters: date, then the fee's
 * amount, then its payment. With the date locked, a fee of 1500 still to collect gives "Fee
 * unpaid"; with no fee entered it stops earlier at "Fee unset".
 */
export function deliveryStanding(row: OrderTicket): Standing {
  if (standingOf(row.displayStatusKey, row.paymentStatus) === 'returned')
    return { label: row.displayStatusLabel, tone: 'neutral' };
  // A delivered order needs no date any more, but it still goes through the fee checks below.
  if (!row.deliveryDateLocked && row.displayStatusKey !== 'delivered')
    return { label: 'Needs confirm', tone: 'warning' };
  if (row.shippingCents <= 0 || row.deliverySettlement === 'unset') return { label: 'Fee unset', tone: 'warning' };
  if (feeToCollectCents(row) > 0) return { label: 'Fee unpaid', tone: 'warning' };
  return { label: row.displayStatusLabel, tone: 'neutral' };
}
