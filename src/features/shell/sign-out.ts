import { errorMessage } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { showErrorToast } from '#platform/toast.ts';
import { SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { logout } from '#services/auth/session/sign-out.ts';
import { whileRouting } from '#services/navigation/guard-hold.ts';

/** A sign-out that fails says so and leaves the user where they are. */
export async function signOut(): Promise<void> {
  try {
    await whileRouting(async () => {
      await logout();
      router.replace(SIGN_IN_ROUTE);
    });
  } catch (error) {
    showErrorToast(errorMessage(error));
  }
}
