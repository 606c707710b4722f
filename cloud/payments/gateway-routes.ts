// In place of a gateway: a card is paid or declined on a page of the cloud's own.

import { html, htmlDocument } from '#lib/html.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { methodsWhere } from '#lib/trade/money/payment-methods.ts';
import { asRecord, asRecords, firstNumber } from '#lib/values.ts';
import { described, type OpenCall, open, withAccount } from '../core/call.ts';
import { requireOneOf, requirePhone, requirePositive, requireText } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import { actorAt, actorOf } from '../members/access.ts';
import { entry, type WorkCall } from '../members/entries.ts';
import { readCheckout } from '../sales/details.ts';
import { assertOwnRecords } from '../stores/own-records.ts';
import { gatewayCalls } from './calls.ts';
import { chargeProof } from './charge-proof.ts';
import {
  askedBy,
  CHARGE_MESSAGES,
  type Charge,
  chargeWallet,
  currentCharge,
  customerIdOf,
  leftOwingBy,
  withOwnVisit,
} from './charges.ts';

/**
 * Sets how far ahead a new card charge falls due. A press on the checkout page brings that forward
 * to 0.
 */
const CARD_LAPSES_MS = 30 * MINUTE_MS;

/**
 * One list serves both the channels that the config offers and the methods that initiate accepts,
 * so the two can't drift apart.
 */
const PROVIDER_METHODS = methodsWhere(({ through }) => through === 'provider');

const PAGE_STYLES = `body { max-width: 22rem; margin: 15vh auto; font: 18px system-ui; text-align: center }
  button { width: 100%; margin-top: 12px; padding: 14px; font: inherit }`;

/** The checkout names the outlet. */
const atCheckout = entry((call, ...needs) => actorOf({ ...call, body: asRecord(call.body.metadata) }, ...needs));

/** At the outlet that the charge is for. */
const ofCharge = entry((call, ...needs) =>
  actorAt(call, currentCharge(call.cloud, call.params.reference).store_id, ...needs),
);

/**
 * Starts a payment for a checkout. A wallet is charged directly and only a reference goes back;
 * for a card a charge is stored and the payer is sent to a page to decide. The checks on the lines
 * and records come before either, so that no charge is made for a checkout they refuse.
 */
function initiate({ cloud, body, actor }: WorkCall) {
  const checkout = withOwnVisit(cloud, actor, readCheckout(body.metadata));
  const method = requireOneOf(body, 'method', PROVIDER_METHODS);
  const amount_cents = Math.round(requirePositive(body, 'amount_cents'));
  const lines = asRecords(checkout.cartItems);
  if (lines.length === 0) throw invalid('metadata', 'The sale has no lines.');
  assertOwnRecords(cloud, actor.store, checkout, ...lines);
  // Where store credit pays the rest, the till records the sale.
  const makesSale = amount_cents >= (firstNumber(checkout.total_cents) ?? 0);
  // For a card this is the charge's id, its reference and, where the charge covers the sale, the
  // sale's id as well. With a total of 10000, paying 10000 sets sale_id, while paying 6000 leaves
  // it null.
  const id = newSyncUuid();
  const customer_id = customerIdOf(cloud, actor, checkout.customer_id);
  const sale_id = makesSale ? id : null;
  const charge = { store_id: actor.store.id, user_id: actor.userId, amount_cents, checkout, sale_id };
  if (method === 'mobile_money') {
    // A wallet charge with a customer but no sale is listed in escrow as a payment on what the
    // customer owes. A part payment of a sale must not look like one, so it goes without the
    // customer.
    const payer = makesSale ? customer_id : null;
    return { payment: { reference: chargeWallet(cloud, requirePhone(body), { ...charge, customer_id: payer }).id } };
  }
  // Asked for with a card only. The address is checked for but not stored on the charge.
  requireText(body, 'email');
  create(cloud, 'charges', {
    ...charge,
    ...askedBy(cloud, actor.store.id),
    id,
    customer_id,
    method,
    due_ms: cloud.now() + CARD_LAPSES_MS,
  });
  // The page is on this same machine, at the port taken from the media address. The path has to
  // match the checkout route below.
  const authorization_url = `http://localhost:${new URL(cloud.mediaUrl).port}/api/payments/checkout/${id}`;
  return { payment: { reference: id, authorization_url, access_code: id } };
}

/**
 * The reference of a wallet charge is treated as not found, so the card page can neither show nor
 * decide one.
 */
function cardCharge({ cloud, params }: OpenCall): Charge {
  const charge = currentCharge(cloud, params.reference);
  return found(charge.method === 'card' && charge, 'Payment');
}

/**
 * Serves both the first visit and the answer to a button. It reads the charge afresh, and shows
 * the buttons only while it is pending; after that a message takes their place.
 */
function checkoutPage(call: OpenCall): Response {
  const { id, status, store_id, amount_cents } = cardCharge(call);
  const store = call.cloud.db.get('stores', store_id);
  const buttons = html`<form method="post">
    <button formaction="/api/payments/checkout/${id}/pay">Pay</button>
    <button formaction="/api/payments/checkout/${id}/decline">Decline</button>
  </form>`;
  const body = html`<p>${store?.name ?? ''}</p>
    <h1>${formatCurrency(amount_cents, knownCurrency(store?.currency_code))}</h1>
    ${status === 'pending' ? buttons : html`<p>${CHARGE_MESSAGES[status] ?? status}</p>`}
    <p><small>A stand-in for the card gateway. No money moves.</small></p>`;
  // Without no-store a browser could bring back an old copy of the page, with its buttons, after
  // the charge was decided.
  const headers = { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' };
  return new Response(htmlDocument('Card payment', PAGE_STYLES, body), { headers });
}

/**
 * Makes the handler for one button. It doesn't set the status itself: it stores the answer, puts
 * due_ms in the past, and lets checkoutPage read the charge again through currentCharge.
 */
const decide = (answer: string) =>
  open((call) => {
    const { id, status } = cardCharge(call);
    // Only a pending charge takes an answer, so a second press, or Decline after Pay has gone
    // through, changes nothing and just shows the page.
    if (status === 'pending') save(call.cloud, 'charges', { id, answer, due_ms: 0 });
    return checkoutPage(call);
  });

export const gatewayRoutes = described(gatewayCalls, {
  'GET /payments/config': withAccount(() => ({
    paystack_public_key: 'pk_local',
    callbackUrl: null,
    channels: PROVIDER_METHODS,
    default_provider: 'local',
    providers: ['local'],
  })),

  'POST /payments/initiate': atCheckout('payments:process', initiate),

  'GET /payments/verify/:reference': ofCharge('payments:process', (call) => {
    const charge = currentCharge(call.cloud, call.params.reference);
    const { status, sale_id, credited_cents } = charge;
    // The proof goes out with a successful charge only. For a pending or failed one the field is
    // undefined.
    const charge_proof = status === 'success' ? chargeProof(call.cloud, charge) : undefined;
    const message = CHARGE_MESSAGES[status];
    const owed_cents = leftOwingBy(call.cloud, charge);
    return { status, pending: status === 'pending', message, sale_id, credited_cents, owed_cents, charge_proof };
  }),

  'GET /payments/checkout/:reference': open(checkoutPage),
  'POST /payments/checkout/:reference/pay': decide('success'),
  'POST /payments/checkout/:reference/decline': decide('failed'),
});
