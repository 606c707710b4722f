// In developer demo mode an owner is signed in who has no account and no session.
import { SIGNED_OUT } from '#services/auth/session/session-cleanup.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';

export const DEMO_USER_ID = 'demo-user-id';

export function signInDemoOwner(owner: { username: string; first_name: string; phone: string }): void {
  const user = { ...owner, id: DEMO_USER_ID, account_kind: 'business', role: 'owner' };
  useAuthStore.setState({ user, isAuthenticated: true, isLoading: false, error: null });
}

/** The made-up owner goes too: with them signed in, the sign-in screen could not be reached. */
export function leaveDemoMode(): void {
  useOnboardingStore.getState().exitDemoMode();
  if (useAuthStore.getState().user?.id === DEMO_USER_ID) useAuthStore.setState(SIGNED_OUT);
}
