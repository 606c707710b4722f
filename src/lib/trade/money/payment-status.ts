import { statusWord } from '../../values.ts';
import { CALLED_OFF } from '../orders/called-off.ts';
import { wordGroup } from '../word-group.ts';

export const PAYMENT_STATUS_WORDS = {
  completed: ['completed', 'success', 'successful', 'succeeded', 'paid', 'settled'],
  processing: ['processing', 'in_progress', 'in-progress'],
  failed: ['failed', 'declined', 'error'],
  partially_refunded: ['partially_refunded', 'partial_refund', 'partial-refund'],
  refunded: ['refunded'],
  cancelled: CALLED_OFF.words,
};

/** Of a sale or its transaction: some of its goods came back, or all. */
export const PAID_BACK = wordGroup('refunded', 'partially_refunded');

/** Of a sale's `buyer_payment_status`: the buyer has paid in full, whatever went back later. */
export const PAID_BY_BUYER = wordGroup('paid', ...PAID_BACK.words);

/** Likewise: at least a part was paid. */
export const BUYER_PAID_SOMETHING = wordGroup(...PAID_BY_BUYER.words, 'partially_paid');

/** Of a transaction's `payment_status`: it was paid in full, whatever went back later. */
export const WAS_PAID = wordGroup('completed', ...PAID_BACK.words);

export type PaymentStatus = keyof typeof PAYMENT_STATUS_WORDS | 'pending';

export function normalizeTransactionPaymentStatus(status: string | null | undefined): PaymentStatus {
  const word = statusWord(status);
  const match = Object.entries(PAYMENT_STATUS_WORDS).find(([, words]) => words.includes(word));
  return (match?.[0] as PaymentStatus | undefined) ?? 'pending';
}
