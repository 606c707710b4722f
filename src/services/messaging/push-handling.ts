// What the app does about a sync push, and the check that stands in for pushes missed in the background.
import { attempt } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { confirm, showInfo } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import { refreshEffectivePermissions } from '#services/auth/permissions/grants.ts';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import { drainSyncThenLogout, type MembershipLoss } from '#services/auth/session/membership-loss.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { triggerForegroundSync, triggerThrottledSync } from '#services/outbox/triggers.ts';
import { enterOutletAndNavigate } from '#services/outlets/entry/launch.ts';
import { mayDropOpenSale } from '#services/outlets/selection/switch-check.ts';
import { type SelectedStore, useAuthStore } from '#state/auth-store.ts';
import { isDeviceUpdateAttention, useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { useNotificationStore } from '#state/unread-stores.ts';
import { notificationHistoryService } from './notification-history.ts';
import { describePush, type PushContext, type SyncPushMessage, storeIdOfPush } from './sync-push-message.ts';

const TAG = '[usePushNotifications]';
/**
 * 'members' is missing because it has a branch of its own. A scope in neither place is only
 * logged, and its history entry keeps the action 'received'.
 */
const DATA_SCOPES = ['products', 'inventory', 'settings', 'customers', 'orders', 'sales', 'all'];
const SYNC_GAP_MS = 5 * SECOND_MS;

/**
 * These run beside the built-in dialogs and sign-out, not in their place. onSuspended and
 * onRemoved come before the sign-out starts and must not throw, or signOut is not reached. The
 * other two come only after the member list was fetched.
 */
export interface MembershipCallbacks {
  onRoleChanged?(change: { storeId: string; newRole: string }): void;
  onSuspended?(change: { storeId: string }): void;
  onUnsuspended?(change: { storeId: string }): void;
  onRemoved?(change: { storeId: string }): void;
}

/**
 * Not awaited, so handleSyncPush goes on to record the push while unfinished work is still being
 * uploaded.
 */
const signOut = (loss: MembershipLoss): void =>
  void attempt(`${TAG} Could not sign out:`, () => drainSyncThenLogout(loss));

/** Starts the sign-out that the message calls for, if any. */
function endLostMembership(message: SyncPushMessage, storeId: string, callbacks: MembershipCallbacks): void {
  const { reason, suspensionReason: why } = message;
  if (reason === 'suspended') {
    callbacks.onSuspended?.({ storeId });
    // Without a suspensionReason no text is passed, and the loss carries the reason alone.
    const text = why && `Your access has been suspended: ${why}. Uploading any unfinished work, then signing you out.`;
    signOut({ reason, message: text });
  } else if (reason === 'removed' || reason === 'delete') {
    // 'delete' and 'removed' mean the same here and both leave as 'removed'.
    callbacks.onRemoved?.({ storeId });
    signOut({ reason: 'removed' });
  }
}

function announceMembership(message: SyncPushMessage, storeId: string, callbacks: MembershipCallbacks): void {
  const { reason, newRole, roleVersion } = message;
  // A roleVersion of 0 counts as present; only null or undefined is turned away.
  if (reason === 'role_changed' && newRole && roleVersion != null) {
    callbacks.onRoleChanged?.({ storeId, newRole });
    const userId = useAuthStore.getState().user?.id;
    const failure = `${TAG} Permission refresh after role change failed`;
    // Not awaited: the dialog appears even if the new permissions are slow to load or fail.
    if (userId) void attempt(failure, () => refreshEffectivePermissions(storeId, userId));
    showInfo('Role Updated', `Your role has been changed to ${jobLabel(newRole)}.`);
  } else if (reason === 'unsuspended') {
    callbacks.onUnsuspended?.({ storeId });
    showInfo('Access Restored', 'Your access has been restored. You can now use the app normally.');
  }
}

/** Pushes come all day: they must not take away a call to update the device, nor reopen one that was put off. */
function notePull({ failed }: { failed: boolean }): void {
  const { hasPendingPull, reason, markPendingPull, clearPendingPull } = useSyncAttentionStore.getState();
  if (isDeviceUpdateAttention(reason)) return;
  if (failed) markPendingPull('sync_failed');
  else if (hasPendingPull) clearPendingPull();
}

async function pullChanges(): Promise<void> {
  const result = await triggerThrottledSync(SYNC_GAP_MS, 'manual');
  // No result means that no sync ran, so the warning in the store is left as it was.
  if (result) notePull({ failed: Boolean(result.pullError) });
  else console.warn(`${TAG} The sync did not start`);
}

function record(message: SyncPushMessage, store: SelectedStore) {
  const isNews = message.scope === 'members';
  if (isNews) useNotificationStore.getState().incrementUnread();
  // Stamps news with the person signed in now, which is how the history later hides it from
  // colleagues. For other scopes user_id is undefined, JSON.stringify drops it, and the entry is
  // visible to whoever reads.
  const user_id = isNews ? useAuthStore.getState().user?.id : undefined;
  const entry = {
    type: message.reason ?? message.scope,
    data: { ...message, user_id },
    storeId: store.id,
    storeName: store.name,
  };
  // entry is spread last, so its type and data win over fields of the same name from describePush.
  return notificationHistoryService.add({ ...describePush(message), ...entry });
}

/**
 * True only when the outlet is really open afterwards. Refusing either question, or a failed
 * entry, gives false, and the push is then not handled at all.
 */
async function switchedTo(storeId: string, storeName: string | undefined): Promise<boolean> {
  const question = `This notification is for ${storeName ? `"${storeName}"` : 'a different store'}. Switch stores to continue?`;
  if (!(await confirm('Switch Store?', question, { confirmText: 'Switch' }))) return false;
  if (!(await mayDropOpenSale(storeId))) return false;
  try {
    await enterOutletAndNavigate({ storeId, storeName });
    // Entering can end without an error and still leave another outlet selected, so the store is
    // asked and not the promise.
    return useAuthStore.getState().selectedStore?.id === storeId;
  } catch (error) {
    console.error(`${TAG} Store switch failed:`, error);
    showInfo('Store Switch Failed', errorMessage(error, 'Failed to switch stores.'));
    return false;
  }
}

export async function handleSyncPush(
  message: SyncPushMessage,
  context?: PushContext,
  callbacks: MembershipCallbacks = {},
): Promise<void> {
  // A push that names no outlet is taken to be for the open one.
  const [target, open] = [storeIdOfPush(message), useAuthStore.getState().selectedStore?.id];
  if (target && open && target !== open) {
    // Only a tap may lead to another outlet; a push that merely arrives must not interrupt the
    // till with a question.
    if (context?.source !== 'tap') return console.log(`${TAG} Ignoring other-store sync notification`);
    if (!(await switchedTo(target, message.store_name || message.storeName))) return;
  }

  // Read afresh, because switchedTo may have changed the selected outlet since the first look.
  const { selectedStore: store, user } = useAuthStore.getState();
  const { markPendingPull } = useSyncAttentionStore.getState();
  if (!store) return markPendingPull('no_store');
  // Stops before the sign-out and the history, so offline the push leaves nothing but this pending
  // reason.
  if (!(await isOnline())) return markPendingPull('offline');

  // On a shared till a colleague may have signed in since the cloud addressed this.
  const isForUser = !message.user_id || message.user_id === user?.id;
  const isMembers = message.scope === 'members';
  // First, since a member who has lost access is refused the member list.
  if (isMembers && isForUser) endLostMembership(message, store.id, callbacks);
  // Written before the try block: a history that cannot be written rejects to the caller and is
  // not mistaken for a failed sync. Silent pushes and those for a colleague have no entry.
  const entry = message.silent === true || !isForUser ? null : await record(message, store);

  try {
    // Done for a colleague's push as well, since the saved staff list concerns everyone at the
    // till.
    if (isMembers) await staffService.fetchMembersFromServer(store.id);
    else if (DATA_SCOPES.includes(message.scope)) await pullChanges();
    else return console.log(`${TAG} Unknown sync scope:`, message.scope);
    if (entry) await notificationHistoryService.updateAction(entry.id, 'synced');
    if (isMembers && isForUser) announceMembership(message, store.id, callbacks);
  } catch (error) {
    // A refused member list lands here too, after the sign-out has been started.
    notePull({ failed: true });
    console.error(`${TAG} Error handling sync:`, error);
  }
}

/**
 * Null means that no loss is known, not that access was confirmed. A failed check other than a 403
 * gives null, so a bad connection signs nobody out.
 */
async function readMembershipLoss(storeId: string): Promise<MembershipLoss | null> {
  try {
    const { status } = await staffService.checkMemberStatus(storeId);
    if (status !== 'revoked' && status !== 'suspended') return null;
    console.log(`${TAG} Access revoked/suspended, draining then logout...`);
    return { reason: status };
  } catch (error) {
    console.warn(`${TAG} Status check failed:`, error);
    return hasApiStatus(error, 403) ? { reason: 'not_member' } : null;
  }
}

/** For whoever has come to the till: what arrived for them since they last looked. */
export async function recountNotifications(): Promise<void> {
  const store = useNotificationStore.getState();
  const count = await notificationHistoryService.countSince(store.lastSeen());
  // Replaces the count and does not add to it, so nothing is carried over from the person before.
  useNotificationStore.getState().setUnreadCount(count);
}

export async function checkAfterResume(storeId: string, userId: string): Promise<void> {
  console.log(`${TAG} App resumed, triggering sync check...`);
  // Not awaited, so a slow sync does not delay the membership check.
  void attempt(`${TAG} Resume sync failed:`, () => triggerForegroundSync('visibility'));
  const loss = await readMembershipLoss(storeId);
  // Read after the wait: someone else may have signed in or another outlet been opened meanwhile,
  // and the loss concerns only the pair that was asked about.
  const { user, selectedStore } = useAuthStore.getState();
  if (loss && user?.id === userId && selectedStore?.id === storeId) signOut(loss);
}
