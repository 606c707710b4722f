// A customer can still pay a charge after its cart was cleared, or after the cashier took another tender.
import { singleFlight } from '#lib/async.ts';
import { acknowledge } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import {
  askAboutCharge,
  describeCharge,
  excessInWords,
  forgetCharge,
  isFlagged,
  isGivenUp,
  noteCharge,
  type OpenCharge,
  openChargeOf,
  openCharges,
} from '#services/sales/payments/online/open-charges.ts';
import { isTillPaymentProcessing, useCartStore } from '#state/cart-store.ts';
import { useParkedTillStore } from '#state/parked-till-store.ts';
import { CART_SUBJECT } from '../cart/standing.ts';
import { finishCardSale } from './gateway-actions.ts';

/**
 * Parked carts count as well as the current one. A cart without items does not, even if its sale
 * id matches.
 */
function isOnTill(subject: string): boolean {
  const carts = [useCartStore.getState(), ...useParkedTillStore.getState().sessions.map(({ cart }) => cart)];
  return carts.some(({ saleId, items }) => items.length > 0 && CART_SUBJECT + saleId === subject);
}

/**
 * A cart's charge is left once its cart is gone from the till, and one under another subject once
 * it was given up.
 */
const isLeft = (charge: OpenCharge): boolean =>
  charge.subject.startsWith(CART_SUBJECT) ? !isOnTill(charge.subject) : isGivenUp(charge);

/** The other payment came to nothing, so the sale that still waits on the till is finished with this one. */
function returnToCart({ givenUpFrom: subject, ...charge }: OpenCharge): boolean {
  // If the cart has a newer open charge, that one must not be overwritten.
  if (!subject || !isOnTill(subject) || openChargeOf(subject)) return false;
  // Noted under the cart's subject before the old entry is forgotten, so the payment is on record
  // throughout.
  noteCharge({ ...charge, subject, paid: Boolean(charge.reference) });
  forgetCharge(charge.subject);
  return true;
}

async function settle(charge: OpenCharge): Promise<void> {
  const status = await askAboutCharge(charge);
  // Without a clear answer, or while the till is taking a payment, the charge waits for a later
  // run.
  if (status === 'pending' || status === 'network_error' || isTillPaymentProcessing()) return;
  if (status === 'completed' && returnToCart(charge)) {
    const message = `A ${describeCharge(charge)} came in for a sale that is still open. Take no other payment for it.`;
    return acknowledge('An earlier payment went through', message);
  }
  if (status !== 'failed' && !isFlagged(charge)) {
    // Unless the sale ends as sold, the charge is kept and no notice is given.
    if (charge.method === 'card' && !isGivenUp(charge) && (await finishCardSale(charge)).kind !== 'sold') return;
    requestSync();
    const excess = excessInWords(openChargeOf(charge.subject));
    const fate = excess ? `${excess}.` : 'If the customer paid twice, ask a manager to refund one.';
    const meaning = isGivenUp(charge)
      ? `after another payment was started. ${fate}`
      : 'for a sale that was cleared from the till. The sale is saved: do not charge it again.';
    const reference = charge.reference ? ` Reference: ${charge.reference}` : '';
    await acknowledge('An earlier payment went through', `A ${describeCharge(charge)} came in ${meaning}${reference}`);
  }
  // The notice above is awaited first, so a till that closes before the cashier confirms it still
  // has the charge.
  forgetCharge(charge.subject);
}

/** Saves the sales of those that were paid, and tells the cashier. */
export const settleLeftCharges = singleFlight(async (storeId: string): Promise<void> => {
  if (!(await isOnline())) return;
  // Settled one after another, so the notices do not overlap.
  for (const charge of openCharges()) if (charge.storeId === storeId && isLeft(charge)) await settle(charge);
});
