import type { JsonRecord } from '#lib/values.ts';
import type { PaymentMethodId } from '#services/sales/payments/methods.ts';
import type { TaxBreakdown, TaxComponentAmount } from '#services/sales/tax.ts';
import type { PriceSource } from '#stores/cart-types.ts';

export const SALE_CALC_VERSION = 'calc_v1';

/** A line as it leaves the till. Prices hold their tax; quantities are in the sold unit unless they say "base". */
export interface SaleLinePayload {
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

/** What goes into every payment request, whatever the tender. */
export interface PaymentMetadata extends JsonRecord {
  store_id: string;
  cashier_id: string;
  cashier_name: string;
  subtotal_cents: number;
  tax_cents: number;
  total_cents: number;
  tax_breakdown: TaxBreakdown;
}

export interface PayOptions {
  initialMethod?: PaymentMethodId;
  /** Cash and nothing else: the list of tenders is locked. */
  requireCash?: boolean;
}

/** A sale that has just been saved, as its receipt shows it. */
export interface CompletedSaleRecord {
  id: string;
  store_id: string;
  cashier_id: string;
  cashier_name: string;
  transaction_date: number;
  total_amount_cents: number;
  tax_cents: number;
  tax_breakdown: TaxBreakdown;
  calc_version: typeof SALE_CALC_VERSION;
  payment_method: PaymentMethodId;
  payment_reference?: string;
  status: 'completed' | 'pending';
  items: SaleLinePayload[];
  synced: false;
  metadata: JsonRecord;
  customer_email?: string | null;
  customer_phone?: string | null;
}

/** Why a sale can't go to payment, as the cashier reads it. */
export interface Refusal {
  title: string;
  message: string;
  /** Picking a customer would settle it. */
  needsCustomer?: boolean;
}
