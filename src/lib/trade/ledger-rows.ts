// What the rows of a customer's account come to. Till and cloud read the same rows.
import { nonNegativeCents, wholeCents } from '../money.ts';
import { asRecord, firstNumber, statusWord, sumBy } from '../values.ts';
import { isStoreCreditAppliedDebit } from './ledger-notes.ts';
import { CLEARS_LATER } from './payment-methods.ts';

export interface LedgerAmount {
  type?: unknown;
  amount_cents?: unknown;
  cheque_details?: unknown;
}

export type LedgerEntry = LedgerAmount & { notes?: unknown };

export const chequeStatus = (details: unknown): string | null => statusWord(asRecord(details).status) || null;

/** What a ledger row adds to the customer's debt. A cheque counts only once it has cleared. */
export function creditRowBalanceAmount(row: LedgerAmount | null | undefined): number {
  if (!row || (statusWord(row.type) === 'cheque' && chequeStatus(row.cheque_details) !== 'cleared')) return 0;
  return firstNumber(row.amount_cents) ?? 0;
}

/** SQL over a ledger row, by the same rule: its amount is part of the balance. */
export const movesBalanceSql = (row: string): string =>
  `(${row}.deleted_at IS NULL AND (${row}.type NOT IN ${CLEARS_LATER.list}
    OR iif(json_valid(${row}.cheque_details), ${row}.cheque_details ->> 'status', NULL) IS 'cleared'))`;

export const linkedLedgerBalanceCentsFromRows = (rows: readonly LedgerEntry[] = []): number =>
  sumBy(rows, (row) => wholeCents(creditRowBalanceAmount(row)));

export const isDebit = (row: LedgerEntry): boolean =>
  statusWord(row.type) === 'debit' && wholeCents(row.amount_cents) > 0;

/** Store credit that is spent at the till is written as a debit too, but pays the sale instead of booking it. */
export const isBookingDebit = (row: LedgerEntry): boolean => isDebit(row) && !isStoreCreditAppliedDebit(row);

export const creditSpentAtTillCents = (rows: readonly LedgerEntry[]): number =>
  sumBy(rows.filter(isStoreCreditAppliedDebit), (row) => nonNegativeCents(row.amount_cents));

/** Of cheques that may still bring it in. */
export const openChequeCents = (rows: readonly LedgerEntry[]): number =>
  sumBy(rows, (row) =>
    statusWord(row.type) === 'cheque' && !['cleared', 'bounced'].includes(chequeStatus(row.cheque_details) ?? '')
      ? Math.abs(wholeCents(row.amount_cents))
      : 0,
  );
