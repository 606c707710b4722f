// Paying out: the cloud says what the holds come to, the user agrees, and exactly that is sent, once.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, firstText, isRecord } from '#lib/values.ts';
import { durableStorage } from '#platform/durable-storage.ts';
import { isRefusal } from '#services/cloud/api-error.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { PayoutBatchRequest, PayoutSelection } from '#services/sales/payments/online/escrow.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';

export const ESCROW_PAYOUT_KYC_TITLE = 'Verification required';
export const ESCROW_PAYOUT_KYC_MESSAGE =
  'This money stays in escrow until business identity verification is approved. Finish verification in Settings, then pay out to the store MoMo account.';

/**
 * Returns the notice only for a missing verification and null for any other error, so callers can
 * fall back to their own text.
 */
export function escrowPayoutVerificationNotice(error: unknown): { title: string; message: string } | null {
  if (!isRecord(error)) return null;
  // The code in the reply's payload goes before the error's own reason; either spelling below
  // leads to the same notice.
  const code = firstText(asRecord(error.payload).code, error.reason);
  return code === 'merchant_kyc_required' || code === 'kyc'
    ? { title: ESCROW_PAYOUT_KYC_TITLE, message: ESCROW_PAYOUT_KYC_MESSAGE }
    : null;
}

/** What has to be set up before money can be sent. */
export type PayoutSetup = 'verification' | 'account';

/**
 * A verification error overrides the caller's message and `missing`. Without one, the caller's
 * message is shown, or a general one if there is none.
 */
function refused({ error, message, missing }: { error?: unknown; message?: string; missing?: PayoutSetup }) {
  const verification = escrowPayoutVerificationNotice(error);
  return {
    outcome: 'refused' as const,
    missing: verification ? ('verification' as const) : missing,
    ...(verification ?? { title: 'Nothing was paid out', message: message ?? 'The payout was refused.' }),
  };
}

/**
 * True only when the local database knows a merchant that is not approved. An unknown store or a
 * null status matches no row and gives false.
 */
export async function isVerificationMissing(storeId: string, db?: LocalDb): Promise<boolean> {
  const sql = `SELECT 1 FROM stores JOIN merchants ON merchants.id = stores.merchant_id
    WHERE stores.id = ? AND merchants.kyc_status <> 'approved'`;
  return Boolean(await withLocalDb((db) => db.first(sql, [storeId]), db));
}

export async function reviewPayout(selection: PayoutSelection) {
  // Only freshens the statuses: the preview refuses what is under way either way.
  await paymentService.reconcileEscrowPayoutBatches(selection.storeId);
  // On failure the remaining fields of the answer, such as its error and message, go to `refused`
  // as they are.
  const { success, preview, ...failure } = await paymentService.previewPayoutPosEscrowBatch(selection);
  if (!success || !preview) return refused(failure);
  const { payout_profile: profile, amount_cents, currency } = preview;
  if (!profile)
    return refused({ missing: 'account', message: "Add a payout account in the outlet's payment settings first." });
  const leftOut = preview.items.filter(({ eligible }) => !eligible);
  // Keeps the user's own selection less what the preview ruled out. If a 41,800 sale of an 81,800
  // selection is gone, the rest goes on with the preview's 40,000.
  const items = selection.items.filter(({ id }) => !leftOut.some((item) => item.id === id));
  if (items.length === 0 || amount_cents <= 0)
    return refused({ message: leftOut[0]?.reason ?? 'No money is held for this selection.' });
  // The key is made once per review, so each resend of this request repeats it. The expected
  // account and amount let the cloud refuse if either has changed since the user agreed.
  const request: PayoutBatchRequest = {
    storeId: selection.storeId,
    items,
    idempotencyKey: paymentService.createPayoutBatchIdempotencyKey(),
    expectedProfileId: profile.id,
    expectedAmountCents: amount_cents,
  };
  return { outcome: 'ready' as const, request, profile, currency, leftOut };
}

export type PayoutReview = Extract<Awaited<ReturnType<typeof reviewPayout>>, { outcome: 'ready' }>;

const KeptRequest = v.object({
  storeId: v.string(),
  items: v.array(v.object({ type: v.picklist(['goods', 'collect']), id: v.string() })),
  idempotencyKey: v.string(),
  expectedProfileId: v.string(),
  expectedAmountCents: v.number(),
});

const keyOf = (storeId: string): string => `payout-unanswered:${storeId}`;

/** The payout that was sent and never answered. It outlasts a reload and a power cut. */
export function unansweredPayout(storeId: string): PayoutBatchRequest | null {
  // A stored value that does not fit the schema counts as no payout, so callers get either a
  // complete request or null.
  const kept = durableStorage.getJson(keyOf(storeId));
  return v.is(KeptRequest, kept) ? kept : null;
}

export async function sendPayout(request: PayoutBatchRequest) {
  // Stored, and the write awaited, before anything is sent. If the app stops during the call, the
  // request and its key are still there to repeat.
  durableStorage.setJson(keyOf(request.storeId), request);
  await durableStorage.saved();
  const answer = await paymentService.payoutPosEscrowBatch(request);
  // Without a clear refusal the money may or may not have moved, so this returns before the kept
  // request is removed.
  if (answer.error && !isRefusal(answer.error)) return { outcome: 'unanswered' as const, message: answer.message };
  durableStorage.removeItem(keyOf(request.storeId));
  // Asked for after a refusal as well, since the device's picture of the holds may be what was out
  // of date.
  requestSync();
  if (!answer.success) return refused(answer);
  // The answer to a repeat tells how the first one stands by now.
  if (answer.batch?.status === 'failed') return refused({ message: 'The transfer failed. The money is still held.' });
  return { outcome: 'sent' as const };
}
