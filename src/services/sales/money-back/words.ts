// The one sentence about the money, before something is undone and after it.
import { formatCurrency } from '#lib/money.ts';
import { type MoneyBack, providerCents, refundCents } from '#lib/trade/money-back.ts';
import { refundsOf } from '#lib/trade/refunds.ts';
import { methodLabel } from '../payments/methods.ts';
import type { RefundTender } from '../returns/refund-tender.ts';

interface Refunded {
  back: MoneyBack;
  tender?: Pick<RefundTender, 'method' | 'status'> | null;
}

/** What whoever stands at the till must do about the money, or must not. */
export function moneyBackInWords({ back, tender }: Refunded, currency?: string | null): string {
  if (tender?.method === 'replacement') return 'Hand over the same goods again. No money goes back.';
  const money = (cents: number) => formatCurrency(cents, currency);
  const isWaiting = tender?.status === 'finance_review' || tender?.status === 'needs_override';
  const online = providerCents(back);
  const sentences = [
    back.cash > 0 && `Hand back ${money(back.cash)} in cash.`,
    back.cheque > 0 && `Give the cheque for ${money(back.cheque)} back.`,
    online > 0 &&
      (isWaiting
        ? `The payment provider can't send ${money(online)} back: decide under Payment issues how the customer gets it.`
        : `${money(online)} goes back through the payment provider.`),
    back.store_credit > 0 && `${money(back.store_credit)} goes to the customer's store credit.`,
    back.owed > 0 && `${money(back.owed)} is no longer owed.`,
    refundCents(back) === 0 && back.owed === 0 && 'No money goes back.',
    refundCents(back) > 0 && back.cash === 0 && 'Hand back no cash.',
  ];
  return sentences.filter(Boolean).join(' ');
}

/** By which ways a return or a void gave its money back, for whoever looks it up later. Null where there was none. */
export function refundInWords(refund: Parameters<typeof refundsOf>[0], currency?: string | null): string | null {
  const ways = Object.entries(refundsOf(refund)).filter(([, cents]) => cents);
  const parts = ways.map(([way, cents]) => `${formatCurrency(cents, currency)} · ${methodLabel(way)}`);
  return parts.length > 0 ? `Given back: ${parts.join(', ')}` : null;
}
