import type { LocalDb } from '#db/types.ts';
// How an order was placed and how it was paid are two things: one sold on account may be paid by phone.

import { CLEARS_LATER, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { creditAppliedCentsFromMetadata } from '../part-paid.ts';
import { readSaleMoney } from './read-sale-money.ts';

/** The words of its tenders, the one that brought the most first. None for an order that is still open. */
export async function readPaidBy(
  sale: { id: string; paymentMethod: string; metadata?: unknown },
  order: OpenOrder,
  db?: LocalDb,
): Promise<string[]> {
  if (openCents(order) > 0) return [];
  const isPaidAtOnce = !order.isOnAccount && !PAID_LATER.includes(sale.paymentMethod);
  if (isPaidAtOnce && creditAppliedCentsFromMetadata(sale.metadata) === 0) return [sale.paymentMethod];
  const { paid } = await readSaleMoney(sale.id, db);
  // A cheque would go back as store credit, and what the card terminal has paid in cash, but it was not paid by that.
  const tenders = Map.groupBy(paid, ({ way, entry, tender }) =>
    CLEARS_LATER.includes(entry) ? String(entry) : (firstText(tender) ?? way),
  );
  return [...tenders]
    .sort(([, a], [, b]) => sumBy(b, (part) => part.cents) - sumBy(a, (part) => part.cents))
    .map(([tender]) => tender);
}
