// Notes on ledger rows that are read back.
import { statusWord } from '#lib/values.ts';

export const STORE_CREDIT_APPLIED_NOTE_PREFIX = 'Store credit applied to sale';
export const COD_SHORT_SUPPLY_NOTE = 'CoD short supply: not delivered';

export const storeCreditAppliedNote = (saleId: string): string => `${STORE_CREDIT_APPLIED_NOTE_PREFIX} ${saleId}`;

/**
 * Only the start of the note is compared, lower-cased to match what statusWord gives. A reworded
 * prefix would no longer find rows saved with the old text.
 */
export const isStoreCreditAppliedDebit = (row: { type?: unknown; notes?: unknown }): boolean =>
  statusWord(row.type) === 'debit' && statusWord(row.notes).startsWith(STORE_CREDIT_APPLIED_NOTE_PREFIX.toLowerCase());
