import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { CheckoutMetadata } from './tenders/checkout-metadata.ts';
import type { TenderKeys } from './tenders/tender-keys.ts';

interface TenderRequest<Method extends PaymentMethodId> {
  method: Method;
  /** Of this tender, in cents: the cash that was handed over, or the cheque's part of a split. */
  amount: number;
  currency: string;
  email?: string;
  phone?: string;
  mobileMoneyConfig?: { provider: string };
  metadata: CheckoutMetadata & TenderKeys[Method];
  /** The id that the sale shall have. A checkout that keeps it can repeat its request without selling twice. */
  saleId?: string;
}

/** The method decides which keys the metadata must have. */
export type PaymentRequest<Method extends PaymentMethodId = PaymentMethodId> = {
  [Each in Method]: TenderRequest<Each>;
}[Method];

export interface PaymentResult {
  success: boolean;
  status: 'completed' | 'pending' | 'failed' | 'network_error' | 'double_payment_flagged';
  transactionId?: string;
  /** The payment gateway's reference. */
  reference?: string;
  /** The cloud's word that the gateway has collected the money. */
  chargeProof?: string;
  message?: string;
  data?: JsonRecord;
  /** A sale with this id was there already, so this request has recorded nothing. */
  wasRecorded?: true;
}

export interface ChequeInput {
  chequeNumber: string;
  bankCode: string;
  photoUrl?: string | null;
  chequeDate: string;
  dueDate: string;
}
