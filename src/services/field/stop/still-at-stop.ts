import type { CartActiveVisit } from '#state/cart-types.ts';

// After a sale the rep is asked, once, whether they are still at the shop.
let soldAt: CartActiveVisit | null = null;

export function requestStillAtStopAsk(visit: CartActiveVisit): void {
  soldAt = visit;
}

/** The visit of the sale that was just finished, which has left the cart with it. */
export const visitOfLastSale = (): CartActiveVisit | null => soldAt;

export function resetStillAtStopAsk(): void {
  soldAt = null;
}

export function consumeStillAtStopAsk(): boolean {
  const was = soldAt !== null;
  soldAt = null;
  return was;
}
