// A Sales Rep takes a customer out of the pool. Two may try at once, so the cloud decides.
import * as v from 'valibot';
import { localDataEvents } from '#db/events.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { API_ERROR_REASON, ApiError } from '#services/cloud/api-error.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { uploadFirst } from '#services/outbox/upload-first.ts';
import { getCustomerById } from '../customer-list.ts';
import type { Customer } from '../types.ts';

const ALREADY_CLAIMED = 'CUSTOMER_ALREADY_CLAIMED';
const OFFLINE_MESSAGE = 'Connect to assign this customer to yourself.';
const FAILED_MESSAGE = 'Could not assign this customer.';

/**
 * Typed as unknown so that includes accepts whatever type an error's reason has.
 */
const UNREACHABLE: readonly unknown[] = [
  API_ERROR_REASON.DEVICE_OFFLINE,
  API_ERROR_REASON.SERVER_UNREACHABLE,
  API_ERROR_REASON.NETWORK_TIMEOUT,
];

type ClaimFailure = 'offline' | 'already_claimed' | 'forbidden' | 'not_found' | 'failed';

export class CustomerClaimError extends UserError {
  override name = 'CustomerClaimError';
  /**
   * What code branches on, while the message is the text for the user: claimCustomer starts a sync
   * on already_claimed alone.
   */
  readonly kind: ClaimFailure;

  constructor(kind: ClaimFailure, message: string) {
    super(message);
    this.kind = kind;
  }
}

export const isCustomerClaimError = (error: unknown): error is CustomerClaimError =>
  error instanceof CustomerClaimError;

/**
 * The id must be non-empty because claimCustomer uses it both to pick the row to update and to
 * read it back.
 */
const Ownership = v.looseObject({
  id: v.pipe(v.string(), v.nonEmpty()),
  primary_owner_id: textOrNull,
  version: numericOrNull,
  updated_at: textOrNull,
  created_by: textOrNull,
});

/**
 * Nothing is queued: the cloud already holds this. Its version is taken only if this is all that the row lacked of it,
 * or the next edit, which sends the whole row, would undo the rest.
 */
export async function applyServerCustomerOwnership(
  row: Pick<Customer, 'id'> & Partial<v.InferOutput<typeof Ownership>>,
): Promise<void> {
  // With local version 4, a reply of 5 makes the IS test 1 and the row becomes 5; a reply of 7, or
  // none, adds 0 and it stays 4. A missing updated_at keeps the old one, and created_by is filled
  // only where it was null or empty. The owner has no such fallback: a row passed without one
  // clears it.
  await withDbTransaction(
    (db) =>
      db.run(
        `UPDATE customers SET primary_owner_id = ?, version = version + (? IS version + 1),
           updated_at = COALESCE(?, updated_at), created_by = COALESCE(NULLIF(created_by, ''), ?) WHERE id = ?`,
        [row.primary_owner_id ?? null, row.version ?? null, row.updated_at ?? null, row.created_by ?? null, row.id],
      ),
    { changed: ['customers'], reason: 'customer-claim' },
  );
}

function claimErrorOf(error: unknown): CustomerClaimError {
  if (!(error instanceof ApiError)) return new CustomerClaimError('failed', errorMessage(error, FAILED_MESSAGE));
  const { statusCode, reason } = error;
  // The code wins over the reason when both are set. A 409 for any other cause falls through to
  // 'failed'.
  if (statusCode === 409 && (error.code ?? reason) === ALREADY_CLAIMED) {
    return new CustomerClaimError('already_claimed', 'Another Sales Rep already claimed this customer.');
  }
  // An ApiError without a status code counts as offline too, whatever its reason.
  if (!statusCode || UNREACHABLE.includes(reason)) return new CustomerClaimError('offline', OFFLINE_MESSAGE);
  if (statusCode === 404) return new CustomerClaimError('not_found', 'This customer is no longer in this store.');
  return statusCode === 403
    ? new CustomerClaimError('forbidden', errorMessage(error, 'You cannot claim this customer.'))
    : new CustomerClaimError('failed', errorMessage(error, FAILED_MESSAGE));
}

/**
 * Neither step is awaited, so the claim's error is not held up. The event goes out before the sync
 * has finished, so the winner's name may not be in the row yet.
 */
function learnWhoWon(): void {
  void attempt('[customerService] Sync after claim conflict failed:', () => triggerForegroundSync());
  localDataEvents.emit({ tables: ['customers'], source: 'local-write', reason: ALREADY_CLAIMED });
}

export async function claimCustomer(storeId: string, customerId: string): Promise<Customer> {
  if (!(await isOnline())) throw new CustomerClaimError('offline', OFFLINE_MESSAGE);
  // Local edits of this customer go up before the claim. This stands outside the catch below, so a
  // failure here reaches the caller as it is, not as a CustomerClaimError.
  await uploadFirst(['customers'], [customerId]);
  const reply = await apiClient.post(apiPath`/stores/${storeId}/customers/${customerId}/claim`, {}).catch((cause) => {
    const error = claimErrorOf(cause);
    if (error.kind === 'already_claimed') learnWhoWon();
    throw error;
  });
  // Checked before the local write, so an answer without a usable id leaves the row as it was.
  const answer = v.safeParse(v.looseObject({ data: Ownership }), reply);
  if (!answer.success) throw new CustomerClaimError('failed', 'The server did not return the claimed customer.');

  await applyServerCustomerOwnership(answer.output.data);
  const customer = await getCustomerById(answer.output.data.id);
  // The UPDATE above changes nothing, without an error, when the device has no such row. That case
  // shows up here, after the cloud has accepted the claim.
  if (!customer) throw new CustomerClaimError('not_found', 'This customer is no longer on this device.');
  return customer;
}
