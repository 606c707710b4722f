// A customer's payment that the cloud could not link to its order: an owner or manager decides what becomes of it.

import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { findOutboxAuthorToken } from '#services/outbox/author-token.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { FRESH_START, markFailed, patchOutboxRows, withOutboxWrite } from '#services/outbox/marks.ts';
import { ALLOCATION_PARENT_REVIEW_MESSAGE } from '#services/outbox/parent-wait.ts';
import { getOutboxRow } from '#services/outbox/queries.ts';
import { requestSync } from '#services/outbox/triggers.ts';

/**
 * The text is also a state: it is stored as the row's `last_error`, and the checks below compare
 * it by equality. A row stored with other wording would no longer count as an orphan payment, nor
 * as a decision to confirm.
 */
export const ALLOCATION_DECIDER_NEEDED_MESSAGE =
  'This decision needs an owner or manager to be signed in on this phone.';
export const ALLOCATION_DECIDER_UNVERIFIED_REASON = 'allocation_decider_unverified';

export const ORPHAN_PAYMENT_CHOICES = ['keep_as_credit', 'try_again'] as const;
export type OrphanPaymentChoice = (typeof ORPHAN_PAYMENT_CHOICES)[number];

type Role = string | null | undefined;

export const canDecideOrphanPayment = (role: Role): boolean => OWNER_OR_MANAGER.includes(role);

/**
 * Both messages count, because a decision that came back for confirmation is still open.
 */
export const isOrphanPaymentReviewItem = (item: { entityType: string; lastError: string | null }): boolean =>
  item.entityType === 'payment_allocations' &&
  (item.lastError === ALLOCATION_PARENT_REVIEW_MESSAGE || item.lastError === ALLOCATION_DECIDER_NEEDED_MESSAGE);

/**
 * Null where no choice is recorded, and also where the recorded word is not among the choices.
 */
export const recordedChoice = (payload: JsonRecord): OrphanPaymentChoice | null =>
  ORPHAN_PAYMENT_CHOICES.find((choice) => choice === asRecord(payload.review_decision).choice) ?? null;

/** The cloud could not tell who decided. The payload keeps the choice, for an owner or manager to confirm. */
export const markOrphanDecisionNeedsDecider = (id: string, db?: LocalDb): Promise<void> =>
  markFailed(id, ALLOCATION_DECIDER_NEEDED_MESSAGE, { retryPolicyReason: 'needs_review' }, db);

/** False when the row no longer waits for this decision. */
export async function resolveOrphanPayment(
  id: string,
  choice: OrphanPaymentChoice,
  decider: { role: Role; userId?: string | null },
): Promise<boolean> {
  if (!canDecideOrphanPayment(decider.role)) throw new UserError('Only an owner or manager can decide this.');
  const keepsCredit = choice === 'keep_as_credit';
  // The row is read, judged and patched through the same `db`, so what is checked is what gets
  // changed. Null leaves the row as it was and becomes false for the caller.
  const allocationId = await withOutboxWrite(async (db) => {
    const row = await getOutboxRow(id, db);
    if (row?.sync_status !== 'failed') return null;
    if (!isOrphanPaymentReviewItem({ entityType: row.entity_type, lastError: row.last_error })) return null;
    const payload = asRecord(row.payload);
    const confirming = row.last_error === ALLOCATION_DECIDER_NEEDED_MESSAGE;
    // A decision in doubt can be confirmed but not swapped: with `keep_as_credit` recorded,
    // `try_again` stops here. Where no readable choice is recorded, the new one is compared with
    // itself and passes.
    if (confirming && (recordedChoice(payload) ?? choice) !== choice) return null;

    // Confirming keeps the id of the recorded decision, so it stays one decision under a new
    // decider. Otherwise `confirming` is false, `firstText` finds nothing and a new id is made.
    const review_decision = {
      id: firstText(confirming && asRecord(payload.review_decision).id) ?? newSyncUuid(),
      choice,
      decided_by: decider.userId ?? null,
      decided_role: statusWord(decider.role),
      decided_at: nowIso(),
      author_token: await findOutboxAuthorToken(firstText(payload.tenant_id, payload.store_id), decider.userId),
    };
    // For `try_again` the last spread is `false`, which adds nothing, so the allocation goes up
    // with the status it had.
    const decided = { ...payload, review_decision, ...(keepsCredit && { status: 'reversed', updated_at: nowIso() }) };
    await patchOutboxRows(
      id,
      {
        ...FRESH_START,
        payload: JSON.stringify(decided),
        retry_policy_reason: keepsCredit ? 'allocation_review_decision' : 'allocation_manual_retry',
        last_conflict_at: null,
      },
      db,
    );
    requestSync(db);
    return row.entity_id;
  });
  // Runs after the outbox write has resolved, and not for `try_again`, which still hopes to reach
  // the order.
  if (allocationId && keepsCredit) await outboxHooks.keepLocalAllocationAsCustomerCredit(allocationId);
  return allocationId !== null;
}
