// Rows of accounts that several tills may write for one sale or return, each under the same id: it follows from what they tell.

import { seededUuid } from '#lib/seeded-ids.ts';
import { isCollection, withFactsFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import {
  codBookingDebitIdForSale,
  codShortSupplyCreditIdForSale,
  decidedRefundCreditId,
  returnClearedDebtId,
  returnCreditTakenBackId,
} from '#lib/trade/money/ledger-ids.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { firstNumber, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { survivorId } from '../../core/rows.ts';
import type { LedgerRow } from '../../customers/ledger.ts';
import { keptBackFrom, saleVoidedBy } from '../../sales/voided-account.ts';
import type { AuthoredOperation } from './operation.ts';

/** In one spelling, as all that follows asks for it. What raises a debt has brought no money, and takes none out. */
export function typeOf({ payload }: AuthoredOperation): string | undefined {
  const type = statusWord(payload.type) || undefined;
  const isCharge = Number(payload.amount_cents) > 0 && (!type || PAYMENT_ENTRIES.includes(type));
  return isCharge ? 'adjustment' : type;
}

/** By their type, the rows that a sale or a return has on an account under ids which follow from its own. */
const OF_SALE: Record<string, (cloud: Cloud, id: string, saleId: string) => boolean> = {
  debit: (_, id, saleId) => [codBookingDebitIdForSale(saleId), returnCreditTakenBackId(saleId)].includes(id),
  credit: (_, id, returnId) => [returnId, decidedRefundCreditId(returnId)].includes(id),
  adjustment: (cloud, id, sale_id) =>
    id === codShortSupplyCreditIdForSale(sale_id) ||
    cloud.db.where('sale_returns', { sale_id }).some((refund) => id === returnClearedDebtId(refund.id)),
  // What an old void had been paid by names it no more.
  payment: (cloud, id, saleId) =>
    undoingOf(cloud.db.get('transactions', saleId)) !== 'old_void' && isCollection(id, saleId),
};

type Fact = Pick<LedgerRow, 'id' | 'store_id' | 'customer_id' | 'transaction_id'> & { type?: string; cause?: unknown };

/** A return that was refused need not be here, but only its store credit, which its till then takes back. */
function takesCreditBack(cloud: Cloud, { id, store_id, customer_id, transaction_id }: Fact): boolean {
  const given = transaction_id && id === returnCreditTakenBackId(transaction_id) ? transaction_id : null;
  const credit = cloud.db.find('credit_transactions', { id: given ?? '', store_id, type: 'credit', deleted_at: null });
  return credit !== undefined && credit.customer_id === survivorId(cloud, 'customers', customer_id);
}

/** The row has its id by what it tells. */
export function isUnderOwnId(cloud: Cloud, row: Fact): boolean {
  const { id, type = '', store_id, customer_id, transaction_id } = row;
  const kind = PAYMENT_ENTRIES.includes(type) ? 'payment' : type;
  const sale = cloud.db.get('transactions', transaction_id);
  const isOfSale =
    sale?.store_id === store_id &&
    survivorId(cloud, 'customers', sale.customer_id) === survivorId(cloud, 'customers', customer_id);
  if (isOfSale && OF_SALE[kind]?.(cloud, id, sale.id)) return true;
  if (kind === 'debit' && takesCreditBack(cloud, row)) return true;
  const entry = { id, customer_id: survivorId(cloud, 'customers', customer_id) };
  if (kind === 'adjustment') return saleVoidedBy(cloud, entry)?.store_id === store_id;
  return kind === 'payment' && isCausedBy(row, 'sale_voided') && keptBackFrom(cloud, entry)?.store_id === store_id;
}

export function factIn(authored: AuthoredOperation, id: string) {
  const { actor, payload } = authored;
  const [customer_id, transaction_id] = [firstText(payload.customer_id), firstText(payload.transaction_id)];
  const [type, cause] = [typeOf(authored), firstText(payload.cause)];
  return customer_id ? { id, store_id: actor.store.id, type, cause, customer_id, transaction_id } : null;
}

const isInCash = (entry: JsonRecord): boolean => withFactsFromNotes('credit_transactions', entry).tender === 'cash';

/**
 * Two people may have written down the same money, and only they know. But it is other money if it is more or less, and the card
 * terminal has each payment on its slip. `isPaidFor`: nothing is due any more, and one of them had not heard how much was.
 */
export function isOtherMoney(authored: AuthoredOperation, known: LedgerRow, isPaidFor = false): boolean {
  const { payload, kind, actor, worker } = authored;
  const isPaid = kind === 'create' && known.store_id === actor.store.id && PAYMENT_ENTRIES.includes(typeOf(authored));
  const isAsMuch = isPaidFor || firstNumber(payload.amount_cents) === known.amount_cents;
  const isOneWord = known.recorded_by === worker.userId || (isInCash(payload) && isInCash({ ...known }));
  return isPaid && !(isAsMuch && isOneWord);
}

/**
 * What stands under the id that somebody gave to what they were paid at a door, and what they have had besides that. Anybody can work
 * out the next ids, too.
 */
export function collectedUnder({ db }: Cloud, id: string, userId: string): { rows: LedgerRow[]; freeId: string } {
  const rows: LedgerRow[] = [];
  for (let freeId = id; ; freeId = seededUuid(`beside:${freeId}:${userId}`)) {
    const row = db.get('credit_transactions', freeId);
    if (!row) return { rows, freeId };
    if (row.id === id || row.recorded_by === userId) rows.push(row);
  }
}
