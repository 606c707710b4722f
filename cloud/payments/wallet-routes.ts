/*
 * Takes payments from mobile wallets at the till. A till first has the number checked and gets a
 * signed proof, then sends the payment with it; the proof holds for one outlet, number, network
 * and amount. A payment can go to an existing sale, to a new basket, or to a customer's account,
 * and the request decides which. The charge is stored with its key, so a till that lost the answer
 * can ask again, or look up the prompts that are still open.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { couponFromNotes } from '#lib/trade/money/facts-from-notes.ts';
import { customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { asRecord, asRecords, firstNumber, firstText, sumBy } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requireOneOf, requirePhone, requirePositive } from '../core/input.ts';
import { conflict, found, invalid, Refusal } from '../core/refusal.ts';
import { survivorId } from '../core/rows.ts';
import { readToken, signToken } from '../core/signing.ts';
import { partsPaidBy } from '../customers/open-orders.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { partnerTermsOf } from '../partners/partners.ts';
import { readCheckout } from '../sales/details.ts';
import { assertOwnRecords } from '../stores/own-records.ts';
import { walletCalls } from './calls.ts';
import {
  CHARGE_MESSAGES,
  type Charge,
  chargeWallet,
  currentCharge,
  customerIdOf,
  dueOn,
  leftOwingBy,
  storeCreditOf,
  walletDigit,
  withOwnVisit,
} from './charges.ts';

const PROOF_LASTS_MS = 300_000;

/**
 * Both steps read the request through here, so they build the checked string from the same fields
 * in the same order. A change of amount from 4000 to 4001 already gives another string and needs a
 * new proof.
 */
function walletOf(call: WorkCall) {
  const { actor } = call;
  const phone = requirePhone(call.body);
  const channel = requireOneOf(call.body, 'channel', ['mtn', 'vodafone', 'airteltigo']);
  const amount_cents = Math.round(requirePositive(call.body, 'amount_cents'));
  return { actor, phone, amount_cents, checked: [actor.store.id, phone, channel, amount_cents].join() };
}

function answerOf(cloud: Cloud, charge: Charge) {
  const { id, status, flagged, sale_id, credited_cents } = charge;
  // The flag counts just for a charge that succeeded. One that is pending or failed is answered as
  // such, flagged or not.
  const isPaid = status === 'success';
  const isPending = status === 'pending';
  const isFlagged = isPaid && flagged === 1;
  return {
    success: isPaid || isPending,
    status: isFlagged ? 'double_payment_flagged' : isPaid ? 'paid' : isPending ? 'pending' : 'failed',
    pending: isPending,
    double_payment_flagged: isFlagged,
    store_funds_status: isPaid ? 'in_escrow' : undefined,
    payment_ref: id,
    sale_id,
    credited_cents,
    owed_cents: leftOwingBy(cloud, charge),
    message: CHARGE_MESSAGES[status],
  };
}

/** Whoever works on a till can read the keys that it keeps, and pay something else under one. */
function isAskedAgain({ cloud, body }: WorkCall, known: Charge, amountCents: number): boolean {
  // Customer ids are followed to the one who remains after a merge, so a repeat still matches if
  // two customers became one in between.
  const [saleId, customerId] = [firstText(body.sale_id), survivorId(cloud, 'customers', firstText(body.customer_id))];
  // A sale that is named must be the same. With neither sale nor customer named, the amount alone
  // decides: a new basket cannot know the sale id that was made for it here.
  const isForSame = saleId
    ? saleId === known.sale_id
    : customerId === null || customerId === survivorId(cloud, 'customers', known.customer_id);
  return isForSame && amountCents === known.amount_cents;
}

function receive(call: WorkCall) {
  const { cloud, body } = call;
  const { actor, phone, amount_cents, checked } = walletOf(call);
  const store_id = actor.store.id;
  const idempotency_key = firstText(body.idempotency_key);
  // Before the proof: a repeat gets its answer however late it comes.
  const known = idempotency_key && cloud.db.find('charges', { store_id, idempotency_key });
  if (known) {
    if (!isAskedAgain(call, known, amount_cents))
      throw conflict('This payment was not asked for yet. Check the wallet name again.', 'KEY_TAKEN');
    // The charge is brought up to date first, so a repeat reads how the payment stands now and not
    // how it stood when it was made.
    return answerOf(cloud, currentCharge(cloud, known.id));
  }

  const proof = readToken(cloud, 'wallet', body.registration_proof);
  if (!proof) throw conflict('The name check has expired. Check the wallet name again.', 'PROOF_EXPIRED');
  if (proof.checked !== checked) throw conflict('Check the wallet name again for this payment.', 'PROOF_MISMATCH');
  // An inactive wallet is given a proof too, and is turned away here.
  if (!proof.active) throw invalid('phone', 'This wallet is not active.');

  const orderId = firstText(body.sale_id);
  const order = orderId && found(cloud.db.find('sales', { id: orderId, store_id }), 'Sale');
  // Items are ignored when the request names a sale, since that sale has its own.
  const cartItems = order ? [] : asRecords(readCheckout({ cartItems: body.items }).cartItems);
  assertOwnRecords(cloud, actor.store, body, ...cartItems);
  const customer_id = order ? order.customer_id : customerIdOf(cloud, actor, body.customer_id);
  // The wallet may pay a part of a new sale. Where the total is missing or lower than the amount,
  // the amount is the total.
  const total_cents = Math.max(amount_cents, Math.round(firstNumber(body.sale_total_cents) ?? 0));
  if (order && amount_cents > dueOn(cloud, order)) throw conflict('This is more than the sale still owes.', 'OVER_DUE');
  if (!order && cartItems.length === 0 && !customer_id) throw invalid('customer_id', 'Choose a customer first.');
  // What the wallet leaves open must be covered by store credit: 4000 paid on a total of 9000
  // needs 5000 of it.
  if (!order && total_cents - amount_cents > storeCreditOf(cloud, customer_id))
    throw conflict("The customer's store credit has changed. Sync, then try again.", 'STORE_CREDIT_CHANGED');

  // Later entries win. Partner terms, looked up for a basket, replace fields of the same name from
  // the request, and neither can replace the items or the total.
  const checkout = {
    coupon_code: couponFromNotes(body.notes),
    ...withOwnVisit(cloud, actor, pick(body, ['visit_id', 'notes', 'coupon_code', 'tax_cents', 'subtotal_cents'])),
    ...(cartItems.length > 0 && partnerTermsOf(cloud, actor.store, customer_id)),
    cartItems,
    total_cents,
    fulfillmentMode: body.fulfillment_mode,
    customerPhone: phone,
  };
  // A basket gets its sale id now, before the customer has approved. A payment onto an account has
  // none.
  const sale_id = orderId ?? (cartItems.length > 0 ? newSyncUuid() : null);
  const payer = cartItems.length === 0 && customer_id;
  // The part of the amount that goes to debts the payer already has. A new basket pays for itself,
  // so it counts as 0.
  const owed_cents = payer ? sumBy(partsPaidBy(cloud, payer, amount_cents, orderId), ({ cents }) => cents) : 0;
  const about = { store_id, user_id: actor.userId, amount_cents, sale_id, customer_id, checkout, idempotency_key };
  const charge = { ...about, owed_cents };
  const answer = answerOf(cloud, chargeWallet(cloud, phone, charge));
  // The charge has been made by now. The till gets an error all the same, and learns the outcome
  // by asking again with its key.
  if (walletDigit(cloud, phone) !== '7') return answer;
  return Response.json({ error: 'The gateway did not answer.' }, { status: 504 });
}

/** Prompts that the customer may still approve, whichever till sent them. */
function openPrompts({ cloud, query, actor }: WorkCall) {
  const { id: store_id, currency_code: currency } = actor.store;
  const customerId = survivorId(cloud, 'customers', firstText(query.customer_id));
  const saleId = firstText(query.sale_id);
  // The checks for null matter: without them a request that names no sale would match charges that
  // have none. A request that names neither gets an empty list.
  const isOurs = (charge: Charge) =>
    (customerId !== null && survivorId(cloud, 'customers', charge.customer_id) === customerId) ||
    (saleId !== null && charge.sale_id === saleId);
  // A stored status may be out of date, so each candidate is asked for again. That is done last,
  // for the charges that match.
  const prompts = cloud.db
    .where('charges', { store_id, method: 'mobile_money', status: 'pending' })
    .filter((charge) => isOurs(charge) && currentCharge(cloud, charge.id).status === 'pending');
  // For a basket the sale id is held back and is_new_sale is set, as the id was made in advance
  // with the charge.
  return {
    prompts: prompts.map(({ id, sale_id, checkout, ...charge }) => ({
      ...pick(charge, ['amount_cents', 'idempotency_key', 'created_at']),
      payment_ref: id,
      currency,
      sale_id: asRecords(asRecord(checkout).cartItems).length > 0 ? null : sale_id,
      is_new_sale: asRecords(asRecord(checkout).cartItems).length > 0,
    })),
  };
}

export const walletRoutes = described(walletCalls, {
  'GET /payments/direct-receive/open': atOutlet('payments:process', openPrompts),

  'POST /payments/direct-receive/verify-number': atOutlet('payments:process', (call) => {
    const { cloud } = call;
    const { actor, phone, checked } = walletOf(call);
    const digit = walletDigit(cloud, phone);
    // An unregistered number ends here without a proof. An inactive one goes on, and its proof
    // carries that fact to the payment.
    if (digit === '6') throw new Refusal(400, 'This number is not registered for mobile money.');
    const active = digit !== '4';
    const customers = cloud.db.where('customers', { store_id: actor.store.id, deleted_at: null });
    // The name comes from a customer of this outlet whose number matches, deleted ones left out,
    // or else is a fixed one.
    const owner = customers.find((customer) => customerPhonesMatch(customer.phone, phone));
    return {
      name: (owner?.name ?? 'Kwabena Owusu').toUpperCase(),
      status: active ? 'active' : 'inactive',
      registration_proof: signToken(cloud, 'wallet', { checked, active }, cloud.now() + PROOF_LASTS_MS),
      expires_in_ms: PROOF_LASTS_MS,
    };
  }),

  'POST /payments/direct-receive': atOutlet('payments:process', receive),
});
