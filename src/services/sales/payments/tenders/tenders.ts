// What each tender makes of a sale at the till. These rules write nothing; they refuse by throwing the cashier's text.

import { nonNegativeCents } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { codBookingDebitIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { clearedDebtNote, keptChangeNote } from '#lib/trade/money/ledger-notes.ts';
import { type ClearsLaterId, METHOD_NAMES, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { ToBeCleared } from '#services/customers/cheques/details.ts';
import { buildDeliverySourcePatch, type DeliverySourcePatch } from '../../delivery-fields.ts';
import type { LocalSaleInput } from '../../transactions/types.ts';
import type { PaymentRequest } from '../types.ts';
import { type CheckoutContext, readCheque } from './checkout-context.ts';
import { debit, type LedgerEntry, payment, pendingCheque, storeCreditSpent, takenToClear } from './ledger-entries.ts';
import { type CreditStanding, metadataRequestsStoreCredit, planTenderStoreCredit } from './store-credit-plan.ts';

export interface SaleToSettle {
  saleId: string;
  request: PaymentRequest;
  context: CheckoutContext;
  customer: CreditStanding;
}

/** What the service itself works out and stores with the sale. Amounts are cents. */
type SettledKeys = DeliverySourcePatch & {
  creditApplied?: number;
  applyStoreCredit?: boolean;
  isPartial?: true;
  debtAmount?: number;
  creditDeposit?: number;
  isOnAccount?: true;
  isCoD?: true;
  source?: JsonRecord;
  cheque_details?: LedgerEntry['chequeDetails'];
  chequeDetails?: undefined;
};

export interface Settlement extends Pick<LocalSaleInput, 'paymentStatus' | 'amountReceivedCents' | 'changeDueCents'> {
  /** Merged into the checkout's metadata. */
  metadata: SettledKeys;
  ledger: LedgerEntry[];
  /** Replaces the tender's usual success message. */
  message?: string;
}

export const PAID_BY_STORE_CREDIT = 'Sale paid by store credit';

const planOf = (tender: PaymentMethodId, { context, customer }: SaleToSettle) =>
  planTenderStoreCredit({
    ...customer,
    tender,
    saleTotalCents: context.totalCents,
    applyCredit: metadataRequestsStoreCredit(context.tender),
  });

const DO_NOT_ADD_UP = 'The amounts of this payment do not add up to the sale. Nothing was recorded.';

/** Another till can spend the credit while the cashier is still counting. The sale would then pass as paid. */
function assertCreditHeld({ balanceCents, named }: CreditStanding, cents: number): void {
  if (cents > readBalance(balanceCents, named).storeCreditCents)
    throw new UserError("The customer's store credit has just changed. Check the amounts and try again.");
}

export function settleInCash({ saleId, context, customer }: SaleToSettle): Settlement {
  const { tender, amountReceivedCents, changeDueCents } = context;
  const creditApplied = nonNegativeCents(tender.creditApplied);
  const over = amountReceivedCents + creditApplied - context.totalCents;
  // Worked out here, so that a part payment can't lose its debt.
  const debtAmount = Math.max(0, -over);
  const debtCleared = nonNegativeCents(tender.debtCleared);
  const creditDeposit = tender.changeToCredit && debtAmount === 0 ? nonNegativeCents(tender.newCredit) : 0;
  if (!customer.named && debtAmount + creditApplied > 0)
    throw new UserError('Partial payments are not allowed for this customer');
  const kept = debtCleared + creditDeposit;
  if (kept > 0 && !customer.named) throw new UserError('Named customer required to keep change on account');
  if (kept > 0 && kept + changeDueCents > over) throw new UserError(DO_NOT_ADD_UP);
  assertCreditHeld(customer, creditApplied);
  return {
    paymentStatus: 'completed',
    amountReceivedCents,
    changeDueCents,
    metadata: { ...(debtAmount > 0 && { isPartial: true, debtAmount }), ...(creditDeposit > 0 && { creditDeposit }) },
    ledger: [
      storeCreditSpent(creditApplied, saleId),
      debit(debtAmount, `Partial payment for transaction ${saleId}`),
      { ...payment(debtCleared, clearedDebtNote(saleId)), cause: 'debts_cleared', paysDebts: true },
      { ...payment(creditDeposit, keptChangeNote(saleId)), cause: 'change_kept' },
    ],
  };
}

/** Nothing is taken now: what store credit leaves goes on the account. */
function bookAsDebt(
  sale: SaleToSettle,
  tender: 'on_account' | 'cod',
  debt: Pick<LedgerEntry, 'id' | 'notes'>,
  flags: SettledKeys,
): Settlement {
  const { paidByCredit, creditAppliedCents, accountDebtCents } = planOf(tender, sale);
  const ledger = [
    storeCreditSpent(creditAppliedCents, sale.saleId),
    { ...debit(accountDebtCents, debt.notes), id: debt.id },
  ];
  return {
    paymentStatus: paidByCredit ? 'completed' : 'pending',
    amountReceivedCents: 0,
    metadata: { ...flags, creditApplied: creditAppliedCents },
    ledger: sale.customer.named ? ledger : [],
  };
}

export function settleOnAccount(sale: SaleToSettle): Settlement {
  if (!sale.customer.named) throw new UserError('Named customer required for On account');
  if (sale.context.totalCents <= 0) throw new UserError('Enter a valid amount');
  return bookAsDebt(sale, 'on_account', { notes: `On account sale ${sale.saleId}` }, { isOnAccount: true });
}

export function settleOnDelivery(sale: SaleToSettle): Settlement {
  const { saleId, context } = sale;
  const later = buildDeliverySourcePatch({ fulfillmentMode: 'deliver_later' });
  const debt = { id: codBookingDebitIdForSale(saleId), notes: `Cash on delivery sale ${saleId}` };
  return bookAsDebt(sale, 'cod', debt, {
    ...later,
    source: { ...asRecord(context.metadata.source), ...later },
    isCoD: true,
  });
}

/** After cash, and maybe store credit, what clears later covers only the balance. */
function sharesToClear(sale: SaleToSettle, method: ClearsLaterId) {
  const { tender, totalCents } = sale.context;
  const cash = nonNegativeCents(tender.splitCashReceivedCents);
  if (cash === 0 && tender.isPartial !== true) {
    // The cheque is already written: if the store credit has shrunk, refuse rather than book a larger one.
    if (metadataRequestsStoreCredit(tender)) assertCreditHeld(sale.customer, totalCents - sale.request.amount);
    const plan = planOf(method, sale);
    return { cash, credit: plan.creditAppliedCents, toClear: plan.tenderCents, paidByCredit: plan.paidByCredit };
  }
  const toClear = Math.min(totalCents, nonNegativeCents(sale.request.amount));
  const credit = nonNegativeCents(tender.creditApplied ?? totalCents - cash - toClear);
  return { cash, credit, toClear, paidByCredit: false };
}

interface KeptToClear {
  details: ToBeCleared;
  /** Where the sale keeps less of them than its ledger row. */
  onSale?: ToBeCleared;
  notes: string;
}

/** What each must have, and what is kept of it. */
const KEPT_TO_CLEAR: Record<ClearsLaterId, (sale: SaleToSettle, amountCents: number) => KeptToClear> = {
  cheque({ context }, amountCents) {
    const cheque = readCheque(context.metadata);
    if (!cheque) throw new UserError('Cheque details are required');
    const details = pendingCheque(cheque, amountCents);
    // A photo that is not uploaded yet is the picture itself, and only the ledger row carries it.
    const onSale = cheque.photoUrl?.startsWith('data:') ? { ...details, photo_url: undefined } : details;
    return { details, onSale, notes: `Cheque tender ${cheque.chequeNumber}` };
  },
};

export function settleOnceCleared(sale: SaleToSettle, method: ClearsLaterId): Settlement {
  const { saleId, context, customer } = sale;
  const name = METHOD_NAMES[method];
  if (!customer.named) throw new UserError(`Named customer required for ${name.toLowerCase()} payment`);
  const { cash, credit, toClear, paidByCredit } = sharesToClear(sale, method);
  const paid = { paymentStatus: 'completed', amountReceivedCents: cash } as const;
  const creditEntry = storeCreditSpent(credit, saleId);
  if (paidByCredit)
    return { ...paid, metadata: { creditApplied: credit }, ledger: [creditEntry], message: PAID_BY_STORE_CREDIT };
  if (toClear <= 0) throw new UserError(`Enter a valid ${name.toLowerCase()} amount`);
  const { details, onSale = details, notes } = KEPT_TO_CLEAR[method](sale, toClear);
  if (cash + credit + toClear < context.totalCents) throw new UserError(DO_NOT_ADD_UP);
  assertCreditHeld(customer, credit);
  return {
    ...paid,
    metadata: { chequeDetails: undefined, cheque_details: onSale, creditApplied: credit },
    ledger: [creditEntry, debit(toClear, `${name} sale ${saleId}`), takenToClear(method, details, notes)],
  };
}

export function settleByStoreCredit(sale: SaleToSettle): Settlement {
  const { paidByCredit, creditAppliedCents } = planOf(sale.request.method, sale);
  if (!paidByCredit) throw new UserError('Store credit does not cover this sale.');
  return {
    paymentStatus: 'completed',
    amountReceivedCents: 0,
    metadata: { creditApplied: creditAppliedCents, applyStoreCredit: true },
    ledger: [storeCreditSpent(creditAppliedCents, sale.saleId)],
  };
}

/**
 * The gateway has collected what store credit did not cover. If the credit has shrunk since, the money is taken and
 * the sale can't be refused: what is missing is owed, as after a part payment in cash. If it has grown, no more of it
 * is spent than the charge counted on, or the customer would pay that part twice.
 */
export function settleRemainder(sale: SaleToSettle): Settlement {
  const { tender, totalCents } = sale.context;
  const held = planOf(sale.request.method, sale).creditAppliedCents;
  const creditAppliedCents = Math.min(held, nonNegativeCents(tender.creditApplied ?? held));
  const tenderCents = totalCents - creditAppliedCents;
  const collected = nonNegativeCents(sale.request.amount);
  const debtAmount = Math.max(0, tenderCents - collected);
  if (debtAmount > 0 && !sale.customer.named) throw new UserError(DO_NOT_ADD_UP);
  return {
    paymentStatus: 'completed',
    amountReceivedCents: Math.min(collected, tenderCents || collected),
    metadata: {
      creditApplied: creditAppliedCents,
      applyStoreCredit: creditAppliedCents > 0,
      ...(debtAmount > 0 && { isPartial: true, debtAmount }),
    },
    ledger: [
      storeCreditSpent(creditAppliedCents, sale.saleId),
      debit(debtAmount, `Partial payment for transaction ${sale.saleId}`),
    ],
  };
}
