// What a sale says about itself besides its lines and its tender.

import { buildTaxBreakdownSnapshot, proportionalReturnTax, type TaxSettings } from '#lib/trade/money/tax.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { firstNumber } from '#lib/values.ts';
import type { Customer } from '#services/customers/types.ts';
import { buildDeliverySourcePatch } from '#services/sales/delivery-fields.ts';
import type { CheckoutFields, PaymentMetadata } from '#services/sales/payments/tenders/checkout-metadata.ts';
import type { AuthUser } from '#state/auth-store.ts';
import type { CartState } from '#state/cart-store.ts';
import type { LiveSale } from '#state/cart-types.ts';
import { mergePartnerBookSaleMetadata } from '../cart/line-view.ts';
import { cartTotalCents, getTaxBreakdown } from '../cart/totals.ts';
import { isNamedCustomer } from './customer-rules.ts';

type StaffName = Partial<Pick<AuthUser, 'first_name' | 'last_name' | 'username'>>;

/**
 * A missing user, or one for whom `personName` gives nothing, becomes 'Cashier', so the sale has a
 * name to show.
 */
export const resolveStaffDisplayName = (user: StaffName | null | undefined): string => personName(user) ?? 'Cashier';

interface SaleParts {
  storeId: string;
  cashier: AuthUser | null;
  customer: Customer | null;
  cart: Pick<CartState, 'items' | 'activeVisit' | 'partnerPricing' | 'agreedPriceApproval'>;
  tax: TaxSettings;
}

/**
 * Total and tax are both taken from `cart.items`, and the subtotal is what remains, so the tax is
 * counted as part of the total: 2900 with 400 of tax gives a subtotal of 2500. No coupon is in
 * these figures; `withCoupon` applies one afterwards.
 */
export function buildPaymentMetadata({ storeId, cashier, customer, cart, tax }: SaleParts): PaymentMetadata {
  const total = cartTotalCents(cart.items);
  const { taxCents, snapshot } = getTaxBreakdown(cart.items, tax);
  const metadata: PaymentMetadata = {
    store_id: storeId,
    cashier_id: cashier?.id ?? '',
    cashier_name: resolveStaffDisplayName(cashier),
    customer_id: customer?.id ?? null,
    subtotal_cents: total - taxCents,
    tax_cents: taxCents,
    total_cents: total,
    tax_breakdown: snapshot,
    ...(cart.activeVisit && { visit_id: cart.activeVisit.visitId }),
    ...(cart.agreedPriceApproval && { agreed_price_approval: cart.agreedPriceApproval }),
  };
  return mergePartnerBookSaleMetadata(metadata, cart.partnerPricing, customer?.id);
}

/**
 * A value in which no number is found counts as 0, and a fraction of a cent is dropped: 199.9
 * becomes 199.
 */
const cutCents = (value: unknown): number => Math.trunc(firstNumber(value) ?? 0);

/**
 * The charge stays between 0 and the total, for a total that isn't negative. Of 2000, a discount
 * of 500 leaves 1500, one of 2500 leaves 0, and one of -300 counts as 0 and can't raise the price.
 */
export const resolveCheckoutChargeCents = (totalCents: unknown, discountCents: unknown): number =>
  Math.max(0, cutCents(totalCents) - Math.max(0, cutCents(discountCents)));

export interface AppliedCoupon {
  code: string;
  discountCents: number;
  validation: unknown;
}

/** Tax is owed only on what is charged, so a coupon takes its share off the tax too. */
export function withCoupon(metadata: PaymentMetadata, coupon: AppliedCoupon | null): PaymentMetadata {
  // Pass metadata that has had no coupon yet: the discount comes off `total_cents`, so a second
  // pass would take it off again.
  if (!coupon) return metadata;
  const { total_cents: total, tax_cents: tax, tax_breakdown: breakdown } = metadata;
  const charge = resolveCheckoutChargeCents(total, coupon.discountCents);
  const { taxCents, components } = proportionalReturnTax(breakdown.components, tax, charge, total);
  // The spread comes first so that the reduced figures replace the old ones. The recorded discount
  // is what really came off: a coupon of 2500 on a sale of 2000 is recorded as 2000.
  return {
    ...metadata,
    subtotal_cents: charge - taxCents,
    tax_cents: taxCents,
    total_cents: charge,
    tax_breakdown: buildTaxBreakdownSnapshot(components),
    coupon_code: coupon.code,
    coupon_discount_cents: total - charge,
    pos_partner_benefit_validation: coupon.validation,
  };
}

export function buildCheckoutFields(customer: Customer | null, sale: Omit<LiveSale, 'items'>): CheckoutFields {
  const { fulfillmentMode, fulfillSourceType, fulfillSourceLocationId, note } = sale.checkout;
  // Goods taken now during a visit leave from that visit's bag, whatever source was chosen at
  // checkout. In other modes, or without a bag, the chosen source stands.
  const van = fulfillmentMode === 'take_now' ? sale.activeVisit?.bagLocationId : null;
  const delivery = buildDeliverySourcePatch({
    fulfillmentMode,
    fulfillmentSourceType: van ? 'agent_bag' : fulfillSourceType,
    fulfillmentSourceLocationId: van ?? fulfillSourceLocationId,
  });
  // For a walk-in no customer details are written, and the note is dropped as well. A named
  // customer's note is kept only for `deliver_later`.
  if (!isNamedCustomer(customer)) return { ...delivery, isWalkIn: true };
  return {
    ...delivery,
    ...(fulfillmentMode === 'deliver_later' && note && { notes: note }),
    isWalkIn: false,
    customer_id: customer.id,
    customer_name: customer.name,
    customer_phone: customer.phone,
    institution_name: customer.institution_name,
    department_name: customer.department_name,
  };
}
