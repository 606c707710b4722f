// One sale at the moment of payment, and the one way in which a tender sends it off.

import { getRow } from '#db/rows.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowMs } from '#lib/time.ts';
import { CLEARS_LATER, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { errorMessage } from '#lib/values.ts';
import type { Customer } from '#services/customers/types.ts';
import type { FulfillmentMode } from '#services/sales/delivery-fields.ts';
import { isSalePartPaid } from '#services/sales/part-paid.ts';
import type { OpenCharge } from '#services/sales/payments/online/open-charges.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import type {
  CheckoutFields,
  CheckoutMetadata,
  PaymentMetadata,
  SaleLinePayload,
} from '#services/sales/payments/tenders/checkout-metadata.ts';
import { foreseeSale } from '#services/sales/payments/tenders/persist-sale.ts';
import { planTenderStoreCredit } from '#services/sales/payments/tenders/store-credit-plan.ts';
import type { TenderKeys } from '#services/sales/payments/tenders/tender-keys.ts';
import type { PaymentRequest } from '#services/sales/payments/types.ts';
import { isNamedCustomer } from './customer-rules.ts';
import { saleIdOfCart } from './open-sale.ts';
import { type CompletedSaleRecord, type ReceiptKeys, SALE_CALC_VERSION } from './types.ts';

export interface Payment {
  /** What the lines add up to. The charge, after any coupon, is the metadata's `total_cents`. */
  amount: number;
  currency: string;
  metadata: PaymentMetadata;
  checkoutFields: CheckoutFields;
  items: SaleLinePayload[];
  customer: Customer | null;
  fulfillmentMode: FulfillmentMode;
  applyCredit: boolean;
  chequesEnabled: boolean;
}

/** The cash has been counted; a cheque is to cover the rest. */
export interface CashThenCheque {
  cashReceived: number;
  creditApplied: number;
  chequeAmount: number;
}

export type TenderOutcome =
  | { kind: 'sold'; record: CompletedSaleRecord }
  /** With a `dialogTitle` it is also said in a dialog. */
  | { kind: 'refused'; message: string; dialogTitle?: string }
  /** The cashier has been told why already. */
  | { kind: 'stopped' }
  | { kind: 'needs_customer' }
  /** A card has been charged: the customer pays in the gateway's window, and then the cashier verifies. */
  | { kind: 'needs_verifying' }
  /** An earlier charge has paid for the sale, which is finished on that tender's step. */
  | { kind: 'already_paid'; method: PaymentMethodId }
  | { kind: 'needs_cheque'; split: CashThenCheque }
  /** Another window has completed this cart. */
  | { kind: 'sold_elsewhere'; saleId: string };

export const refused = (message: string, dialogTitle?: string): TenderOutcome => ({
  kind: 'refused',
  message,
  dialogTitle,
});

export const chargeOf = (payment: Payment): number => payment.metadata.total_cents;

/** The sale as the customer was asked to pay it. */
export const paymentOf = (charge: OpenCharge) => charge.memo as Payment;

export const checkoutMetadataOf = (payment: Payment): CheckoutMetadata => ({
  ...payment.metadata,
  cartItems: payment.items,
  ...payment.checkoutFields,
});

export const planFor = (payment: Payment, tender: PaymentMethodId) =>
  planTenderStoreCredit({
    tender,
    saleTotalCents: chargeOf(payment),
    balanceCents: payment.customer?.credit_balance_cents,
    named: isNamedCustomer(payment.customer),
    applyCredit: payment.applyCredit,
  });

interface Failures {
  logLine: string;
  /** For a refusal that gives no reason. */
  refused: string;
  /** For an error. */
  thrown: string;
  /** The error's own text would mean nothing to a cashier. */
  hidesError?: boolean;
  dialogTitles?: { refused: string; thrown: string };
}

const FAILURES: Record<PaymentMethodId, Failures> = {
  cash: {
    logLine: 'Cash payment error:',
    refused: 'Payment failed',
    thrown: 'Payment processing failed. Please try again.',
    hidesError: true,
    dialogTitles: { refused: 'Cannot complete sale', thrown: 'Payment failed' },
  },
  cheque: { logLine: 'Cheque payment error:', refused: 'Cheque sale failed', thrown: 'Failed to record cheque.' },
  on_account: {
    logLine: 'On account payment error:',
    refused: 'On account sale failed',
    thrown: 'Failed to charge Customer account.',
  },
  cod: {
    logLine: 'CoD payment error:',
    refused: 'CoD order creation failed',
    thrown: 'Failed to create CoD order. Please try again.',
    hidesError: true,
  },
  card: { logLine: 'Card payment error:', refused: 'Card payment failed', thrown: 'Payment failed' },
  mobile_money: {
    logLine: 'Store credit payment error:',
    refused: 'Could not apply store credit',
    thrown: 'Could not apply store credit',
  },
};

/** Refuses a key that `Known` lacks. The compiler's own check does not see one that came in by a spread. */
type Only<Known, Given> = Given & Record<Exclude<keyof Given, keyof Known>, never>;

interface Tender<Method = PaymentMethodId, Keys = unknown, Receipt = ReceiptKeys> {
  method: Method;
  amount: number;
  /** For the payment service. */
  keys: Keys;
  receipt: Receipt;
  status?: CompletedSaleRecord['status'];
}

/** The rest is owed, or comes with a cheque that has not cleared. */
function isPartPaid({ method, receipt, status }: Pick<Tender, 'method' | 'receipt' | 'status'>, totalCents: number) {
  const { amountReceived: amountPaidCents, creditApplied: creditAppliedCents, debtAmount } = receipt;
  const mayOweRest = status === 'pending' || CLEARS_LATER.includes(method) || Boolean(debtAmount);
  return mayOweRest && isSalePartPaid({ totalCents, amountPaidCents, creditAppliedCents });
}

export function recordOf(
  payment: Payment,
  tender: Pick<Tender, 'method' | 'receipt' | 'status'>,
  id: string,
  reference?: string,
): CompletedSaleRecord {
  const { store_id, cashier_id, cashier_name, tax_cents, tax_breakdown, coupon_discount_cents } = payment.metadata;
  return {
    id,
    store_id,
    cashier_id,
    cashier_name,
    transaction_date: nowMs(),
    total_amount_cents: chargeOf(payment),
    tax_cents,
    tax_breakdown,
    calc_version: SALE_CALC_VERSION,
    payment_method: tender.method,
    payment_reference: reference,
    status: tender.status ?? 'completed',
    part_paid: isPartPaid(tender, chargeOf(payment)),
    items: payment.items,
    synced: false,
    metadata: { coupon_discount_cents, ...payment.checkoutFields, ...tender.receipt },
    customer_email: payment.customer?.email,
    customer_phone: payment.customer?.phone,
  };
}

/** While the cashier counts the money, what the sale will ask the database is asked already. */
export const foresee = (payment: Payment, method: PaymentMethodId): Promise<void> =>
  foreseeSale(
    saleIdOfCart(),
    {
      method,
      amount: chargeOf(payment),
      currency: payment.currency,
      metadata: checkoutMetadataOf(payment),
    } as PaymentRequest,
    { method },
  );

interface Try {
  saleId: string;
  firstLineId: string;
  payment: Payment;
  tender: Pick<Tender, 'method' | 'receipt' | 'status'>;
}

/** What this window has asked for the cart on the till. An answer may get lost, and the cashier asks again. */
let tries: Try[] = [];

/** The recorded sale's first line has the id that its window gave it. */
async function findOwnTry(): Promise<Try | undefined> {
  for (const own of tries) if (await getRow('transaction_items', own.firstLineId)) return own;
  return undefined;
}

/** The service writes the sale, its stock and its ledger rows in one transaction: nothing is left to do here. */
export async function send<
  Method extends PaymentMethodId,
  Keys extends TenderKeys[Method],
  Receipt extends ReceiptKeys,
>(
  payment: Payment,
  tender: Tender<Method, Only<TenderKeys[Method], Keys>, Only<ReceiptKeys, Receipt>>,
): Promise<TenderOutcome> {
  const failures = FAILURES[tender.method];
  const saleId = saleIdOfCart();
  const firstLineId = newSyncUuid();
  tries = [...tries.filter((own) => own.saleId === saleId), { saleId, firstLineId, payment, tender }];
  try {
    const items = payment.items.map((line, index) => (index === 0 ? { ...line, row_id: firstLineId } : line));
    const request = {
      saleId,
      method: tender.method,
      amount: tender.amount,
      currency: payment.currency,
      metadata: { ...checkoutMetadataOf({ ...payment, items }), ...tender.keys },
    } satisfies PaymentRequest<Method> as PaymentRequest;
    const result = await paymentService.processPayment(request);
    const { success, transactionId, reference, message } = result;
    if (result.wasRecorded) {
      const own = await findOwnTry();
      if (!own) return { kind: 'sold_elsewhere', saleId };
      return { kind: 'sold', record: recordOf(own.payment, own.tender, saleId, reference) };
    }
    if (!success || !transactionId) return refused(message || failures.refused, failures.dialogTitles?.refused);
    return { kind: 'sold', record: recordOf(payment, tender, transactionId, reference) };
  } catch (error) {
    console.error(`[PaymentCheckout] ${failures.logLine}`, error);
    const message = failures.hidesError ? failures.thrown : errorMessage(error, failures.thrown);
    return refused(message, failures.dialogTitles?.thrown);
  }
}
