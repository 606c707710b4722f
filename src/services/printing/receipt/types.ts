import type { FiscalEventFields } from '#services/sales/fiscal/evat-view.ts';
import type { PricedLine, ReceiptCustomerInfo } from '#services/sales/receipt-data.ts';

type Text = string | null;

export interface ReceiptStore {
  name: string;
  location?: Text;
  phone?: Text;
  email?: Text;
  currency_code?: Text;
}

export interface ReceiptTransaction {
  id: string;
  transaction_date: number | string;
  cashier_name?: Text;
  /** Tax included. */
  total_amount_cents: number;
  tax_cents?: number | null;
  tax_breakdown?: unknown;
  payment_method: string;
  payment_reference?: Text;
  status: string;
  metadata?: unknown;
}

export interface ReceiptItem extends PricedLine {
  product_name: string;
  sku?: Text;
  barcode?: Text;
  base_quantity?: number | null;
  selected_uom_abbreviation?: Text;
  selected_uom_name?: Text;
  conversion_factor?: number | null;
  returned_quantity?: number | null;
}

export interface ReceiptData {
  store: ReceiptStore;
  transaction: ReceiptTransaction;
  items: readonly ReceiptItem[];
  customer?: ReceiptCustomerInfo | null;
  receiptType?: Text;
  /** The sale that a return or a credit note belongs to, by the number on its receipt. */
  originalNumber?: Text;
  /** The customer has this slip already. */
  isCopy?: boolean;
  app?: { name?: string; platform?: string; channel?: string };
  fiscal?: FiscalEventFields | null;
}

export type ReceiptTemplate = 'standard' | 'compact' | 'detailed' | 'kitchen' | 'merchant' | 'creditNote';

export interface ReceiptOptions {
  template?: ReceiptTemplate;
  timezone?: Text;
  profileId?: string;
  /** Line spacing, from 0.5 to 2. */
  scaleFactor?: number;
  /** In place of the first line of thanks. */
  customFooter?: string;
  evatEnabled?: boolean;
  fiscalMode?: Text;
  /** Goes before the one in the receipt's data. */
  fiscal?: FiscalEventFields | null;
}
