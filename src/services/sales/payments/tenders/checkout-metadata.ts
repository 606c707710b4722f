// What a checkout says about a sale, whatever the tender. A new key is declared here, or in `tender-keys.ts`, and in
// the cloud's list (`cloud/sales/details.ts`).

import type { TaxBreakdown, TaxComponentAmount } from '#lib/trade/money/tax.ts';
import type { AgreedPriceApproval, PriceSource } from '#state/cart-types.ts';
import type { DeliverySourcePatch } from '../../delivery-fields.ts';

/** A line as it leaves the till. Prices hold their tax; quantities are in the sold unit unless they say "base". */
export interface SaleLinePayload {
  /** For the line's row. */
  row_id?: string;
  product_id: string;
  product_name: string;
  quantity: number;
  selected_quantity: number;
  base_quantity: number;
  conversion_factor: number;
  selected_uom_id: string | null;
  selected_uom_name: string | null;
  selected_uom_abbreviation: string | null;
  unit_price_cents: number;
  subtotal_cents: number;
  tax_cents: number;
  tax_exempt: boolean;
  price_source: PriceSource | null;
  public_unit_price_cents: number | null;
  prior_unit_price_cents: number | null;
  unit_cost_cents: number | null;
  agreed_approver_user_id: string | null;
  agreed_approved_at: string | null;
  metadata: { tax_components: TaxComponentAmount[]; tax_exempt: boolean; price_book_label?: string };
}

/** The outlet, the people and the totals. */
export type PaymentMetadata = {
  store_id: string;
  cashier_id: string;
  cashier_name: string;
  customer_id: string | null;
  subtotal_cents: number;
  tax_cents: number;
  /** The charge, after any coupon. */
  total_cents: number;
  tax_breakdown: TaxBreakdown;
  visit_id?: string;
  agreed_price_approval?: AgreedPriceApproval;
  partner_id?: string | null;
  price_book_id?: string | null;
  price_book_name?: string;
  coupon_code?: string;
  coupon_discount_cents?: number;
  /** The cloud's answer about the coupon, which goes back to it unread. */
  pos_partner_benefit_validation?: unknown;
};

/** Who buys, and how the goods get to them: stored with the sale and printed on its receipt. */
export type CheckoutFields = DeliverySourcePatch & {
  isWalkIn: boolean;
  customer_id?: string | null;
  customer_name?: string | null;
  customer_phone?: string | null;
  institution_name?: string | null;
  department_name?: string | null;
  /** Of an order. */
  notes?: string;
};

export type CheckoutMetadata = PaymentMetadata & CheckoutFields & { cartItems: SaleLinePayload[] };
