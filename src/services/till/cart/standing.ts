// What a payment was asked for stands until it is paid, refused or given up: customer, delivery, credit, goods, prices.
import { attempt } from '#lib/attempt.ts';
import { showWarningToast } from '#platform/toast.ts';
import {
  askAboutCharge,
  forgetCharge,
  knownChargeOf,
  type OpenCharge,
  openChargeOf,
} from '#services/sales/payments/online/open-charges.ts';
import { isTillPaymentProcessing, useCartStore } from '#state/cart-store.ts';

export const CART_SUBJECT = 'cart:';

const subjectOfCart = (): string => CART_SUBJECT + useCartStore.getState().saleId;

/** The card or wallet charge that was started for the cart, and whose sale is not finished. */
export const chargeOfCart = (): OpenCharge | null => openChargeOf(subjectOfCart());

export const isPaymentUnderWay = (): boolean => isTillPaymentProcessing() || chargeOfCart() !== null;

export const SALE_STANDS_MESSAGE =
  'A payment is under way, so this sale stays as it is. To serve the next customer, pause the till.';

async function freeIfRefused(charge: OpenCharge): Promise<void> {
  if ((await askAboutCharge(charge)) === 'failed') forgetCharge(charge.subject);
}

/** For each change of the cart's goods. Answers true once the cashier has been told why not. */
export function refusesChange(): boolean {
  const charge = knownChargeOf(subjectOfCart());
  if (!charge) return false;
  showWarningToast(SALE_STANDS_MESSAGE);
  // The customer may have declined while the payment was closed here. Then the next try goes through.
  void attempt('[cart] Could not ask about the open charge', () => freeIfRefused(charge));
  return true;
}
