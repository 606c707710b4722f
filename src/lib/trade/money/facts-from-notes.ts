// Builds without columns for these facts wrote them into notes, where people type too. So of a row that lacks the
// columns only the exact usual text counts, and only where nobody could have typed it.
import { asRecord, firstNumber, firstText, type JsonRecord, statusWord } from '../../values.ts';
import { CALLED_OFF, VOIDED } from '../orders/called-off.ts';
import { NOTHING_SUPPLIED, ORDER_CHANGED_NOTE, REFUNDED_TWICE_NOTE, VOIDED_NOTE } from '../orders/order-notes.ts';
import { type LedgerCause, tenderOfEntry } from './ledger-cause.ts';
import { codCollectCreditIdForSale } from './ledger-ids.ts';
import {
  CARD_PAYMENT_NOTES,
  clearedDebtNote,
  keptChangeNote,
  REFUSED_RETURN_NOTE_PREFIX,
  RETURNED_GOODS_NOTE,
  storeCreditAppliedNote,
} from './ledger-notes.ts';
import { PAYMENT_ENTRIES } from './payment-methods.ts';

interface LedgerFacts {
  tender: string | null;
  cause: LedgerCause | null;
  request_key: string | null;
}

const KEYED = /^(?:(added_to_credit) · )?(pay_key|use_credit|payment_ref):([\da-f-]{36}|pay-[\da-f-]+)(?= · |$)/i;

const MOST_COLLECTIONS = 20;

/** Collected at the door. Its notes are the collector's own. */
export const isCollection = (id: unknown, saleId: string): boolean =>
  Array.from({ length: MOST_COLLECTIONS }, (_, index) => codCollectCreditIdForSale(saleId, index)).includes(String(id));

function paymentFacts(row: JsonRecord, type: string, notes: string): LedgerFacts {
  const saleId = firstText(row.transaction_id);
  const [, added, mark, key = null] = KEYED.exec(notes) ?? [];
  const isBeyond = (note: (saleId: string) => string) =>
    saleId !== null && notes === note(saleId) && !isCollection(row.id, saleId);
  const causes = {
    debts_cleared: isBeyond(clearedDebtNote),
    change_kept: isBeyond(keptChangeNote),
    added_to_credit: Boolean(added),
    credit_used: mark === 'use_credit',
  };
  return {
    // `CONFIRM_CARD_PAYMENTS` tells whether a card paid it.
    tender: type === 'payment' && notes === CARD_PAYMENT_NOTES ? null : tenderOfEntry(type),
    cause: (Object.keys(causes) as (keyof typeof causes)[]).find((cause) => causes[cause]) ?? null,
    request_key: key,
  };
}

/** Nobody types on charges and corrections. */
function correctionCause({ amount_cents }: JsonRecord, type: string, notes: string): LedgerCause | null {
  const begins = (text: string) => notes.toLowerCase().startsWith(text.toLowerCase());
  if (type === 'debit' && begins(storeCreditAppliedNote('').trim())) return 'credit_spent';
  if (begins(REFUSED_RETURN_NOTE_PREFIX)) return 'return_refused';
  if (begins('Void: ')) return 'sale_voided';
  if (notes === RETURNED_GOODS_NOTE) return 'goods_returned';
  if (notes === ORDER_CHANGED_NOTE) return 'order_changed';
  if (notes === REFUNDED_TWICE_NOTE) return 'refunded_twice';
  return /opening/i.test(notes) && Number(amount_cents) > 0 ? 'opening_balance' : null;
}

export function ledgerFactsFromNotes(row: JsonRecord): LedgerFacts {
  const [type, notes] = [statusWord(row.type), firstText(row.notes) ?? ''];
  return PAYMENT_ENTRIES.includes(type)
    ? paymentFacts(row, type, notes)
    : { tender: null, cause: correctionCause(row, type, notes), request_key: null };
}

/** What the sale `sale` says that cards have paid of it. */
const BY_CARD = "iif(json_valid(sale.metadata), sale.metadata ->> '$.card_paid_cents', 0)";

/**
 * SQL over a ledger row `payment` that has paid sales. People type the words for a card on a cash payment as well, but only for a card
 * one of its sales holds that cards have paid as much. Others may have said more of it, or have changed or paid it unheard.
 */
export const IS_UNKNOWN_CARD_PAYMENT = `payment.type = 'payment' AND payment.tender IS NULL
  AND payment.notes = '${CARD_PAYMENT_NOTES}' AND EXISTS (SELECT 1 FROM payment_allocations share
    JOIN transactions sale ON sale.id = share.sale_id WHERE share.credit_transaction_id = payment.id
    AND ${BY_CARD} >= share.amount_cents)`;

/** Runs once the shares and sales of such payments are here too. */
export const CONFIRM_CARD_PAYMENTS = `UPDATE credit_transactions AS payment SET tender = 'card'
  WHERE ${IS_UNKNOWN_CARD_PAYMENT}`;

/** Of a sale or a return. `lifecycle` is that of its row of `sales`, where it is at hand. */
export function outcomeFromNotes(row: JsonRecord, lifecycle?: string | null): 'voided' | 'refused' | null {
  if (!CALLED_OFF.includes(row.payment_status)) return null;
  const [notes, metadata] = [firstText(row.notes) ?? '', asRecord(row.metadata)];
  if (metadata.type === 'return' || (firstNumber(row.total_cents) ?? 0) < 0)
    return /\[rejected: [^\]]*\]$/.test(notes) ? 'refused' : null;
  if (metadata.void || VOIDED.includes(lifecycle)) return 'voided';
  // The money of a cancelled order stays on the account, whatever its notes say.
  const isCancelled = CALLED_OFF.includes(metadata.fulfillment_status ?? metadata.fulfillmentStatus);
  const isNothingFound = Boolean(metadata.shortPick) && notes.endsWith(VOIDED_NOTE + NOTHING_SUPPLIED);
  return isNothingFound || (!isCancelled && /(^|\| )Voided: /.test(notes)) ? 'voided' : null;
}

/** Of a new sale that a wallet pays. Nobody types on those. */
export const couponFromNotes = (notes: unknown): string | undefined =>
  /^Coupon (\S+)$/.exec(firstText(notes) ?? '')?.[1];

/**
 * The row with the facts that it lacks. A row of a build that has the columns names them all, and may say that there is
 * nothing to tell.
 */
export function withFactsFromNotes(table: string, row: JsonRecord): JsonRecord {
  if (table === 'credit_transactions' && row.cause === undefined) return { ...ledgerFactsFromNotes(row), ...row };
  if (table === 'transactions' && row.outcome === undefined) return { ...row, outcome: outcomeFromNotes(row) };
  return row;
}
