/*
 * Turns short picks into one notice that names each order and what is paid back on it, and opens
 * the cash drawer if some of that is cash.
 */
import { refundCents } from '#lib/trade/money/money-back.ts';
import { showUntilRead } from '#platform/alerts.ts';
import { openDrawerForCash } from '#services/printing/triggers.ts';
import type { ShortPickRefund } from '#services/sales/fulfillment/stock/short-pick.ts';
import { moneyBackInWords } from '#services/sales/money-back/words.ts';
import { readOrderNumbers } from '#services/sales/transactions/stored-sale.ts';

/** Goods were missing from paid orders. Whoever packed them has to know what the customers get back. */
export async function tellShortRefunds(short: readonly ShortPickRefund[], currency: string): Promise<void> {
  // Orders with nothing to pay back go first, so that an empty rest ends without a lookup or a
  // notice.
  const refunds = short.filter(({ back }) => refundCents(back) > 0);
  if (refunds.length === 0) return;
  const numberOf = await readOrderNumbers(refunds.map(({ saleId }) => saleId));
  const sentences = refunds.map((refund) => `Order #${numberOf(refund.saleId)}: ${moneyBackInWords(refund, currency)}`);
  showUntilRead('Refund for missing items', sentences.join(' '));
  // However many refunds are in cash, the drawer is opened once, and nobody waits for it.
  if (refunds.some(({ back }) => back.cash > 0)) void openDrawerForCash();
}
