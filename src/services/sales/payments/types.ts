import type { JsonRecord } from '#lib/values.ts';
import type { PaymentMethodId } from './methods.ts';

export interface PaymentRequest {
  method: PaymentMethodId;
  /** Of this tender, in cents: the cash that was handed over, or the cheque's part of a split. */
  amount: number;
  currency: string;
  email?: string;
  phone?: string;
  mobileMoneyConfig?: { provider: string };
  /** The sale's outlet, people, totals, lines (`cartItems`) and the tender's own keys; see `checkout-context.ts`. */
  metadata: JsonRecord;
  /** The id that the sale shall have. A checkout that keeps it can repeat its request without selling twice. */
  saleId?: string;
}

export interface PaymentResult {
  success: boolean;
  status: 'completed' | 'pending' | 'failed' | 'network_error' | 'double_payment_flagged';
  transactionId?: string;
  /** The payment gateway's reference. */
  reference?: string;
  message?: string;
  data?: JsonRecord;
}

export interface ChequeInput {
  chequeNumber: string;
  bankCode: string;
  photoUrl?: string | null;
  chequeDate: string;
  dueDate: string;
}
