import { errorMessage } from '#lib/values.ts';
import { type AuthStoreState, useAuthStore } from '#state/auth-store.ts';

type OnFailure = (error: unknown) => Partial<AuthStoreState>;

export const failureText =
  (fallback: string): OnFailure =>
  (error) => ({ error: errorMessage(error, fallback) });

/** Shows in the auth store that `action` runs, and how it failed. The failure still reaches the caller. */
export async function trackedAction<T>(action: () => Promise<T>, onFailure?: OnFailure): Promise<T> {
  useAuthStore.setState({ isLoading: true, error: null });
  try {
    const result = await action();
    useAuthStore.setState({ isLoading: false });
    return result;
  } catch (error) {
    useAuthStore.setState({ ...onFailure?.(error), isLoading: false });
    throw error;
  }
}
