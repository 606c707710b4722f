import type { PaymentEntry } from '../money/payment-methods.ts';

/** What the report of collections calls each way in which a visit's money came onto the account. */
export const VISIT_TENDERS = {
  payment: 'cash',
  cheque: 'cheque',
  mobile_money: 'momo',
} as const satisfies Record<PaymentEntry, string>;

export type VisitTender = (typeof VISIT_TENDERS)[PaymentEntry];
