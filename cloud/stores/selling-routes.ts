// How an outlet takes money, and the rules that it sells by.

import { methodsOffered } from '#lib/trade/money/payment-methods.ts';
import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import { asRecord, firstNumber, isFlagOn } from '#lib/values.ts';
import { type Call, described } from '../core/call.ts';
import { saveEdit } from '../core/edits.ts';
import { chosenIn, requireOneOf, textList } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Patch } from '../core/tables.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { tendersOf } from '../payments/payment-routes.ts';
import { sellingCalls } from './calls.ts';

/**
 * Answers the calls that read and change an outlet's payment methods, delivery prices, discount
 * cap, order and credit rules, and marketplace visibility. Each handler runs inside `atOutlet`,
 * which is given the rights for the call, and works on the actor's outlet. Input is checked and
 * reduced to known values before anything is saved, so a refused call changes nothing. The rules
 * are edits of the `store_settings` row, while the visibility is kept in `outlet_details`.
 */
const READ = ['settings:read', 'settings:update'] as const;

/**
 * Serves both as the list shown to the client and as the filter for what may be saved.
 */
const CHECKOUT_METHODS = methodsOffered('marketplace');

const settingsOf = (call: WorkCall) => found(call.cloud.db.get('store_settings', call.actor.store.id), 'Settings');

/** A call that saves what `read` makes of its body, and answers the same. */
const policy = (read: (body: Call['body']) => Patch<'store_settings'>) => (call: WorkCall) => {
  const settings = settingsOf(call);
  // Reading comes before saving, so an error thrown by `read` leaves the settings as they were.
  const patch = read(call.body);
  saveEdit(call.cloud, 'store_settings', settings, patch);
  // The client gets the values as stored, not as sent: a credit flag that is on comes back as 1.
  return patch;
};

/**
 * Ids that are not offered are dropped without an error; the call fails when none is left. With
 * `cod` and `card` offered, `card` and `other` give `card`, and `other` alone is refused.
 */
function chosenMethods(body: Call['body'], offered: string[], stands: string[]): string[] {
  const methods = chosenIn(body, 'methods', stands).filter((id) => offered.includes(id));
  if (methods.length === 0) throw invalid('methods', 'Choose at least one payment method.');
  return methods;
}

function checkoutMethods(call: WorkCall, variant: string) {
  // Each variant has its own list under its name. An empty one means cash on delivery, so a
  // checkout is not left without a method.
  const chosen = textList(asRecord(settingsOf(call).marketplace_checkout_payment_methods)[variant]);
  return { global: CHECKOUT_METHODS, effective: chosen.length > 0 ? chosen : ['cod'] };
}

function readDeliveryPolicy(body: Call['body']) {
  const sent = asRecord(body.delivery_pricing_policy);
  const mode = requireOneOf(sent, 'mode', ['manual', 'flat_rate', 'free_over_threshold']);
  const flat_fee_cents = firstNumber(sent.flat_fee_cents) ?? 0;
  // The threshold counts in one mode and is stored as null in the others, even if one was sent. In
  // that mode a missing threshold becomes 0 and is refused below.
  const threshold = mode === 'free_over_threshold' ? (firstNumber(sent.free_delivery_threshold_cents) ?? 0) : null;
  // A missing fee has become 0 and passes. Fractions of a cent, such as 250.5, and negative fees
  // do not.
  if (!Number.isSafeInteger(flat_fee_cents) || flat_fee_cents < 0)
    throw invalid('flat_fee_cents', 'Enter a valid fee.');
  if (threshold !== null && threshold <= 0) {
    throw invalid('free_delivery_threshold_cents', 'Enter a free-delivery threshold amount.');
  }
  return { delivery_pricing_policy: { mode, flat_fee_cents, free_delivery_threshold_cents: threshold } };
}

export const sellingRoutes = described(sellingCalls, {
  'GET /stores/:storeId/marketplace-checkout-payment-methods': atOutlet(READ, (call) =>
    checkoutMethods(call, call.query.variant === 'b2b' ? 'b2b' : 'b2c'),
  ),

  'PUT /stores/:storeId/marketplace-checkout-payment-methods': atOutlet('settings:update', (call) => {
    const settings = settingsOf(call);
    const variant = requireOneOf(call.body, 'variant', ['b2b', 'b2c']);
    // Spreads the stored lists first, so that saving `b2b` leaves the choice for `b2c` alone.
    const marketplace_checkout_payment_methods = {
      ...asRecord(settings.marketplace_checkout_payment_methods),
      [variant]: chosenMethods(call.body, CHECKOUT_METHODS, checkoutMethods(call, variant).effective),
    };
    saveEdit(call.cloud, 'store_settings', settings, { marketplace_checkout_payment_methods });
    // Reads the settings again, so the answer shows what stands after the edit.
    return checkoutMethods(call, variant);
  }),

  'GET /stores/:storeId/pos-payment-methods': atOutlet(READ, (call) =>
    tendersOf(call.cloud, settingsOf(call).store_id),
  ),

  'PUT /stores/:storeId/pos-payment-methods': atOutlet('settings:update', (call) => {
    const { cloud, body } = call;
    const settings = settingsOf(call);
    const { global, effective, ledger_enabled } = tendersOf(cloud, settings.store_id);
    // Unlike the methods, the ledger list may end up empty. The present list is spread before the
    // body, so one that was sent takes its place. Both lists are cut down to what is allowed
    // globally.
    const pos_payment_methods = {
      methods: chosenMethods(body, global.global_enabled, effective),
      ledger_enabled: chosenIn({ ledger_enabled, ...body }, 'ledger_enabled', ledger_enabled).filter((id) =>
        global.ledger_enabled.includes(id),
      ),
    };
    saveEdit(cloud, 'store_settings', settings, { pos_payment_methods });
    return tendersOf(cloud, settings.store_id);
  }),

  'PUT /stores/:storeId/delivery-pricing-policy': atOutlet('settings:update', policy(readDeliveryPolicy)),

  'PUT /stores/:storeId/product-discount-policy': atOutlet(
    'settings:update',
    policy((body) => {
      const cap = firstNumber(body.max_product_discount_percent);
      // Null passes and is stored as no cap. Both ends are allowed, while 0 is refused.
      if (cap !== null && (cap < 1 || cap > 100)) {
        throw invalid('max_product_discount_percent', 'The discount cap must lie between 1 and 100.');
      }
      return { max_product_discount_percent: cap };
    }),
  ),

  'PUT /stores/:storeId/partner-minimum-order-policy': atOutlet(
    'settings:update',
    policy((body) => ({
      block_partner_minimum_order: isFlagOn(body.block_partner_minimum_order),
    })),
  ),

  'PUT /stores/:storeId/business-credit-policy': atOutlet(
    'settings:update',
    policy((body) => ({
      block_business_credit_limit: Number(isFlagOn(body.block_business_credit_limit)),
    })),
  ),

  'GET /stores/:storeId/marketplace-visibility': atOutlet(READ, (call) => ({
    marketplace_visibility:
      call.cloud.db.get('outlet_details', settingsOf(call).store_id)?.marketplace_visibility ?? 'public',
  })),

  'PUT /stores/:storeId/marketplace-visibility': atOutlet(ALL_RIGHTS, (call) => {
    const { id } = call.actor.store;
    const marketplace_visibility = requireOneOf(call.body, 'marketplace_visibility', [
      'public',
      'ask_access',
      'hidden',
    ]);
    // The row has the outlet's own id as its key. Until a value is stored there, the call that
    // reads it answers `public`.
    save(call.cloud, 'outlet_details', { id, marketplace_visibility });
    return { marketplace_visibility };
  }),
});
