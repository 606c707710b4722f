// Money paid online is held until the outlet pays it out. The cloud keeps every state; these calls only ask.
import * as v from 'valibot';
import { errorMessage } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';
import { refusalText, Verdict, verdictOf } from './gateway.ts';

const BATCHES = '/payments/escrow/payout-batches';

/** A sale by its id, or a payment without a sale by its reference. */
export interface PayoutSelection {
  storeId: string;
  items: { type: 'goods' | 'collect'; id: string }[];
}

export interface PayoutBatchRequest extends PayoutSelection {
  /** Kept by the caller, so that a repeated submission is recognised. */
  idempotencyKey: string;
  /** What the user was shown: the cloud refuses when either has changed. */
  expectedProfileId: string;
  expectedAmountCents: number;
}

/**
 * Nearly every field may be absent or null. The defaults fill in a payment that is still held,
 * with an amount of 0 and an empty reference, so one sparse row doesn't spoil the list.
 */
const CollectedPayment = v.looseObject({
  payment_ref: v.nullish(v.string(), ''),
  amount_cents: v.nullish(numeric, 0),
  customer_id: textOrNull,
  customer_name: textOrNull,
  customer_phone: textOrNull,
  visit_id: textOrNull,
  escrow_status: v.nullish(v.string(), 'held_in_escrow'),
  payout_status: v.nullish(v.string(), 'held'),
  store_funds_status: v.nullish(v.string(), 'in_escrow'),
  created_at: v.nullish(v.string()),
  updated_at: v.nullish(v.string()),
});

export type CollectedPayment = v.InferOutput<typeof CollectedPayment>;

/**
 * The id is required because it comes back as expectedProfileId when the batch is submitted.
 */
const PayoutProfile = v.looseObject({
  id: v.string(),
  masked_account_number: textOrNull,
  account_name: textOrNull,
  mobile_network: textOrNull,
  verification_status: textOrNull,
});

/**
 * The total must be present, since the user confirms it. An item without an amount counts as 0,
 * and one that says nothing of its eligibility counts as eligible.
 */
const Preview = v.looseObject({
  payout_profile: v.nullish(PayoutProfile, null),
  amount_cents: numeric,
  currency: textOrNull,
  items: listOf(
    v.looseObject({
      type: v.string(),
      id: v.string(),
      amount_cents: v.nullish(numeric, 0),
      eligible: v.nullish(v.boolean(), true),
      reason: textOrNull,
    }),
  ),
});

const Batch = v.looseObject({ id: v.string(), status: textOrNull, amount_cents: numeric });

/**
 * Adds entries to the common verdict and keeps their types, so that verdictOf can read any reply
 * built with it.
 */
const verdictWith = <Entries extends v.ObjectEntries>(entries: Entries) =>
  v.looseObject({ ...Verdict.entries, ...entries });

/**
 * Anything but a list, null included, becomes an empty list. A row inside a real list must still
 * fit CollectedPayment, or the whole reply is rejected.
 */
const CollectedReply = verdictWith({
  payments: v.pipe(
    v.optional(v.unknown(), []),
    v.transform((list) => (Array.isArray(list) ? list : [])),
    v.array(CollectedPayment),
  ),
});

/**
 * A Date becomes ISO text and a string goes through unchanged. Null and empty text become
 * undefined, which stands for an open end of the range.
 */
const dateText = (date?: Date | string | null) => (date instanceof Date ? date.toISOString() : date || undefined);

export async function listCollectEscrow(
  storeId: string,
  { startDate, endDate }: { startDate?: Date | string | null; endDate?: Date | string | null } = {},
) {
  try {
    const query = { store_id: storeId, start_date: dateText(startDate), end_date: dateText(endDate) };
    const reply = await checked(CollectedReply, apiClient.get(withQuery('/payments/collect-escrow', query)));
    return { ...verdictOf(reply), payments: reply.payments };
  } catch (error) {
    // An empty list comes with every failure, so a screen can show it without a check. It must
    // look at `success` to tell that from a store with no payments.
    return { success: false, payments: [], message: errorMessage(error, 'Failed to load collect escrow') };
  }
}

/**
 * Has no catch: a refusal or a lost connection is thrown to the caller of either payout function,
 * whereas the batch calls below return it.
 */
async function release(path: string, storeId?: string) {
  const sent = apiClient.post(path, { store_id: storeId || undefined });
  const reply = await checked(verdictWith({ escrow_status: textOrNull }), sent);
  return { ...verdictOf(reply), escrowStatus: reply.escrow_status };
}

export const payoutPosEscrow = (saleId: string, storeId?: string) =>
  release(apiPath`/payments/sales/${saleId}/payout`, storeId);

export const payoutPosCollectEscrow = (paymentRef: string, storeId?: string) =>
  release(apiPath`/payments/refs/${paymentRef}/payout`, storeId);

/**
 * Null means that the store has no profile. A failed request is thrown, so the two can't be mixed
 * up.
 */
export async function getStorePayoutProfile(storeId: string) {
  const Reply = v.looseObject({ payout_profile: v.nullish(PayoutProfile, null) });
  return (await checked(Reply, apiClient.get(apiPath`/stores/${storeId}/payout-profile`))).payout_profile;
}

/** Who pays out is told why it was refused by the screen. */
const QUIET = { suppressPermissionDenied: true };

/**
 * Asks what a payout of this selection would come to. Its profile id and amount are what
 * payoutPosEscrowBatch expects back as the figures the user was shown.
 */
export async function previewPayoutPosEscrowBatch({ storeId, items }: PayoutSelection) {
  try {
    // The third argument is left undefined only to reach the fourth, where the options go.
    const sent = apiClient.post(`${BATCHES}/preview`, { store_id: storeId, items }, undefined, QUIET);
    const reply = await checked(verdictWith({ preview: v.nullish(Preview) }), sent);
    // `error` is present but undefined here, and `preview` likewise on failure, so both outcomes
    // have the same keys and can be taken apart alike.
    return { ...verdictOf(reply), preview: reply.preview, error: undefined };
  } catch (error) {
    // The raw error goes along with the text, because QUIET leaves it to the screen to explain a
    // missing permission.
    return {
      success: false,
      preview: undefined,
      error,
      message: refusalText(error, 'Could not review payout selection'),
    };
  }
}

/**
 * The key comes from the caller and isn't renewed here. A retry after a lost answer must pass the
 * same one, or the cloud has no way to recognise the repeat.
 */
export async function payoutPosEscrowBatch(request: PayoutBatchRequest) {
  try {
    const body = {
      store_id: request.storeId,
      idempotency_key: request.idempotencyKey,
      expected_payout_profile_id: request.expectedProfileId,
      expected_amount_cents: request.expectedAmountCents,
      items: request.items,
    };
    const sent = apiClient.post(BATCHES, body, undefined, QUIET);
    const reply = await checked(verdictWith({ batch: v.nullish(Batch) }), sent);
    // The batch can be null or undefined even when `success` is true, since the schema allows a
    // reply without one.
    return { ...verdictOf(reply), batch: reply.batch, error: undefined };
  } catch (error) {
    return { success: false, batch: undefined, error, message: refusalText(error, 'Could not submit payout batch') };
  }
}

/**
 * Returns a verdict but no states: the reply body isn't read, so the caller has to load the
 * payments again to see what changed.
 */
export async function reconcileEscrowPayoutBatches(storeId: string, minAgeSeconds?: number) {
  try {
    // A minimum age of 0 is left out, just like an absent one.
    await apiClient.post(`${BATCHES}/reconcile`, { store_id: storeId, min_age_seconds: minAgeSeconds || undefined });
    return { success: true };
  } catch (error) {
    return { success: false, message: refusalText(error, 'Could not refresh payout status') };
  }
}
