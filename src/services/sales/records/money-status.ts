// Where a sale's money is: has the buyer paid, and has it reached the outlet?

import { nonNegativeCents } from '#lib/money.ts';
import { statusWord } from '#lib/values.ts';
import { isSalePartPaid, PART_PAID_MONEY_LABEL, type SaleMoney } from '../part-paid.ts';

type Text = string | null | undefined;

export type StoreFundsState =
  | 'paid_out'
  | 'held_in_escrow'
  | 'awaiting_buyer_confirmation'
  | 'queued'
  | 'disputed'
  | 'failed'
  | 'unpaid'
  | 'not_applicable';

const FUNDS_STATES = new Map<string, StoreFundsState>([
  ['received', 'paid_out'],
  ['in_escrow', 'held_in_escrow'],
  ['awaiting_buyer_confirmation', 'awaiting_buyer_confirmation'],
  ['payout_queued', 'queued'],
  ['held', 'disputed'],
  ['failed_payout', 'failed'],
  ['reversed', 'failed'],
  ['not_received', 'unpaid'],
]);

/**
 * A word outside the map gives `not_applicable`, which has no label of its own, so the money label
 * is then decided by the later checks.
 */
export const storeFundsStatusToState = (status: Text): StoreFundsState =>
  FUNDS_STATES.get(statusWord(status)) ?? 'not_applicable';

const HELD_ESCROW = ['held_in_escrow', 'held_manual', 'funds_captured', 'awaiting_payment', 'escrowed', 'in_escrow'];

/** For a sale without a `sales` row, from its marketplace order. */
export function resolveStoreFundsState(sale: {
  hasOrder: boolean;
  buyerPaid: boolean;
  revenueRecognized?: boolean;
  escrowStatus?: Text;
  payoutStatus?: Text;
}): StoreFundsState {
  const escrow = statusWord(sale.escrowStatus, 'not_applicable');
  const payout = statusWord(sale.payoutStatus);
  // Without an order or an escrow, the buyer's payment alone decides.
  if (!sale.hasOrder || escrow === 'not_applicable') return sale.buyerPaid ? 'paid_out' : 'unpaid';
  // The first match wins from here on: a released escrow with a failed payout still reads
  // `paid_out`, and a dispute goes before a queued payout.
  if (escrow === 'released' || payout === 'paid' || sale.revenueRecognized) return 'paid_out';
  if (escrow === 'disputed') return 'disputed';
  if (escrow === 'release_failed' || payout === 'failed') return 'failed';
  if (escrow === 'release_queued' || payout === 'queued') return 'queued';
  if (escrow === 'awaiting_buyer_confirmation') return escrow;
  if (HELD_ESCROW.includes(escrow) || payout === 'held' || payout === 'on_hold') return 'held_in_escrow';
  // An escrow word that matched nothing above claims no funds state for a paid sale.
  return sale.buyerPaid ? 'not_applicable' : 'unpaid';
}

interface MoneyStatusInput extends SaleMoney {
  paymentStatus?: Text;
  paymentMethod?: Text;
  buyerPaid: boolean;
  storeFundsReceived: boolean;
  storeFundsState: StoreFundsState;
}

export const RETURNED_LABELS = new Map([
  ['refunded', 'Returned'],
  ['partially_refunded', 'Partly returned'],
]);

/**
 * Looked up before the funds label, so a refunded sale reads 'Returned' even while its money is in
 * escrow.
 */
const STATUS_LABELS = new Map([...RETURNED_LABELS, ['failed', 'Payment failed']]);

const FUNDS_LABELS: Partial<Record<StoreFundsState, string>> = {
  held_in_escrow: 'In escrow',
  awaiting_buyer_confirmation: 'Awaiting buyer',
  queued: 'Payout queued',
  disputed: 'Disputed',
  failed: 'Payout failed',
};

const PAID_BY_CREDIT_LABEL = 'Paid';

function fundsLabel({ storeFundsState: state, paymentMethod, buyerPaid }: MoneyStatusInput): string | undefined {
  const isHeld = state === 'held_in_escrow' || state === 'awaiting_buyer_confirmation';
  // With method `cod` and no payment yet, the label adds that money is still due; other held sales
  // read 'In escrow' or 'Awaiting buyer'.
  const isCodDue = !buyerPaid && paymentMethod === 'cod';
  return isHeld && isCodDue ? 'In escrow · CoD due' : FUNDS_LABELS[state];
}

export function moneyStatusLabelFor(sale: MoneyStatusInput): string {
  const label = STATUS_LABELS.get(statusWord(sale.paymentStatus)) ?? fundsLabel(sale);
  if (label) return label;
  if (isSalePartPaid(sale)) return PART_PAID_MONEY_LABEL;
  const total = nonNegativeCents(sale.totalCents);
  const received = sale.storeFundsReceived || sale.storeFundsState === 'paid_out';
  // Credit for the whole total, say 10000 of 10000, has to be caught before the `buyerPaid` check,
  // which would call it 'Unpaid'. The test for a total above 0 keeps a free sale, where 0 covers
  // 0, out of this case.
  if (!received && total > 0 && nonNegativeCents(sale.creditAppliedCents) >= total) return PAID_BY_CREDIT_LABEL;
  if (!sale.buyerPaid) return 'Unpaid';
  return received ? 'Paid out' : 'Buyer paid';
}
