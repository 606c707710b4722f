import type { JsonRecord } from '#lib/values.ts';
import type { PaymentRequest } from '#services/sales/payments/types.ts';

type LooseRequest = Omit<PaymentRequest, 'method' | 'metadata'> & { method: string; metadata: JsonRecord };

/** A request as stored or foreign data would make it: keys left out, or in their other spelling. */
export const loosePayment = (request: LooseRequest): PaymentRequest => request as PaymentRequest;
