/*
 * Replaces a merged customer's id with the surviving one, in the live cart and in the parked and
 * interrupted tills.
 */
import { useCartStore } from '#state/cart-store.ts';
import { type ParkedTillSession, useParkedTillStore } from '#state/parked-till-store.ts';

/** The two records are one person, so prices agreed with them stay. */
export function repointLiveCartAndParked(loserId: string, winnerId: string): void {
  // A holder of another customer, or null, comes back as the same object, so its reference does
  // not change.
  const repoint = <T extends { customerId?: string | null } | null>(holder: T): T =>
    holder?.customerId === loserId ? { ...holder, customerId: winnerId } : holder;
  // The id sits in the checkout and in two places inside the cart, so both are taken apart and put
  // together again.
  const repointTill = ({ cart, checkout, ...till }: ParkedTillSession): ParkedTillSession => ({
    ...till,
    checkout: repoint(checkout),
    cart: { ...cart, pendingOrder: repoint(cart.pendingOrder), activeVisit: repoint(cart.activeVisit) },
  });
  useCartStore.setState((cart) => ({
    checkout: repoint(cart.checkout),
    pendingOrder: repoint(cart.pendingOrder),
    activeVisit: repoint(cart.activeVisit),
    partnerPricing: repoint(cart.partnerPricing),
  }));
  useParkedTillStore.setState(({ sessions, interrupted }) => ({
    sessions: sessions.map(repointTill),
    interrupted: interrupted.map(repointTill),
  }));
}
