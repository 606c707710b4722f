// By which tender the money of a return goes back.
import { type MoneyBack, providerCents, type Way } from '#lib/trade/money/money-back.ts';
import { BY_PROVIDER } from '#lib/trade/money/payment-methods.ts';
import { type Refunds, UNDECIDED, WAYS_IN_PLACE } from '#lib/trade/money/refunds.ts';
import { statusWord } from '#lib/values.ts';
import type { SaleSnapshot } from './snapshot.ts';

export interface RefundRequest {
  requestedRefundMethod?: string | null;
  /** Only false counts: the provider is known to make no refunds. */
  providerSupported?: boolean;
  allowOverride?: boolean;
  refundFailed?: boolean;
}

export interface RefundTender {
  method: string;
  status: 'pending' | 'needs_override' | 'completed' | 'finance_review';
  originalTender: string;
  /** The payment provider has still to make the refund. */
  needsProvider: boolean;
  override?: true;
  escrowPath: ReturnType<typeof resolveEscrowRefundPath>;
}

export function resolveEscrowRefundPath(sale: SaleSnapshot): 'standard' | 'escrow_reversal' | 'finance_review' {
  const [funds, escrow] = [statusWord(sale.storeFundsStatus), statusWord(sale.escrowStatus)];
  if (funds === 'in_escrow' || escrow === 'held' || escrow === 'held_in_escrow') return 'escrow_reversal';
  const isPaidOut = statusWord(sale.payoutStatus) === 'paid' || (funds === 'received' && escrow === 'released');
  return isPaidOut ? 'finance_review' : 'standard';
}

/** The way that asks most of somebody. What came through a provider comes before cash, and store credit comes last. */
const mainWayOf = (back: MoneyBack): Way =>
  (['mobile_money', 'card', 'cash', ...WAYS_IN_PLACE] as const).find((way) => (back[way] ?? 0) > 0) ?? 'store_credit';

/** `back`: what goes back by which way, where more than the sale's own tender paid it. */
export function resolveRefundTender({
  sale,
  back,
  ...options
}: RefundRequest & { sale: SaleSnapshot; back?: MoneyBack }): RefundTender {
  if (back) {
    const paymentMethod = mainWayOf(back);
    // Only money that went through the platform has a payout, and new goods for old ones ask for none of it.
    const isFromPlatform = BY_PROVIDER.includes(paymentMethod) && options.requestedRefundMethod !== 'replacement';
    const payoutStatus = isFromPlatform ? sale.payoutStatus : null;
    return resolveRefundTender({ ...options, sale: { ...sale, paymentMethod, payoutStatus } });
  }
  const originalTender = statusWord(sale.paymentMethod, 'cash');
  const request = statusWord(options.requestedRefundMethod, 'original');
  const escrowPath = resolveEscrowRefundPath(sale);
  const common = { originalTender, escrowPath, needsProvider: false };
  const settled = (method: string): RefundTender => ({ ...common, method, status: 'completed' });

  if (escrowPath === 'finance_review') return { ...common, method: 'finance_review', status: 'finance_review' };
  if (request === 'replacement') return settled('replacement');
  if (BY_PROVIDER.includes(originalTender)) {
    const isUnsupported = options.providerSupported === false;
    const mayOverride = options.allowOverride && (isUnsupported || options.refundFailed);
    if (mayOverride && ['cash', 'store_credit'].includes(request)) return { ...settled(request), override: true };
    const status = isUnsupported ? 'needs_override' : 'pending';
    return { ...common, method: originalTender, status, needsProvider: !isUnsupported };
  }
  if (['store_credit', 'credit'].includes(originalTender)) return settled('store_credit');
  return settled(request === 'original' ? originalTender : request);
}

/** As the return is recorded. A provider that has paid the money out already can't send it back. */
export function refundsBy({ method, status }: RefundTender, back: MoneyBack): Refunds {
  if (method === 'replacement') return {};
  const { owed: _, cheque: __, card, mobile_money, ...others } = back;
  const sent = status === 'finance_review' ? { [UNDECIDED]: providerCents(back) } : { card, mobile_money };
  const refunds: Refunds = { ...sent, ...others };
  return Object.fromEntries(Object.entries(refunds).filter(([, cents]) => cents));
}
