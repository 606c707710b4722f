// Card and mobile money at the till. A charge keeps the sale as it was charged, and is finished from that.
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { isSecureAddress, openSecureAddress } from '#platform/open-address.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { DirectReceivePaid } from '#services/sales/payments/online/momo-flow.ts';
import {
  type CardCharge,
  forgetCharge,
  keepCharge,
  notePaid,
  type WalletCharge,
} from '#services/sales/payments/online/open-charges.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { CART_SUBJECT, chargeOfCart } from '../cart/standing.ts';
import { isRecorded, saleIdOfCart } from './open-sale.ts';
import { chargeOf, checkoutMetadataOf, paymentOf, planFor, recordOf, refused, type TenderOutcome } from './payment.ts';
import { SALE_CHANGED_MESSAGE } from './pre-checks.ts';
import { hasNobodyToDeliverTo, preChecked } from './tender-actions.ts';

export const CARD_OFFLINE_MESSAGE = 'No internet connection. Card payments require internet.';
export const FINISH_CARD_PAYMENT = 'Finish the payment in the secure checkout window, then tap Verify Payment.';

const NOT_SAVED = 'Payment received, but the sale was not saved. Do not charge again.';

/**
 * The checks that can refuse without involving the gateway come first, so a missing buyer, a bad
 * email or a lost connection ends the attempt before any payment has been started.
 */
export const chargeCard = preChecked(async (payment, typedEmail: string) => {
  if (hasNobodyToDeliverTo(payment)) return { kind: 'needs_customer' };
  const email = typedEmail.trim();
  if (!email.includes('@')) return refused('Please enter a valid email address', 'Invalid Email');
  if (!(await paymentService.hasInternetConnection())) return refused(CARD_OFFLINE_MESSAGE);
  if (!(await paymentService.getPaystackConfig())) return refused('Payment configuration not loaded', 'Error');

  const { currency, customer } = payment;
  // This is what the card has to bring after store credit: 7000 for a sale of 10000 with 3000 of
  // credit.
  const amountCents = planFor(payment, 'card').tenderCents;
  // Read before the payment is started, so that the check below and the kept charge name the same
  // sale even if the cart moves on during the wait.
  const saleId = saleIdOfCart();
  const metadata = { ...checkoutMetadataOf(payment), customerEmail: customer?.email || email };
  const result = await paymentService.processPayment({
    method: 'card',
    amount: amountCents,
    currency,
    email,
    metadata,
  });
  const { reference } = result;
  // Without a reference nothing could be verified later, so a success that lacks one is refused
  // too.
  if (!result.success || !reference) return refused(result.message || 'Card payment failed');
  // Another window may have taken cash meanwhile. Nobody pays before the checkout window is open.
  if (await isRecorded(saleId)) return { kind: 'sold_elsewhere', saleId };
  const authorizationUrl = firstText(result.data?.authorizationUrl);
  if (authorizationUrl && !isSecureAddress(authorizationUrl))
    return refused('The checkout window is not secure, so it was not opened. Nothing was charged.');

  // The memo holds the whole payment, from which the sale is rebuilt later, whatever the cart
  // contains by then.
  const about = { subject: CART_SUBJECT + saleId, storeId: metadata.store_id, amountCents, currency, memo: payment };
  // Kept before the window opens: once the customer can pay, verifyCard must be able to find the
  // reference.
  await keepCharge({ ...about, method: 'card', reference, email, authorizationUrl });
  // The step has a button that opens it again, and says so when that fails.
  if (authorizationUrl) await attempt('Card payment error:', () => openSecureAddress(authorizationUrl));
  return { kind: 'needs_verifying' };
});

/**
 * Subjects whose lock this window already holds. Web Locks are not re-entrant, so asking again
 * would give null and a repeated finish here would be reported as sold elsewhere.
 */
const finishedHere = new Set<string>();

/** A payment arrives in every window that waits for it, and one of them finishes the sale. */
async function finishOnce(subject: string, finish: () => Promise<TenderOutcome>): Promise<TenderOutcome> {
  const locks = globalThis.navigator?.locks;
  if (!locks || finishedHere.has(subject)) return finish();
  // The outcome is resolved from inside the callback, because the promise of the request settles
  // only once the lock is released, and after a sale it is held on.
  return new Promise((resolve, reject) => {
    const work = async (lock: Lock | null) => {
      // With ifAvailable a taken lock gives null at once instead of waiting. The sale id is the
      // subject without its prefix.
      if (!lock) return resolve({ kind: 'sold_elsewhere', saleId: subject.slice(CART_SUBJECT.length) });
      const outcome = await finish();
      resolve(outcome);
      // Returning releases the lock, so after a refusal this window or another one can try again.
      if (outcome.kind !== 'sold') return;
      finishedHere.add(subject);
      // Kept while this window lives: the other may learn a moment later that the charge is closed.
      await new Promise(() => {});
    };
    // An error thrown by finish comes out here. Without the catch the outer promise would stay
    // pending.
    locks.request(`finish:${subject}`, { ifAvailable: true }, work).catch(reject);
  });
}

/** The customer's store credit was spent elsewhere while they paid. */
const owing = (debtAmount: number, amountReceived: number) =>
  debtAmount > 0 && { isPartial: true, debtAmount, amountReceived };

/** The cloud has made the sale, unless store credit pays a part: that sale is recorded here. */
export const finishCardSale = (charge: CardCharge): Promise<TenderOutcome> =>
  finishOnce(charge.subject, () => recordCardSale(charge));

async function recordCardSale(charge: CardCharge): Promise<TenderOutcome> {
  const { reference, email, amountCents, currency } = charge;
  const payment = paymentOf(charge);
  // A charge below the cart's amount means that store credit covers the rest: 10000 less 7000
  // leaves 3000 to apply.
  const hasCredit = amountCents < chargeOf(payment);
  // A sale recorded here takes the cart's own id. One made by the cloud takes the id that came
  // with the verification, or the reference when there was none.
  const id = hasCredit ? charge.subject.slice(CART_SUBJECT.length) : (charge.saleId ?? reference);
  if (hasCredit) {
    const keys = { applyStoreCredit: true, recordTenderRemainder: true } as const;
    const paid = { payment_ref: reference, charge_proof: charge.chargeProof };
    const creditApplied = chargeOf(payment) - amountCents;
    const metadata = { ...checkoutMetadataOf(payment), ...keys, ...paid, creditApplied };
    const request = { saleId: id, method: 'card', amount: amountCents, currency, email, metadata } as const;
    const saved = await paymentService.processTenderRemainderSale(request);
    if (!saved.success) return refused([NOT_SAVED, saved.message].filter(Boolean).join(' '));
  }
  requestSync();
  // Read back from the saved row, since less credit may have been left than was planned: with 3000
  // planned and 1000 left, it holds 1000 applied and 2000 owed.
  const settled = hasCredit ? asRecord((await getRow('transactions', id))?.metadata) : {};
  const debtAmount = nonNegativeCents(settled.debtAmount);
  const receipt = {
    customerEmail: payment.customer?.email || email,
    creditApplied: nonNegativeCents(settled.creditApplied),
    ...owing(debtAmount, amountCents),
  };
  const record = recordOf(payment, { method: 'card', receipt }, id, reference);
  // The record carries the email that was used for the charge, while the receipt prefers the
  // customer's own.
  return { kind: 'sold', record: { ...record, customer_email: email } };
}

/** Only a definite failure ends the charge. After anything else it can be verified again. */
export async function verifyCard(): Promise<TenderOutcome> {
  const charge = chargeOfCart();
  if (charge?.method !== 'card') return refused(SALE_CHANGED_MESSAGE);
  // A charge already noted as paid goes straight to the finish, so a sale that could not be saved
  // can be tried again without asking the gateway.
  if (charge.paid) return finishCardSale(charge);
  const result = await paymentService.verifyPayment(charge.reference);
  const { status, message } = result;
  if (status === 'completed') {
    // Noted before finishing, so that the payment stays known even if saving the sale fails.
    notePaid(charge, result);
    return finishCardSale({ ...charge, saleId: result.transactionId, chargeProof: result.chargeProof });
  }
  if (status === 'failed') forgetCharge(charge.subject);
  return refused(message || 'Payment verification failed');
}

/** The cloud has made the sale with the payment. */
export async function finishMobileMoneySale({ saleId, paymentRef }: DirectReceivePaid): Promise<TenderOutcome> {
  const charge = chargeOfCart();
  if (charge?.method !== 'mobile_money') return refused(SALE_CHANGED_MESSAGE);
  return finishOnce(charge.subject, async () => mobileMoneySaleOf(charge, saleId, paymentRef));
}

function mobileMoneySaleOf(charge: WalletCharge, saleId: string, paymentRef: string): TenderOutcome {
  const payment = paymentOf(charge);
  const { phone } = charge.request;
  const debtAmount = nonNegativeCents(charge.owedCents);
  // Credit is what the tender and the debt leave over: 10000 less 7000 charged and 2000 owed gives
  // 1000.
  const receipt = {
    customerPhone: payment.customer?.phone || phone,
    creditApplied: chargeOf(payment) - charge.amountCents - debtAmount,
    ...owing(debtAmount, charge.amountCents),
    store_funds_status: 'in_escrow',
    needsReview: charge.flagged,
  } as const;
  const record = recordOf(payment, { method: 'mobile_money', receipt }, saleId || paymentRef, paymentRef);
  return { kind: 'sold', record: { ...record, customer_phone: phone } };
}
