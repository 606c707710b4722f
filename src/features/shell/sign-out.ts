import { errorMessage } from '#lib/values.ts';
import { leavePageFor, router } from '#platform/navigation.ts';
import { showErrorToast } from '#platform/toast.ts';
import { type SessionEndCause, SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { logout } from '#services/auth/session/sign-out.ts';
import { whileRouting } from '#services/navigation/guard-hold.ts';
import { mayDropSalesAtSignOut } from '#services/till/session/sign-out-check.ts';

/** A sign-out that fails says so and leaves the user where they are. */
async function leave(cause: SessionEndCause, land: () => unknown = () => router.replace(SIGN_IN_ROUTE)): Promise<void> {
  try {
    await whileRouting(async () => {
      await logout(cause);
      await land();
    });
  } catch (error) {
    showErrorToast(errorMessage(error));
  }
}

export const signOutTo = (land?: () => unknown): Promise<void> =>
  leavePageFor(async () => {
    if (await mayDropSalesAtSignOut()) await leave('logout', land);
  });

export const signOut = (): Promise<void> => signOutTo();

/** Anybody may press "Log out" on a locked till, so the cashier's cart and parked tills wait for them. */
export const signOutFromLock = (): Promise<void> => leave('left-locked');
