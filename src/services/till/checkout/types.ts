import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import type { TaxBreakdown } from '#lib/trade/money/tax.ts';
import type { DeliverySourcePatch } from '#services/sales/delivery-fields.ts';
import type { CheckoutFields, SaleLinePayload } from '#services/sales/payments/tenders/checkout-metadata.ts';
import type { pendingCheque } from '#services/sales/payments/tenders/ledger-entries.ts';
import type { CashKeys, CodKeys, OnAccountKeys } from '#services/sales/payments/tenders/tender-keys.ts';

export const SALE_CALC_VERSION = 'calc_v1';

export interface PayOptions {
  initialMethod?: PaymentMethodId;
  /** Cash and nothing else: the list of tenders is locked. */
  requireCash?: boolean;
}

/** What the receipt says about the tender. Amounts are cents. */
export type ReceiptKeys = Partial<
  CashKeys & Pick<OnAccountKeys, 'isOnAccount'> & Pick<CodKeys, 'isCoD'> & DeliverySourcePatch
> & {
  debtAmount?: number;
  creditDeposit?: number;
  cheque_details?: ReturnType<typeof pendingCheque>;
  splitCashReceivedCents?: number;
  balanceByCheque?: true;
  customerEmail?: string;
  customerPhone?: string;
  store_funds_status?: 'in_escrow';
  /** The money was taken, and a manager has to look at it. */
  needsReview?: boolean;
};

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
  part_paid: boolean;
  items: SaleLinePayload[];
  synced: false;
  metadata: CheckoutFields & ReceiptKeys & { coupon_discount_cents?: number };
  customer_email?: string | null;
  customer_phone?: string | null;
}

/** Why a sale can't go to payment, as the cashier reads it. */
export interface Refusal {
  title: string;
  message: string;
  /** Picking a customer would settle it. */
  needsCustomer?: boolean;
  /** The cart's line that it is about. */
  lineId?: string;
}
