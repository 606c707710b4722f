import { attempt } from '#lib/attempt.ts';
import { showAlert } from '#platform/alerts.ts';
import { withdrawAccess } from '#services/auth/permissions/grants.ts';
import { forceLogout } from '#services/auth/session/sign-out.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { navigateToUnauthenticatedLanding } from './unauthenticated-landing.ts';

const NOTICES = new Map([
  ['revoked', { title: 'Access Revoked', what: 'permanently revoked' }],
  ['suspended', { title: 'Account Suspended', what: 'temporarily suspended' }],
]);

/** Signs out a member whom the open outlet has suspended or removed. A failed check signs nobody out. */
export async function checkOpenOutletMembership(): Promise<void> {
  const { user, selectedStore: store, cachedStoreIds } = useAuthStore.getState();
  if (!user || !store || !cachedStoreIds.includes(store.id)) return;
  const answer = await attempt('[RootLayoutNav] Member status check failed', () =>
    staffService.checkMemberStatus(store.id),
  );
  const notice = NOTICES.get(answer?.status ?? '');
  if (!notice) return;
  await withdrawAccess(store.id, user.id, answer?.status);
  const now = useAuthStore.getState();
  // Another user may have signed in while the request ran.
  if (now.user?.id !== user.id || now.selectedStore?.id !== store.id) return;
  await forceLogout('membership-lost', notice.title);
  await navigateToUnauthenticatedLanding();
  showAlert(
    notice.title,
    `Your access to the following store has been ${notice.what}:\n\n${answer?.storeName ?? store.name}\n\nPlease contact the store owner for more information.`,
    [{ text: 'OK' }],
  );
}
