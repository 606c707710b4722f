/*
 * Asks whether the signed-in user still belongs to the open outlet, and signs out on the answer
 * revoked or suspended. The session is read before the request and again after it: if the user or
 * the outlet has changed meanwhile, only the access of the earlier pair is withdrawn and the
 * current session goes on.
 */
import { attempt } from '#lib/attempt.ts';
import { showAlert } from '#platform/alerts.ts';
import { withdrawAccess } from '#services/auth/permissions/grants.ts';
import { drainSyncThenLogout } from '#services/auth/session/membership-loss.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { useAuthStore } from '#state/auth-store.ts';

const NOTICES = {
  revoked: { title: 'Access Revoked', what: 'permanently revoked' },
  suspended: { title: 'Account Suspended', what: 'temporarily suspended' },
};

/** Signs out a member whom the open outlet has suspended or removed. A failed check signs nobody out. */
export async function checkOpenOutletMembership(): Promise<void> {
  const { user, selectedStore: store, cachedStoreIds } = useAuthStore.getState();
  // Nothing is asked about an outlet that is not among cachedStoreIds.
  if (!user || !store || !cachedStoreIds.includes(store.id)) return;
  const answer = await attempt('[RootLayoutNav] Member status check failed', () =>
    staffService.checkMemberStatus(store.id),
  );
  if (answer?.status !== 'revoked' && answer?.status !== 'suspended') return;
  const reason = answer.status;
  const now = useAuthStore.getState();
  // Another user may have signed in while the request ran, and stays.
  if (now.user?.id !== user.id || now.selectedStore?.id !== store.id) return withdrawAccess(store.id, user.id, reason);
  const { title, what } = NOTICES[reason];
  const text = `Your access to the following store has been ${what}:\n\n${answer.storeName ?? store.name}\n\nPlease contact the store owner for more information.`;
  // The notice is passed along as a callback, and its text is built beforehand from the store read
  // before signing out.
  const onSignedOut = () => showAlert(title, text, [{ text: 'OK' }]);
  await drainSyncThenLogout({ reason, storeId: store.id, showAlert: false, onSignedOut });
}
