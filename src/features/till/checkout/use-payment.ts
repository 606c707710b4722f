// What is to be paid, by whom, and for what.
import { isNamedCustomer } from '#services/till/checkout/customer-rules.ts';
import { type Payment, paymentOf } from '#services/till/checkout/payment.ts';
import { buildCheckoutFields, withCoupon } from '#services/till/checkout/sale-metadata.ts';
import type { useCart } from '#state/cart-store.ts';
import type { CheckoutInput } from './use-checkout.ts';
import { usePartnerCoupon } from './use-partner-coupon.ts';
import { useSaleCharge } from './use-sale-charge.ts';
import { useStoreCredit } from './use-store-credit.ts';

export function usePayment(
  input: CheckoutInput,
  cart: ReturnType<typeof useCart>,
  onCreditChange: (dueCents: number) => void,
) {
  const charge = useSaleCharge(cart.saleId);
  /** While it is out, the sheet shows what the customer was asked for, whatever a sync or another screen changes. */
  const asked = charge ? (paymentOf(charge) ?? null) : null;
  const customer = asked ? asked.customer : input.customer;
  const coupon = usePartnerCoupon(input.metadata, input.cartItems);
  const metadata = asked?.metadata ?? withCoupon(input.metadata, coupon.applied);
  const credit = useStoreCredit(customer, metadata.total_cents, onCreditChange);
  const payment: Payment = asked ?? {
    amount: input.amount,
    currency: input.currency,
    metadata,
    checkoutFields: buildCheckoutFields(customer, cart),
    items: input.cartItems,
    customer,
    fulfillmentMode: cart.checkout.fulfillmentMode,
    applyCredit: credit.apply,
    chequesEnabled: input.policy.tenders.includes('cheque'),
  };
  return {
    payment,
    charge,
    named: isNamedCustomer(customer),
    coupon,
    credit: asked ? { ...credit, apply: asked.applyCredit } : credit,
    /** A payment is out: customer, delivery, credit and coupon stand as it was asked for. */
    stands: asked !== null,
  };
}
