// What a tender means for the customer's account, as entries that are written with the sale.
import type { LocalDb } from '#db/types.ts';
import { wholeCents } from '#lib/money.ts';
import type { LedgerCause } from '#lib/trade/money/ledger-cause.ts';
import { storeCreditAppliedNote } from '#lib/trade/money/ledger-notes.ts';
import type { ClearsLaterId } from '#lib/trade/money/payment-methods.ts';
import { UserError } from '#lib/user-error.ts';
import { type ToBeCleared, toBeCleared } from '#services/customers/cheques/details.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { resolveDefaultAllocationLines } from '../../allocations/debt-lines.ts';
import { persistPaymentAllocations } from '../../allocations/shares.ts';
import type { ChequeInput } from '../types.ts';

/**
 * `writeLedgerEntries` takes the sign as it is, so use the helpers below, which set it to match
 * the type.
 */
export interface LedgerEntry {
  id?: string;
  type: 'debit' | 'payment' | ClearsLaterId;
  /** Above 0 raises what the customer owes. An entry of 0 is not written. */
  amountCents: number;
  cause?: LedgerCause;
  notes: string;
  /** It pays the customer's other orders, the oldest first. */
  paysDebts?: true;
  chequeDetails?: ToBeCleared;
}

interface SaleParties {
  transactionId: string;
  storeId: string;
  customerId: string;
  recordedBy?: string | null;
  visitId?: string | null;
}

export const debit = (amountCents: number, notes: string): LedgerEntry => ({ type: 'debit', amountCents, notes });

/**
 * Takes a positive amount and turns it round: 500 paid becomes -500 on the account.
 */
export const payment = (cents: number, notes: string): LedgerEntry => ({ type: 'payment', amountCents: -cents, notes });

/**
 * Spending credit is a debit, as it uses up what the customer had in hand: a balance of -5000 with
 * 2000 spent comes to -3000.
 */
export const storeCreditSpent = (cents: number, saleId: string): LedgerEntry => ({
  ...debit(cents, storeCreditAppliedNote(saleId)),
  cause: 'credit_spent',
});

/**
 * `toBeCleared` supplies the `amount_cents` that `takenToClear` reads for its entry. The photo key
 * is left out when there is no photo.
 */
export const pendingCheque = (cheque: ChequeInput, amountCents: number) => ({
  ...toBeCleared(amountCents),
  cheque_number: cheque.chequeNumber,
  bank_code: cheque.bankCode,
  ...(cheque.photoUrl ? { photo_url: cheque.photoUrl } : {}),
  cheque_date: cheque.chequeDate,
  due_date: cheque.dueDate,
});

/** It lowers the balance only once it has cleared. */
export const takenToClear = (type: ClearsLaterId, chequeDetails: ToBeCleared, notes: string): LedgerEntry => ({
  type,
  amountCents: -chequeDetails.amount_cents,
  notes,
  chequeDetails,
});

/**
 * Opens no transaction of its own. Pass the `db` of the transaction that writes the sale, so that
 * the sale and its entries stand or fall together.
 */
export async function writeLedgerEntries(sale: SaleParties, entries: LedgerEntry[], db?: LocalDb): Promise<void> {
  const { customerId, storeId, transactionId, recordedBy, visitId } = sale;
  // The three names taken out are used here. The rest, such as the id, cause, notes and cheque
  // details, goes on to the ledger as options.
  for (const { amountCents, type, paysDebts, ...entry } of entries) {
    if (amountCents === 0) continue;
    // The debts to pay are looked up before the payment itself is recorded. A payment is below
    // zero, and the minus sign gives the positive amount to share out.
    const lines = paysDebts ? await resolveDefaultAllocationLines(storeId, customerId, -amountCents, {}, db) : [];
    const options = { ...entry, transactionId, recordedBy, visitId };
    const row = await recordCreditTransaction(customerId, storeId, amountCents, type, options, db);
    // The shares refer to the ledger row, so they can only be saved after it exists.
    if (lines.length > 0) await persistPaymentAllocations({ creditTransaction: row, recordedBy, lines }, db);
  }
}

/** A cheque towards a sale whose debt is on the account already. */
export async function recordChequeTenderForExistingSale(
  tender: SaleParties & { amountCents: number; cheque: ChequeInput; notes?: string | null },
  db?: LocalDb,
): Promise<void> {
  const amount = wholeCents(tender.amountCents);
  // Needed because `writeLedgerEntries` passes over an amount of zero in silence, and a negative
  // one would come out as a rise in the debt.
  if (amount <= 0) throw new UserError('Enter a valid cheque amount');
  const notes = tender.notes || `Cheque for sale ${tender.transactionId}`;
  // Only the cheque is written and no debit, since a second debit would charge the customer twice
  // for the sale.
  await writeLedgerEntries(tender, [takenToClear('cheque', pendingCheque(tender.cheque, amount), notes)], db);
}
