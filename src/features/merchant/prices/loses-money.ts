/*
 * Decides whether a row would sell below cost, using the typed amount where there is one and the
 * stored amount otherwise.
 */
import { draftCents } from '#services/catalog/money-cells.ts';
import type { PriceUpdateRow } from '#services/catalog/price-update.ts';
import { isBelowCost } from '#services/till/price-arithmetic.ts';

type Typed = Pick<PriceUpdateRow, 'sellDraft' | 'costDraft' | 'sell_price_cents' | 'buy_cost_cents'>;

/** With what is typed so far. */
export function losesMoney(row: Typed): boolean {
  // A typed 7.00 gives 700 and beats a stored 1000; a typed zero counts too, as ?? passes over
  // only null and undefined.
  const price = draftCents(row.sellDraft) ?? row.sell_price_cents;
  // A row with no price at all is not a loss.
  return price !== null && isBelowCost(price, draftCents(row.costDraft) ?? row.buy_cost_cents);
}
