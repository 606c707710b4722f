// How a cheque reads in a list.

import { formatBusinessDate } from '#lib/calendar/index.ts';
import { dotted, firstText, statusWord } from '#lib/values.ts';
import { type ChequeRow, chequeDueDate } from '#services/customers/cheques/queue.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';

type Text = string | null | undefined;

/** The date as it is written, never moved by a time zone. */
export function formatChequeQueueDate(text: Text): string | null {
  // Keeps just the leading date: '2024-05-07T23:30:00Z' gives '2024-05-07'. A month of 13 or a day
  // of 32 does not match and leaves `day` undefined.
  const [day] = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])/.exec(text ?? '') ?? [];
  // Text that does not start with a date is shown as written; empty or missing text becomes null.
  return day ? formatBusinessDate(day) : text || null;
}

function numberOf(row: ChequeRow): string | null {
  const number = firstText(row.chequeDetails?.cheque_number);
  if (number) return `#${number}`;
  // A cheque without a number adds nothing, as `subtitle` falls back to 'Cheque' when no part is
  // left.
  return row.type === 'cheque' ? null : methodLabel(row.type);
}

const subtitle = (...parts: Text[]): string => dotted(...parts) || 'Cheque';

export const chequeQueueSubtitle = (row: ChequeRow): string =>
  subtitle(numberOf(row), formatChequeQueueDate(chequeDueDate(row.chequeDetails) ?? row.createdAt));

export const chequeRowSubtitle = (row: ChequeRow, prefix?: Text): string =>
  subtitle(firstText(prefix), numberOf(row), row.recordedByName && `by ${row.recordedByName}`);

/**
 * A missing or unfamiliar status gets 'warning', so only the words named here can make a row look
 * settled or failed.
 */
export function chequeQueueStatusTone(status: Text): 'danger' | 'neutral' | 'warning' {
  if (statusWord(status) === 'bounced') return 'danger';
  return ['cleared', 'deposited'].includes(statusWord(status)) ? 'neutral' : 'warning';
}
