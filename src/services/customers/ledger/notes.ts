// Notes on ledger rows that are read back.
import { dotted, firstText, statusWord } from '#lib/values.ts';

export const STORE_CREDIT_APPLIED_NOTE_PREFIX = 'Store credit applied to sale';
export const COD_SHORT_SUPPLY_NOTE = 'CoD short supply: not delivered';

export const RETURNED_GOODS_NOTE = 'Returned goods, no longer owed';

/** For goods that a sale charged to the account and the customer does not have: packed short, or brought back. */
export const isMissingGoodsCredit = (row: { type?: unknown; notes?: unknown }): boolean =>
  statusWord(row.type) === 'adjustment' &&
  (row.notes === RETURNED_GOODS_NOTE || statusWord(row.notes).endsWith('short supply: not delivered'));

export const storeCreditAppliedNote = (saleId: string): string => `${STORE_CREDIT_APPLIED_NOTE_PREFIX} ${saleId}`;

export const isStoreCreditAppliedDebit = (row: { type?: unknown; notes?: unknown }): boolean =>
  statusWord(row.type) === 'debit' && statusWord(row.notes).startsWith(STORE_CREDIT_APPLIED_NOTE_PREFIX.toLowerCase());

export const PAYMENT_IDEMPOTENCY_NOTE_PREFIX = 'pay_key:';
export const ADDED_TO_CREDIT_NOTE = 'added_to_credit';
export const USE_CREDIT_NOTE_PREFIX = 'use_credit:';

export const joinNotes = (...parts: unknown[]): string => dotted(...parts.map((part) => firstText(part)));

export const paymentIdempotencyNote = (key: string, userNotes?: string | null): string =>
  joinNotes(PAYMENT_IDEMPOTENCY_NOTE_PREFIX + key.trim(), userNotes);

/** For money that paid no sale and left the customer in credit. */
export const addedToCreditNote = (key: string, userNotes?: string | null): string =>
  joinNotes(ADDED_TO_CREDIT_NOTE, key.trim() && paymentIdempotencyNote(key), userNotes);

export const isUseCreditSettlementNote = (notes: unknown): boolean =>
  statusWord(notes).startsWith(USE_CREDIT_NOTE_PREFIX);

export const isAddedToCreditNote = (notes: unknown): boolean => statusWord(notes).startsWith(ADDED_TO_CREDIT_NOTE);
