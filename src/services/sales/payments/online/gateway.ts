// Payments that the cloud starts with its gateway. Each call is one request; the caller decides when to ask again.
import * as v from 'valibot';
import { asRecord, errorMessage, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, textOrNull } from '#services/cloud/reply.ts';
import { isSyncInProgress, triggerForegroundSync } from '#services/outbox/triggers.ts';
import type { PaymentRequest, PaymentResult } from '../types.ts';

/**
 * Carries no `data`. Code that looks for an answer from the cloud can tell by this that the
 * refusal was made on the device.
 */
export const failed = (message: string): PaymentResult => ({ success: false, status: 'failed', message });

/** The cloud's own sentence where it sent one. */
export const refusalText = (error: unknown, fallback: string): string =>
  firstText(error instanceof ApiError && asRecord(error.payload).error) ?? errorMessage(error, fallback);

/** A reply that says whether it went well. */
export const Verdict = v.looseObject({ success: v.optional(v.unknown()), error: textOrNull });

/**
 * Only a literal false counts as failure. A reply that leaves `success` out went well, as HTTP
 * errors have already been thrown by then.
 */
export const verdictOf = ({ success, error }: v.InferOutput<typeof Verdict>) => ({
  success: success !== false,
  message: error ?? undefined,
});

/** A customer who was added a moment ago may still be on the way to the cloud: then this waits for their arrival. */
export async function withItsCustomer<Reply>(ask: () => Promise<Reply>): Promise<Reply> {
  try {
    return await ask();
  } catch (error) {
    // Only this code is worth waiting for. Any other refusal, and a lost connection, goes to the
    // caller at once without a second request.
    if (!(error instanceof ApiError) || error.code !== 'CUSTOMER_MISSING') throw error;
    // A cycle that already runs may have read the outbox before the customer was in it.
    if (isSyncInProgress()) await triggerForegroundSync('payment');
    // Runs whether or not a cycle was in progress: this one starts after the customer was saved,
    // so it can carry them.
    await triggerForegroundSync('payment');
    // One repeat and no more. If the customer is still missing, that second error reaches the
    // caller.
    return ask();
  }
}

const Started = v.looseObject({ reference: textOrNull, authorization_url: textOrNull, access_code: textOrNull });

/**
 * The fields may lie at the top of the reply or under `payment`. If `payment` is there, it is used
 * whole and the top level is ignored.
 */
const InitiateReply = v.pipe(
  v.looseObject({ ...Started.entries, payment: v.nullish(Started) }),
  v.transform((reply) => reply.payment ?? reply),
);

/**
 * The method words are spread after the request's own metadata, so they win over any that it
 * brought. The phone is added for mobile money alone; spreading false adds nothing.
 */
function initiate(request: PaymentRequest, method: 'card' | 'mobile_money', more: JsonRecord = {}) {
  const { amount, email, phone, currency } = request;
  const metadata = { ...request.metadata, payment_method: method, requested_method: method, ...more };
  const body = { method, amount_cents: amount, email, currency, metadata, ...(method === 'mobile_money' && { phone }) };
  return withItsCustomer(() => checked(InitiateReply, apiClient.post('/payments/initiate', body)));
}

/**
 * Without a reference there is nothing to ask about later, so `success` is false although the
 * status still says pending.
 */
const pending = (reference: string | null, data: JsonRecord, message?: string): PaymentResult => ({
  success: Boolean(reference),
  status: 'pending',
  reference: reference ?? undefined,
  message,
  data,
});

/**
 * Starts the payment and no more. The customer pays at authorizationUrl, and the result is then
 * asked for through verifyPayment.
 */
export async function processCardPayment(request: PaymentRequest): Promise<PaymentResult> {
  if (!request.email) return failed('Email is required for card payments');
  try {
    const { reference, authorization_url, access_code } = await initiate(request, 'card');
    return pending(reference, { authorizationUrl: authorization_url, accessCode: access_code, reference });
  } catch (error) {
    console.error('Card payment error:', error);
    return failed(errorMessage(error, 'Card payment failed'));
  }
}

/**
 * The provider travels in the metadata, where initiate() puts it beside the method words. Both
 * checks come first, so an incomplete request never reaches the cloud.
 */
export async function processMobileMoneyPayment(request: PaymentRequest): Promise<PaymentResult> {
  const mobile_provider = request.mobileMoneyConfig?.provider;
  if (!request.phone) return failed('Phone number is required for mobile money payments');
  if (!mobile_provider) return failed('Mobile money provider is required');
  try {
    const payment = await initiate(request, 'mobile_money', { mobile_provider });
    return pending(payment.reference, payment, 'Please approve the payment on your mobile device');
  } catch (error) {
    console.error('Mobile money payment error:', error);
    return failed(errorMessage(error, 'Mobile money payment failed'));
  }
}

const PAID = ['success', 'succeeded', 'paid', 'completed'];
const FAILED = ['failed', 'failure', 'error', 'declined', 'abandoned', 'cancelled', 'canceled', 'refunded'];

/**
 * A paid word wins even while `pending` is true, but a failed word doesn't: 'declined' with
 * pending true is still 'pending'. An unfamiliar or empty status waits too, so a charge isn't
 * given up on a word that nobody knows.
 */
export function resolveVerifyOutcome(answer: { status?: unknown; pending?: unknown }): 'paid' | 'failed' | 'pending' {
  const status = statusWord(answer.status);
  if (PAID.includes(status)) return 'paid';
  return FAILED.includes(status) && answer.pending !== true ? 'failed' : 'pending';
}

const VerifyReply = v.looseObject({
  status: textOrNull,
  pending: v.optional(v.unknown()),
  message: textOrNull,
  sale_id: textOrNull,
  charge_proof: textOrNull,
});

const VERIFICATION_FAILED = 'Payment verification failed';

/**
 * 'pending' has success false as well, so a caller must go by `status` to tell waiting from
 * failure.
 */
const VERIFIED = {
  paid: { success: true, status: 'completed', message: undefined },
  pending: { success: false, status: 'pending', message: 'Waiting for the customer to approve' },
  failed: { success: false, status: 'failed', message: VERIFICATION_FAILED },
} as const;

export async function verifyPayment(reference: string): Promise<PaymentResult> {
  try {
    const data = await checked(VerifyReply, apiClient.get(apiPath`/payments/verify/${reference}`));
    const result = VERIFIED[resolveVerifyOutcome(data)];
    const transactionId = data.sale_id ?? undefined;
    const chargeProof = data.charge_proof ?? undefined;
    // The spread comes first, so that the cloud's message replaces the standard one where it isn't
    // empty.
    return { ...result, reference, transactionId, chargeProof, message: data.message || result.message, data };
  } catch (error) {
    console.error('Payment verification error:', error);
    // A question that failed says nothing about the payment, hence 'network_error' and not
    // 'failed'. The caller may ask again with the same reference.
    return { success: false, status: 'network_error', message: errorMessage(error, VERIFICATION_FAILED) };
  }
}
