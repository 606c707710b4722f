import { singleFlight } from '#lib/async.ts';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { acknowledge } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { isOfStore } from '#services/outbox/entity.ts';
import { freezeRows } from '#services/outbox/frozen-work.ts';
import { selectOutboxRows } from '#services/outbox/queries.ts';
import { sqlSendable } from '#services/outbox/rules.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { liveTillHasSale } from '#state/cart-store.ts';
import { SIGN_IN_ROUTE } from '../hooks.ts';
import { withdrawAccess } from '../permissions/grants.ts';
import { describeSessionEnd } from './session-cleanup.ts';
import { forceLogout } from './sign-out.ts';

const TAG = '[MembershipLoss]';

export const MEMBERSHIP_LOSS_REASONS = ['revoked', 'suspended', 'removed', 'not_member'] as const;

export type MembershipLossReason = (typeof MEMBERSHIP_LOSS_REASONS)[number];

export const isMembershipLossReason = (reason: unknown): reason is MembershipLossReason =>
  MEMBERSHIP_LOSS_REASONS.some((known) => known === reason);

const NO_LONGER_A_MEMBER =
  'You are no longer a member of this store. Any sales made before removal are uploading now if possible — then you will be signed out.';

const NOTICES: Record<MembershipLossReason, { title: string; text: string }> = {
  suspended: {
    title: 'Access Suspended',
    text: 'Your access was suspended. Any sales made before that are uploading now if possible — then you will be signed out.',
  },
  not_member: { title: 'Access Ended', text: NO_LONGER_A_MEMBER },
  revoked: { title: 'Removed from Store', text: NO_LONGER_A_MEMBER },
  removed: { title: 'Removed from Store', text: NO_LONGER_A_MEMBER },
};

const OPEN_SALE = 'The sale that is open is not finished: a colleague has to ring it up again.';

export interface MembershipLoss {
  reason: MembershipLossReason;
  message?: string;
  showAlert?: boolean;
  /** The outlet that refused, when it is not the current one. */
  storeId?: string | null;
  /** For a notice that comes after the sign-out. Not called when another loss was being dealt with: that one tells. */
  onSignedOut?: () => void;
}

/** Only this user's changes at this outlet: those of colleagues and of other outlets still go up. */
async function freezeUnsentWork(userId: string, storeId: string): Promise<void> {
  const rows = await selectOutboxRows(`${sqlSendable()} AND created_by_user_id = ?`, [userId]);
  await freezeRows(rows.filter(isOfStore(storeId)).map((row) => row.id));
}

/** Ends their access, uploads what it can, freezes the rest, tells the user and signs them out. */
export const drainSyncThenLogout = singleFlight(async (loss: MembershipLoss): Promise<void> => {
  const { reason } = loss;
  const { userId, storeId: currentStoreId } = await describeSessionEnd('membership-lost');
  const storeId = loss.storeId ?? currentStoreId;
  console.warn(`${TAG} Draining before sign-out`, reason);

  // First, as the page may be closed during the upload.
  if (userId && storeId) await withdrawAccess(storeId, userId, reason);
  await attempt(`${TAG} drain sync failed (continuing to logout)`, triggerForegroundSync);
  // A slow upload may end with somebody else at the till, who then sends what is left.
  if ((await describeSessionEnd('membership-lost')).userId !== userId) return;
  if (userId && storeId)
    await attempt(`${TAG} failed to freeze leftover queue`, () => freezeUnsentWork(userId, storeId));
  const { title, text } = NOTICES[reason];
  const said = [loss.message || text, ...(liveTillHasSale() ? [OPEN_SALE] : [])].join(' ');
  if (loss.showAlert ?? true) await acknowledge(title, said);
  await attempt(`${TAG} logout failed`, () => forceLogout('membership-lost', title));
  attemptSync(`${TAG} navigate to login failed`, () => router.replace(SIGN_IN_ROUTE));
  loss.onSignedOut?.();
});
