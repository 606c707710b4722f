/*
 * Keeps a subscription to the auth store for the life of the app. Another user id or outlet id
 * hands the workspace mode and the attention counts over to the member now in view; the first
 * authenticated state starts two background jobs, neither of which waits for the other.
 */
import { loadPatiently } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { firstScreenStands } from '#platform/first-screen.ts';
import { isOdStaffEmbedRequest } from '#services/auth/console-session.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { type AuthStoreState, useAuthStore } from '#state/auth-store.ts';
import { useWorkspaceModeStore } from '#state/workspace-mode-store.ts';

function onFirstSignIn(): void {
  if (isOdStaffEmbedRequest()) return;
  void attempt('[RootLayoutNav] Tab election failed', async () => {
    const { initializeSingleInstance } = await loadPatiently(() => import('#platform/tabs/single-instance.ts'));
    await initializeSingleInstance();
  });
  void attempt('[RootLayoutNav] Member status check failed', async () => {
    await firstScreenStands;
    const { checkOpenOutletMembership } = await loadPatiently(() => import('#services/navigation/member-status.ts'));
    await checkOpenOutletMembership();
  });
}

function onMemberChanged({ user, selectedStore }: AuthStoreState): void {
  useWorkspaceModeStore.getState().hydrate(user?.id, selectedStore?.id);
  useAttentionStore.setState(useAttentionStore.getInitialState());
}

/** What the shell does when somebody signs in, or another member or outlet takes the screen. */
export function followSession(): void {
  // Never set back, so signing out and in again does not repeat the jobs.
  let hasSignedIn = false;
  useAuthStore.subscribe((now, before) => {
    // Comes before the sign-in check, so both stores are already the new member's when the jobs
    // start. Signing out counts as well, as the id becomes undefined.
    if (now.user?.id !== before.user?.id || now.selectedStore?.id !== before.selectedStore?.id) onMemberChanged(now);
    if (!now.isAuthenticated || hasSignedIn) return;
    hasSignedIn = true;
    onFirstSignIn();
  });
}
