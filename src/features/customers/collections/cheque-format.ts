// How a cheque reads in a list.

import { MONTHS } from '#lib/dates.ts';
import { dotted, firstText, statusWord } from '#lib/values.ts';
import { type ChequeRow, chequeDueDate } from '#services/customers/cheques/queue.ts';

type Text = string | null | undefined;

/** The date as it is written, never moved by a time zone. */
export function formatChequeQueueDate(text: Text): string | null {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(0[1-9]|[12]\d|3[01])/.exec(text ?? '') ?? [];
  const name = MONTHS[Number(month) - 1];
  return name ? `${day} ${name} ${year}` : text || null;
}

function numberOf(row: ChequeRow): string | null {
  const number = firstText(row.chequeDetails?.cheque_number);
  return number && `#${number}`;
}

const subtitle = (...parts: Text[]): string => dotted(...parts) || 'Cheque';

export const chequeQueueSubtitle = (row: ChequeRow): string =>
  subtitle(numberOf(row), formatChequeQueueDate(chequeDueDate(row.chequeDetails) ?? row.createdAt));

export const chequeRowSubtitle = (row: ChequeRow, prefix?: Text): string =>
  subtitle(firstText(prefix), numberOf(row), row.recordedByName && `by ${row.recordedByName}`);

export function chequeQueueStatusTone(status: Text): 'danger' | 'neutral' | 'warning' {
  if (statusWord(status) === 'bounced') return 'danger';
  return ['cleared', 'deposited'].includes(statusWord(status)) ? 'neutral' : 'warning';
}
