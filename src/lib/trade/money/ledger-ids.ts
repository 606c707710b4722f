// Ledger rows that several devices may book for one sale take their id from the sale, so that they are one row.

import { seededUuid } from '../../seeded-ids.ts';
import type { VOID_PARTS } from './ledger-rows.ts';

export const codBookingDebitIdForSale = (saleId: string): string => seededUuid(`tavo:cod-booking-debt:${saleId}`);

/** The sale's collections are numbered from 0. */
export const codCollectCreditIdForSale = (saleId: string, collection = 0): string =>
  seededUuid(`tavo:cod-collect-credit:${saleId}:${collection}`);

export const codShortSupplyCreditIdForSale = (saleId: string): string => seededUuid(`tavo:cod-short-supply:${saleId}`);

/** The cloud's, in the place of a sale's debts that have not come. */
export const missingDebtIdForSale = (saleId: string): string => seededUuid(`missing-debt:${saleId}`);

export const voidReversalIdForSale = (saleId: string, movement: (typeof VOID_PARTS)[number]): string =>
  seededUuid(`tavo:void-reversal:${saleId}:${movement}`);

/** The payment for spent store credit that is kept back from the cash of a void. */
export const keptFromVoidIdForSale = (saleId: string): string => seededUuid(`tavo:kept-from-void:${saleId}`);

/** The same of money that waited after the void, and was then paid in cash. */
export const keptFromDecisionIdForSale = (saleId: string): string => seededUuid(`tavo:kept-from-decision:${saleId}`);

/** The row by which a return lowers what is owed on its sale. */
export const returnClearedDebtId = (returnId: string): string => seededUuid(`tavo:return-cleared-debt:${returnId}`);

/** The row that takes a return's store credit back: the return was refused, or its sale was voided. */
export const returnCreditTakenBackId = (returnId: string): string => seededUuid(`tavo:return-credit-back:${returnId}`);

/** The store credit for money that no provider sent back, with a return or a void. */
export const decidedRefundCreditId = (refundId: string): string => seededUuid(`tavo:decided-refund:${refundId}`);

/** The row that takes it back: another till had paid that money in cash already. */
export const decidedRefundTakenBackId = (refundId: string): string =>
  seededUuid(`tavo:decided-refund-back:${refundId}`);

/** By this row the cloud gives a cancelled order's money back. It may reach a till before the cancellation itself. */
export const cancelCreditIdForSale = (saleId: string): string => seededUuid(`order-cancel:${saleId}`);
