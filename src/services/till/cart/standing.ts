// What a payment was asked for stands until it is paid, refused or given up: customer, delivery, credit, goods, prices.
import { singleFlight } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { showWarningToast } from '#platform/toast.ts';
import {
  askAboutCharge,
  forgetCharge,
  isFlagged,
  knownChargeOf,
  type OpenCharge,
  openChargeOf,
} from '#services/sales/payments/online/open-charges.ts';
import { isTillPaymentProcessing, useCartStore } from '#state/cart-store.ts';

export const CART_SUBJECT = 'cart:';

const subjectOfCart = (): string => CART_SUBJECT + useCartStore.getState().saleId;

/** The card or wallet charge that was started for a sale on the till or a paused one, and whose sale is not finished. */
export const chargeOfSale = (saleId: string | null): OpenCharge | null => openChargeOf(CART_SUBJECT + saleId);

export const chargeOfCart = (): OpenCharge | null => chargeOfSale(useCartStore.getState().saleId);

export const isPaymentUnderWay = (): boolean => isTillPaymentProcessing() || chargeOfCart() !== null;

export const SALE_STANDS_MESSAGE =
  'A payment is under way, so this sale stays as it is. To serve the next customer, pause this sale.';

export const SALE_PAID_MESSAGE =
  'The customer has paid: now finish this sale. To serve the next customer first, pause this sale.';

export function chargeInWords(charge: OpenCharge): string {
  if (isFlagged(charge)) return 'Payment needs review';
  return charge.paid ? 'Paid' : 'Waiting for payment';
}

/** The customer may have paid or declined while the payment was closed here. */
const hearOfCharge = (charge: OpenCharge) =>
  attempt('[cart] Could not ask about the open charge', async () => {
    if ((await askAboutCharge(charge)) === 'failed') forgetCharge(charge.subject);
  });

/** Their customers are looking at their phones, and the cashier at somebody else. A slow line is not asked twice at once. */
export const hearOfPausedSales = singleFlight(async (saleIds: readonly (string | null)[]): Promise<void> => {
  if (!(await isOnline())) return;
  const charges = saleIds.flatMap((saleId) => chargeOfSale(saleId) ?? []);
  await Promise.all(charges.filter(({ paid }) => !paid).map(hearOfCharge));
});

/** For each change of the cart's goods. Answers true once the cashier has been told why not. */
export function refusesChange(): boolean {
  const charge = knownChargeOf(subjectOfCart());
  if (!charge) return false;
  showWarningToast(SALE_STANDS_MESSAGE);
  // If they have declined, the next try goes through.
  void hearOfCharge(charge);
  return true;
}
