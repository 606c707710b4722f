/*
 * Describes as plain data what the calls for payments, wallet prompts, reconciliation issues and
 * escrow payouts take, reply and refuse. Nothing here handles a request. Keys are the HTTP method
 * and path; entries are built from the words of the contract, and `satisfies CallShapes` checks
 * each group while keeping its exact type. Pieces that several calls share are constants, which
 * must stand above the groups that use them, because they are read while the module loads. A
 * change to such a piece changes each call that spreads it.
 */
import { methodsOffered } from '#lib/trade/money/payment-methods.ts';
import {
  asOpened,
  type CallShapes,
  cents,
  file,
  flag,
  integer,
  leftAlone,
  maybe,
  note,
  number,
  ONLY_LOCAL,
  oneOf,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';
import { checkoutDetails, soldLine } from '../sales/details.ts';

/**
 * For calls whose path does not name the outlet. It is spread into queries and bodies alike, and
 * may be left out.
 */
const outlet = { store_id: maybe(text) };

/**
 * Read once at load from the shared list of payment methods, so the contract follows that list
 * without a second copy here.
 */
const TENDERS = methodsOffered('till');
const onlineMethod = oneOf('card', 'mobile_money');
/**
 * One shape in brackets stands for a list of such values. `as const` keeps it a tuple of one, not
 * an array of unknown length.
 */
const tenders = [oneOf(...TENDERS)] as const;
const onAccount = note([oneOf(...methodsOffered('account'))], 'what an account is paid with, beside cash');

/**
 * `asked_cents` guards against a till with an old view of the debt: if 5000 was asked for and the
 * sale owes 4000, nothing is booked, and OWES_ANOTHER_SUM carries `owed_cents` 4000. Left out,
 * there is no sum to compare.
 */
export const paymentCalls = {
  'GET /payments/methods': {
    query: outlet,
    reply: {
      methods: [{ id: onlineMethod, name: text, description: text, enabled: flag }],
      pos_payment_policy: note(
        { defaults: tenders, global_enabled: tenders, ledger_enabled: onAccount },
        'what an outlet may choose from, and has until it chooses',
      ),
      allowed_methods: note(tenders, 'at this outlet'),
      ledger_enabled: onAccount,
    },
  },
  'POST /payments/sales/:saleId/settle-cash': {
    about:
      "Switches the sale to cash, received in full. What stands on its customer's account is paid there instead, today and on the visit that the caller has open with them, and the sale stays as it was made. A repeat changes nothing.",
    body: {
      ...outlet,
      payment_ref: maybe(text),
      notes: maybe(text),
      asked_cents: note(maybe(cents), 'what its payer was asked for: nothing is booked where it owes another sum'),
      visit_id: note(maybe(text), 'of the visit on which it was taken, which may still be on its way'),
      ...leftAlone({ cart_session_id: maybe(text) }),
    },
    reply: { success: flag },
    refuses: {
      409: 'SALE_CANCELLED, SALE_ALREADY_PAID in another way, or OWES_ANOTHER_SUM with the `owed_cents`.',
    },
  },
} satisfies CallShapes;

/**
 * `customerIdOf` in charges.ts refuses with this code when the id has no row yet. A customer of
 * another outlet does not get this code, so sending the row again would not help there.
 */
const CUSTOMER_MISSING =
  "CUSTOMER_MISSING: The customer's row has not arrived yet. The device sends it, and asks again.";

const cardPage = file('text/html');

/**
 * `charge_proof` is the amount in cents, a dot and a signature, so it begins with 5000. for a
 * charge of 5000. The signature covers the charge's id, outlet, method, amount and what it paid
 * for, so a device must hand it back unchanged. `owed_cents` arises when credit runs short: of a
 * total of 10000, with 6000 paid and only 3000 of credit left, 1000 stays owed.
 */
export const gatewayCalls = {
  'GET /payments/config': {
    reply: {
      paystack_public_key: text,
      callbackUrl: orNull(text),
      channels: [onlineMethod],
      default_provider: text,
      providers: [text],
    },
  },
  'POST /payments/initiate': {
    about:
      'Asks for the money. Once it is paid, the cloud makes the sale, unless `total_cents` is more than is paid here.',
    body: {
      method: onlineMethod,
      amount_cents: cents,
      email: note(maybe(text), 'needed for a card'),
      phone: note(maybe(text), 'needed for mobile money'),
      metadata: note(checkoutDetails, "the checkout; all of it becomes the sale's `metadata`"),
      ...leftAlone({ currency: maybe(text) }),
    },
    reply: {
      payment: {
        reference: text,
        authorization_url: note(maybe(text), 'the page on which a card is paid'),
        access_code: maybe(text),
      },
    },
    refuses: { 409: CUSTOMER_MISSING },
  },
  'GET /payments/verify/:reference': {
    reply: {
      status: oneOf('pending', 'success', 'failed', 'abandoned', 'refunded'),
      pending: flag,
      message: text,
      sale_id: orNull(text),
      credited_cents: note(maybe(cents), 'what paid no debt, and became store credit'),
      owed_cents: note(maybe(cents), 'of the sale that it made, where store credit was spent meanwhile'),
      charge_proof: note(
        maybe(text),
        'once it is paid: goes into the `metadata` of a sale that the device makes with it',
      ),
    },
  },
  'GET /payments/checkout/:reference': {
    about: `The page on which a card is paid or declined. ${ONLY_LOCAL}`,
    reply: cardPage,
  },
  'POST /payments/checkout/:reference/pay': { about: ONLY_LOCAL, reply: cardPage },
  'POST /payments/checkout/:reference/decline': { about: ONLY_LOCAL, reply: cardPage },
} satisfies CallShapes;

/**
 * Shared by the check of the number and the prompt itself, because the proof from the first holds
 * for one number and one amount. Change either in between and the prompt is refused with
 * PROOF_MISMATCH. These channel names differ from the `mobile_network` names of a payout profile,
 * so the two cannot be swapped.
 */
const payer = {
  ...outlet,
  phone: text,
  channel: oneOf('mtn', 'vodafone', 'airteltigo'),
  amount_cents: cents,
};

/**
 * Each field is optional, since which of them are present decides what the money pays. With
 * `sale_total_cents` 10000 and `amount_cents` 6000, store credit has to bring the other 4000. A
 * key that already belongs to a different payment is refused with KEY_TAKEN.
 */
const paidSale = {
  sale_id: maybe(text),
  customer_id: maybe(text),
  items: maybe([soldLine]),
  subtotal_cents: maybe(cents),
  tax_cents: maybe(cents),
  sale_total_cents: note(maybe(cents), 'where store credit covers the rest'),
  idempotency_key: note(maybe(text), 'a repeat gets the same charge'),
};

/**
 * The calls have an order: ask for open prompts, verify the number, then send the prompt with the
 * `registration_proof`, which is required and lapses after `expires_in_ms`. A device must be ready
 * for `pending`, because a wallet charge can be waiting for its answer when the reply goes out.
 * `credited_cents` is what found no debt: 5000 paid where 3000 was owed gives 2000.
 */
export const walletCalls = {
  'GET /payments/direct-receive/open': {
    about:
      'Prompts that may still be approved, by this customer or for this sale, whichever device sent them. Devices ask before they take money in another way.',
    query: { ...outlet, customer_id: maybe(text), sale_id: maybe(text) },
    reply: {
      prompts: [
        {
          payment_ref: text,
          idempotency_key: orNull(text),
          amount_cents: cents,
          currency: text,
          sale_id: note(orNull(text), 'the sale that it pays, unless it makes a new one'),
          is_new_sale: flag,
          created_at: time,
        },
      ],
    },
  },
  'POST /payments/direct-receive/verify-number': {
    about: 'Whose wallet it is, for the cashier to compare.',
    body: { ...payer, ...leftAlone(paidSale) },
    reply: {
      name: text,
      status: oneOf('active', 'inactive'),
      registration_proof: note(text, 'for a payment from this number, of this amount'),
      expires_in_ms: integer,
    },
    refuses: { 400: 'The number has no wallet.' },
  },
  'POST /payments/direct-receive': {
    about:
      "Sends the prompt. The money pays the sale that is named. Without one, `items` make a new sale, and without those too it goes onto the customer's account.",
    body: {
      ...payer,
      ...paidSale,
      registration_proof: text,
      visit_id: maybe(text),
      notes: maybe(text),
      coupon_code: note(maybe(text), 'of the new sale'),
      fulfillment_mode: maybe(text),
    },
    reply: {
      success: flag,
      status: oneOf('pending', 'paid', 'failed', 'double_payment_flagged'),
      pending: flag,
      double_payment_flagged: flag,
      store_funds_status: maybe(oneOf('in_escrow')),
      payment_ref: text,
      sale_id: orNull(text),
      credited_cents: note(maybe(cents), 'what paid no debt, and became store credit'),
      owed_cents: note(maybe(cents), 'of the sale that it made, where store credit was spent meanwhile'),
      message: text,
    },
    refuses: {
      409: `PROOF_EXPIRED, PROOF_MISMATCH: The number is checked again. KEY_TAKEN: Another payment has this key. OVER_DUE: The sale owes less. STORE_CREDIT_CHANGED: The device syncs first. ${CUSTOMER_MISSING}`,
    },
  },
} satisfies CallShapes;

/**
 * `reason` means two things in the resolve call: in the body it is why the issue is closed, in the
 * reply why it could not be. A caller therefore has to look at `ok`, and not only at whether the
 * call was refused.
 */
export const issueCalls = {
  'GET /stores/:storeId/commerce/reconciliation-issues': {
    about:
      'Paid without a sale, paid twice, or paid when the debt was gone; and sold on the account of a customer who never arrived.',
    query: { state: maybe(oneOf('open', 'resolved')), ...leftAlone({ limit: maybe(integer) }) },
    reply: {
      issues: [
        {
          id: text,
          kind: text,
          sale_id: orNull(text),
          payment_ref: orNull(text),
          amount_cents: cents,
          summary: note(text, 'a sentence, with how much came too much'),
          state: oneOf('open', 'resolved'),
          created_at: time,
          customer_name: orNull(text),
        },
      ],
    },
  },
  'POST /stores/:storeId/commerce/reconciliation-issues/:issueId/resolve': {
    isRepeatable: true,
    body: { reason: note(text, 'at least 5 characters'), idempotencyKey: note(text, 'the same as in the header') },
    reply: {
      ok: flag,
      idempotent: note(maybe(flag), 'it was resolved by this request already'),
      reason: note(maybe(text), 'why it was not'),
    },
  },
} satisfies CallShapes;

/**
 * Its `id` changes with the profile, and a payout batch relies on that: the id seen in the preview
 * no longer matches once the wallet was edited.
 */
const payoutProfile = record(
  'PayoutProfile',
  note(
    {
      id: note(text, 'another one after each change'),
      account_name: text,
      masked_account_number: note(text, 'never the whole number'),
      mobile_network: oneOf('mtn-gh', 'vodafone-gh', 'tigo-gh'),
      verification_status: text,
    },
    'The wallet to which an outlet pays out.',
  ),
);

/**
 * `id` means nothing without `type`: for `goods` it is looked up among sales, for `collect` among
 * payments. The two single payout paths, `sales/:id` and `refs/:id`, make the same split.
 */
const HELD = {
  type: note(oneOf('goods', 'collect'), 'a sale, or a payment without one'),
  id: note(text, "the sale's, or the payment's reference"),
};

/**
 * Shared by held payments, batches, transfers and their items, so a new state reaches all of them.
 * `escrow_status` and `store_funds_status` on held payments have their own lists, which do not
 * follow this one.
 */
const payoutStatus = oneOf('held', 'queued', 'submitting', 'processing', 'unknown', 'paid', 'failed');

/**
 * Several refusals can share one HTTP status, so the text names each code before its colon. The
 * batch call puts PAYOUT_CHANGED in front of this text.
 */
const NOT_HELD = 'PAYOUT_NOT_HELD: It is paid out or under way. PAYOUT_PROFILE_MISSING: There is no account to pay to.';
const NOT_VERIFIED = 'merchant_kyc_required: The business is not verified.';

/**
 * Used as it is for a sale, and spread after `about` for a payment without one. An `about` added
 * here would replace that other text.
 */
const payout = {
  body: outlet,
  reply: { success: flag, escrow_status: oneOf('release_queued') },
  refuses: { 403: NOT_VERIFIED, 409: NOT_HELD },
};

/**
 * A batch takes two steps. The preview shows the profile, the amount and which items are eligible;
 * the second call sends back that profile id and amount, and is refused if either has changed.
 * With three items of which one is not eligible, `items` lists three while `item_count` is 2.
 * `account_number` may be left out when a profile is saved, since a device only ever gets the
 * masked one back.
 */
export const escrowCalls = {
  'GET /stores/:storeId/payout-profile': { reply: { payout_profile: orNull(payoutProfile) } },
  'PUT /stores/:storeId/payout-profile': {
    body: {
      account_name: text,
      account_number: note(maybe(text), 'left out, it stays'),
      mobile_network: oneOf('mtn-gh', 'vodafone-gh', 'tigo-gh'),
      loaded: asOpened({ profile_id: maybe(text) }),
      ...leftAlone({ provider: maybe(oneOf('mobile_money')), country_code: maybe(text) }),
    },
    reply: { payout_profile: payoutProfile },
  },
  'GET /payments/collect-escrow': {
    about: 'Payments without a sale, also those that are paid out.',
    query: { ...outlet, start_date: maybe(text), end_date: maybe(text) },
    reply: {
      success: flag,
      payments: [
        {
          payment_ref: text,
          amount_cents: cents,
          customer_id: text,
          customer_name: orNull(text),
          customer_phone: orNull(text),
          visit_id: orNull(text),
          payout_status: payoutStatus,
          escrow_status: oneOf('held_in_escrow', 'release_queued', 'released', 'release_failed'),
          store_funds_status: oneOf('in_escrow', 'payout_queued', 'received', 'failed_payout'),
          created_at: time,
          updated_at: time,
        },
      ],
    },
  },
  'POST /payments/sales/:id/payout': payout,
  'POST /payments/refs/:id/payout': { about: 'As of a sale, for a payment without one.', ...payout },
  'POST /payments/escrow/payout-batches/preview': {
    body: { ...outlet, items: [HELD] },
    reply: {
      success: flag,
      preview: {
        payout_profile: orNull(payoutProfile),
        amount_cents: cents,
        currency: text,
        item_count: note(integer, 'of those that can be paid out'),
        items: [{ ...HELD, amount_cents: cents, eligible: flag, reason: note(maybe(text), 'why it is not eligible') }],
      },
    },
  },
  'POST /payments/escrow/payout-batches': {
    body: {
      ...outlet,
      idempotency_key: note(text, 'a repeat gets the same batch'),
      expected_payout_profile_id: note(text, 'as the preview showed it'),
      expected_amount_cents: note(cents, 'as the preview showed it'),
      items: [HELD],
    },
    reply: {
      success: flag,
      batch: { id: text, status: payoutStatus, amount_cents: cents, item_count: integer, created_at: time },
    },
    refuses: { 403: NOT_VERIFIED, 409: `PAYOUT_CHANGED: Account or amount are not those of the preview. ${NOT_HELD}` },
  },
  'POST /payments/escrow/payout-batches/reconcile': {
    about: 'Asks how the payouts that are under way stand.',
    body: { ...outlet, min_age_seconds: note(maybe(number), 'leaves out younger ones') },
    reply: { success: flag },
  },
} satisfies CallShapes;

/**
 * Takes times, unlike `collect-escrow`, whose `start_date` and `end_date` are plain text.
 */
const range = { ...outlet, start: maybe(time), end: maybe(time) };

/**
 * Serves as a full row of the transfers and as the source of the activity's fields. Beside the two
 * types of `HELD`, `kind` can be `batch`, and `items` then tells what was in it.
 */
const TRANSFER = {
  id: text,
  kind: oneOf('goods', 'collect', 'batch'),
  amount_cents: cents,
  currency: text,
  status: payoutStatus,
  destination: note(orNull(text), 'the masked number, as it was then'),
  actor_id: orNull(text),
  actor_name: orNull(text),
  sale_id: orNull(text),
  payment_ref: orNull(text),
  provider_reference: orNull(text),
  provider_error: orNull(text),
  item_count: integer,
  items: [{ ...HELD, amount_cents: cents, currency: text, status: payoutStatus }],
  created_at: time,
} as const;

/**
 * An activity row takes over each field of a transfer as optional, since not every event is a
 * transfer. The fields written after the spread win, which makes `id`, `kind` and `created_at`
 * required again; placed before it, they would turn optional. A field added to `TRANSFER` shows up
 * here by itself.
 */
export const escrowHistoryCalls = {
  'GET /payments/escrow/transfers': {
    about: 'What was sent to the outlet.',
    query: range,
    reply: { items: [TRANSFER] },
  },
  'GET /payments/escrow/activity': {
    about: 'What came in, what went back to buyers, and each step of a payout.',
    query: range,
    reply: {
      items: [
        {
          ...Object.fromEntries(Object.entries(TRANSFER).map(([name, shape]) => [name, maybe(shape)])),
          id: text,
          kind: TRANSFER.kind,
          event_type: note(
            oneOf(
              'escrow_opened',
              'collect_hold_opened',
              'payout_queued',
              'payout_processing',
              'payout_failed',
              'payout_reversed',
              'refund_made',
              'release_held',
              'payout_batch_paid',
              'payout_released',
              'collect_payout_paid',
            ),
            'the last three say that it is paid out, once for each payout',
          ),
          summary: maybe(text),
          created_at: time,
        },
      ],
    },
  },
} satisfies CallShapes;
