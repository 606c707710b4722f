// What is written into the notes of ledger rows, for people and for builds that read facts out of them. Here such facts
// stand in columns.
import { dotted, firstText } from '../../values.ts';

const STORE_CREDIT_APPLIED_NOTE_PREFIX = 'Store credit applied to sale';
export const COD_SHORT_SUPPLY_NOTE = 'CoD short supply: not delivered';

export const KEPT_FROM_VOID_NOTE = 'Kept back from the cash of a voided sale, for store credit that was spent';

export const RETURNED_GOODS_NOTE = 'Returned goods, no longer owed';
export const REFUSED_RETURN_NOTE_PREFIX = 'Compensate rejected return';

export const storeCreditAppliedNote = (saleId: string): string => `${STORE_CREDIT_APPLIED_NOTE_PREFIX} ${saleId}`;

export const clearedDebtNote = (saleId: string): string => `Overpayment applied to clear debt on transaction ${saleId}`;

export const keptChangeNote = (saleId: string): string => `Change deposited to store credit from transaction ${saleId}`;

export const CARD_PAYMENT_NOTES = 'Paid by card';

const PAYMENT_IDEMPOTENCY_NOTE_PREFIX = 'pay_key:';
const ADDED_TO_CREDIT_NOTE = 'added_to_credit';

export const joinNotes = (...parts: unknown[]): string => dotted(...parts.map((part) => firstText(part)));

/** What stands there, and the new note beside it. Said twice, it stands there once. */
export const notesWith = (notes: string | null | undefined, added: unknown): string | null => {
  const note = firstText(added);
  return note && !notes?.includes(note) ? joinNotes(notes, note) : firstText(notes);
};

export const paymentIdempotencyNote = (key: string, userNotes?: string | null): string =>
  joinNotes(PAYMENT_IDEMPOTENCY_NOTE_PREFIX + key.trim(), userNotes);

/** For money that paid no sale and left the customer in credit. */
export const addedToCreditNote = (key: string, userNotes?: string | null): string =>
  joinNotes(ADDED_TO_CREDIT_NOTE, key.trim() && paymentIdempotencyNote(key), userNotes);
