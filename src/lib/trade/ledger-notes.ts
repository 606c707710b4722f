// Notes on ledger rows that are read back, by till and cloud.
import { dotted, firstText, statusWord } from '../values.ts';

export const STORE_CREDIT_APPLIED_NOTE_PREFIX = 'Store credit applied to sale';
export const COD_SHORT_SUPPLY_NOTE = 'CoD short supply: not delivered';

export const RETURNED_GOODS_NOTE = 'Returned goods, no longer owed';
export const REFUSED_RETURN_NOTE_PREFIX = 'Compensate rejected return';

export const storeCreditAppliedNote = (saleId: string): string => `${STORE_CREDIT_APPLIED_NOTE_PREFIX} ${saleId}`;

export const isStoreCreditAppliedDebit = (row: { type?: unknown; notes?: unknown }): boolean =>
  statusWord(row.type) === 'debit' && statusWord(row.notes).startsWith(STORE_CREDIT_APPLIED_NOTE_PREFIX.toLowerCase());

const [CLEARED_DEBT, KEPT_CHANGE] = ['Overpayment applied to clear debt', 'Change deposited to store credit'];

/** What a customer gave beyond the sale's total pays older debts, or stays theirs. It never pays the sale itself. */
export const clearedDebtNote = (saleId: string): string => `${CLEARED_DEBT} on transaction ${saleId}`;

export const keptChangeNote = (saleId: string): string => `${KEPT_CHANGE} from transaction ${saleId}`;

export const isBeyondSale = (row: { notes?: unknown }): boolean =>
  [CLEARED_DEBT, KEPT_CHANGE].some((note) => statusWord(row.notes).startsWith(note.toLowerCase()));

/** The ledger has no kind for a card. A `payment` with these notes went through the shop's terminal, not into the drawer. */
export const CARD_PAYMENT_NOTES = 'Paid by card';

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
