// What the rows of a customer's account come to. Till and cloud read the same rows.
import { nonNegativeCents, wholeCents } from '../../money.ts';
import { asRecord, firstNumber, statusWord, sumBy } from '../../values.ts';
import { wordGroup } from '../word-group.ts';
import { isStoreCreditAppliedDebit } from './ledger-cause.ts';
import { CLEARS_LATER } from './payment-methods.ts';

export interface LedgerAmount {
  type?: unknown;
  amount_cents?: unknown;
  cheque_details?: unknown;
}

export type LedgerEntry = LedgerAmount & { tender?: unknown; cause?: unknown };

/** As it is stored. `cheque_details` holds the state of every payment that clears later, and more only of a cheque. */
export const chequeStatus = (details: unknown): string | null => statusWord(asRecord(details).status) || null;

/** How far the money of a ledger row has come: pending, deposited, cleared or bounced. Null for what counts at once. */
export const clearingOf = ({ type, cheque_details }: LedgerAmount): string | null =>
  CLEARS_LATER.includes(type) ? (chequeStatus(cheque_details) ?? 'pending') : null;

/** SQL over a ledger row: the same. */
export const clearingSql = (row: string): string => `iif(lower(trim(${row}.type)) IN ${CLEARS_LATER.list}, COALESCE(
  NULLIF(lower(trim(iif(json_valid(${row}.cheque_details), ${row}.cheque_details ->> 'status', NULL))), ''), 'pending'), NULL)`;

const CLEARED = 'cleared';

/** What has cleared can still bounce; nothing else goes back. */
export const CLEARING_STEPS = ['pending', 'deposited', CLEARED, 'bounced'];

/** Neither can be undone. */
export const CLEARING_ENDS = wordGroup(CLEARED, 'bounced');

/** The money of a ledger row counts. */
export const hasComeIn = (row: LedgerAmount): boolean => (clearingOf(row) ?? CLEARED) === CLEARED;

/** SQL over a ledger row: the same. */
export const hasComeInSql = (row: string): string => `COALESCE(${clearingSql(row)}, '${CLEARED}') = '${CLEARED}'`;

/** It may still bring the money in, so nobody is asked for that again. */
export const mayStillClear = (row: LedgerAmount): boolean => {
  const clearing = clearingOf(row);
  return clearing !== null && !CLEARING_ENDS.includes(clearing);
};

/** SQL over a ledger row: the same. */
export const mayStillClearSql = (row: string): string =>
  `COALESCE(${clearingSql(row)}, '${CLEARED}') NOT IN ${CLEARING_ENDS.list}`;

/** Of a sale with such rows only the account knows whether anything is open. */
export const MAY_STAY_OPEN = wordGroup('debit', ...CLEARS_LATER.words);

/** What a ledger row adds to the customer's debt. */
export const creditRowBalanceAmount = (row: LedgerAmount | null | undefined): number =>
  row && hasComeIn(row) ? (firstNumber(row.amount_cents) ?? 0) : 0;

/** SQL over a ledger row, by the same rule: its amount is part of the balance. */
export const movesBalanceSql = (row: string): string => `(${row}.deleted_at IS NULL AND ${hasComeInSql(row)})`;

export const linkedLedgerBalanceCentsFromRows = (rows: readonly LedgerEntry[] = []): number =>
  sumBy(rows, (row) => wholeCents(creditRowBalanceAmount(row)));

/** What a void takes off its customer's account, each by a row of its own. */
export const VOID_PARTS = ['newCredit', 'debtCleared', 'creditApplied'] as const;

export const isDebit = (row: LedgerEntry): boolean =>
  statusWord(row.type) === 'debit' && wholeCents(row.amount_cents) > 0;

/** Store credit that is spent at the till is written as a debit too, but pays the sale instead of booking it. */
export const isBookingDebit = (row: LedgerEntry): boolean => isDebit(row) && !isStoreCreditAppliedDebit(row);

export const creditSpentAtTillCents = (rows: readonly LedgerEntry[]): number =>
  sumBy(rows.filter(isStoreCreditAppliedDebit), (row) => nonNegativeCents(row.amount_cents));

/** Of cheques, and whatever else clears later, that may still bring it in. */
export const openChequeCents = (rows: readonly LedgerEntry[]): number =>
  sumBy(rows.filter(mayStillClear), (row) => Math.abs(wholeCents(row.amount_cents)));
