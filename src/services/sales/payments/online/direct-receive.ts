// Mobile money charged straight from a customer's wallet. The cloud makes the sale and holds the money.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstNumber, firstText, statusWord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';
import { visitOfMoney } from '#services/customers/active-visit.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { hasInternetConnection } from '../policy/online-methods.ts';
import type { SaleLinePayload } from '../tenders/checkout-metadata.ts';
import type { PaymentResult } from '../types.ts';
import { failed, refusalText, Verdict, verdictOf, withItsCustomer } from './gateway.ts';

interface WalletCheck {
  phone: string;
  channel: string;
  amountCents: number;
  storeId: string;
  /** Without it the lines make a new sale; without those too the money goes onto the customer's account. */
  saleId?: string | null;
  customerId?: string | null;
  items?: SaleLinePayload[];
  idempotencyKey?: string;
}

export interface DirectReceiveRequest extends WalletCheck {
  registrationProof: string;
  visitId?: string | null;
  taxCents?: number;
  subtotalCents: number;
  /** Where store credit covers the rest. */
  saleTotalCents?: number;
  fulfillmentMode: string;
  notes?: string;
  couponCode?: string;
}

export interface MomoRegistration {
  name: string;
  status: string;
  registrationProof: string;
  expiresInMs: number;
}

export const MOMO_OFFLINE_MESSAGE = 'No internet connection. Mobile Money payments require internet.';

/**
 * Accepts any type, so an oddly typed value in such a field doesn't make the whole reply fail. The
 * code that uses the field decides what it means.
 */
const anything = v.optional(v.unknown());

/**
 * Even an empty reply passes here. verifyMomoRegistration then turns whatever is lacking into a
 * sentence for the cashier.
 */
const WalletReply = v.nullish(
  v.looseObject({ name: textOrNull, status: textOrNull, registration_proof: textOrNull, expires_in_ms: anything }),
);

/**
 * Takes in the entries of Verdict, so `success` and `error` are read here as they are in the other
 * replies.
 */
const ChargeReply = v.looseObject({
  ...Verdict.entries,
  status: textOrNull,
  pending: anything,
  double_payment_flagged: anything,
  store_funds_status: textOrNull,
  payment_ref: textOrNull,
  sale_id: textOrNull,
  message: textOrNull,
});

/**
 * The part that the name check and the charge have in common. `||` turns null and empty text into
 * undefined, which JSON leaves out, so the cloud sees no key instead of a blank one.
 */
const walletBody = (check: WalletCheck) => ({
  phone: check.phone,
  channel: check.channel,
  amount_cents: check.amountCents,
  store_id: check.storeId,
  sale_id: check.saleId || undefined,
  customer_id: check.customerId || undefined,
  idempotency_key: check.idempotencyKey || undefined,
});

/** Throws the text that the cashier is to read. */
export async function verifyMomoRegistration(check: WalletCheck): Promise<MomoRegistration> {
  if (!(await hasInternetConnection()))
    throw new UserError('No internet connection. Wallet registration requires internet.');
  // Here items go as a list even when there are none, whereas the charge leaves an empty list out.
  const body = { ...walletBody(check), items: check.items ?? [] };
  const reply = await checked(WalletReply, apiClient.post('/payments/direct-receive/verify-number', body));
  const [name, status, registrationProof] = [reply?.name, reply?.status, reply?.registration_proof].map((text) =>
    firstText(text),
  );
  const expiresInMs = firstNumber(reply?.expires_in_ms);
  // All four are needed, and an expiry of 0 counts as none. A caller can therefore rely on a name
  // to show and a proof with time left on it.
  if (!name || !status || !registrationProof || !expiresInMs)
    throw new UserError('Could not verify this Mobile Money wallet. Retry or choose another tender.');
  return { name, status, registrationProof, expiresInMs };
}

/**
 * The order of the tests matters. A reply that is both paid and flagged must come out as flagged,
 * so that the double payment isn't shown as an ordinary sale.
 */
function chargeStatus(reply: v.InferOutput<typeof ChargeReply>): PaymentResult['status'] {
  if (reply.double_payment_flagged === true || reply.status === 'double_payment_flagged')
    return 'double_payment_flagged';
  // Money reported in escrow is enough for 'completed', whatever the status word says.
  if (reply.status === 'paid' || reply.store_funds_status === 'in_escrow') return 'completed';
  // An unfamiliar status waits only if `pending` is exactly true; otherwise it ends as 'failed'.
  // The word 'unknown' is itself one that waits.
  const waits = reply.pending === true || ['created', 'pending', 'unknown'].includes(statusWord(reply.status));
  return waits ? 'pending' : 'failed';
}

/**
 * Answers a result for a refusal or a lost connection instead of throwing, so the caller must read
 * `status`. Unlike here, verifyMomoRegistration throws.
 */
export async function initiateDirectReceive(request: DirectReceiveRequest): Promise<PaymentResult> {
  // This result carries no `data`, because nothing was sent. The wallet flow reads that absence on
  // a first request as proof that nobody was charged.
  if (!(await hasInternetConnection())) return failed(MOMO_OFFLINE_MESSAGE);
  // The sale total is sent only when it exceeds the charge: with 7000 charged on a sale of 10000,
  // the 10000 goes along. With an equal or absent total the key is left out.
  const { items, amountCents, saleTotalCents = 0 } = request;
  const body = {
    ...walletBody(request),
    visit_id: request.visitId || undefined,
    items: items?.length ? items : undefined,
    notes: request.notes || undefined,
    coupon_code: request.couponCode || undefined,
    registration_proof: request.registrationProof,
    tax_cents: request.taxCents ?? 0,
    subtotal_cents: request.subtotalCents,
    sale_total_cents: saleTotalCents > amountCents ? saleTotalCents : undefined,
    fulfillment_mode: request.fulfillmentMode,
  };
  try {
    // The body is built once, outside the callback, so a second attempt after a late customer
    // repeats the same idempotency key.
    const data = await withItsCustomer(() => checked(ChargeReply, apiClient.post('/payments/direct-receive', body)));
    // Success needs both signs: a reply whose `success` is false fails even with a good status,
    // and a 'failed' status fails even without that flag.
    const status = chargeStatus(data);
    return {
      success: data.success !== false && status !== 'failed',
      status,
      reference: data.payment_ref ?? undefined,
      transactionId: data.sale_id ?? undefined,
      message: firstText(data.message, data.error) ?? undefined,
      data,
    };
  } catch (error) {
    // The HTTP status goes into `data`, where the wallet flow uses it to tell a refused session
    // from an answer that was lost. Both fields are null when the cloud gave no answer.
    const refusal = error instanceof ApiError ? error : null;
    return {
      success: false,
      status: 'network_error',
      message: refusalText(error, 'Mobile money charge failed'),
      data: { code: refusal?.code ?? null, statusCode: refusal?.statusCode ?? null },
    };
  }
}

/**
 * Answers besides on which of their visits whoever has the cash was paid. `askedCents`: what its payer was asked for. If the sale owes
 * another sum by now, nothing is recorded, and that is its `owedCents`.
 */
export async function settleSaleWithCash(
  saleId: string,
  storeId: string,
  notes?: string,
  paymentRef?: string,
  cartSessionId?: string,
  askedCents?: number,
): Promise<{ success: boolean; message?: string; visitId?: string | null; owedCents?: number | null }> {
  if (!(await hasInternetConnection()))
    return { success: false, message: 'Connect to the internet to record cash on this sale.' };
  // The customer is looked up in the device's own copy of the sale. A sale that isn't there yet
  // gives undefined, and the visit is then sought without a customer.
  const customerId = (await withLocalDb((db) => getRow('sales', saleId, db)))?.customer_id;
  const visitId = await visitOfMoney({ storeId, customerId, recordedBy: useAuthStore.getState().user?.id });
  // asked_cents is passed as it is, without `||`, so that a sum of 0 would still reach the cloud.
  // The other fields are dropped when blank.
  const body = {
    store_id: storeId || undefined,
    visit_id: visitId ?? undefined,
    asked_cents: askedCents,
    notes: notes || undefined,
    payment_ref: paymentRef || undefined,
    cart_session_id: cartSessionId || undefined,
  };
  try {
    const reply = await checked(Verdict, apiClient.post(apiPath`/payments/sales/${saleId}/settle-cash`, body));
    return { ...verdictOf(reply), visitId };
  } catch (error) {
    // The sum owed comes from the payload of the cloud's refusal. Any other error gives null, so a
    // caller can tell "the amount has changed" from "this did not get through".
    const owedCents = error instanceof ApiError ? firstNumber(asRecord(error.payload).owed_cents) : null;
    return { success: false, message: refusalText(error, 'Could not record cash on this sale'), owedCents };
  }
}
