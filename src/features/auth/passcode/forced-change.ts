import { create } from 'zustand';
import { acknowledge } from '#platform/alerts.ts';
import { completeLoginAfterRotation, useAuthStore } from '#state/auth-store.ts';

/** Set while the dialog is open. */
export const useForcedChange = create<{ currentPasscode: string; onSuccess(): void } | null>(() => null);

/**
 * Follows every sign-in. Where the passcode must be changed first, it ends when that is done,
 * or, without a network, when the user has been told. False when the session ended meanwhile.
 */
export async function settlePasscodeRotation(currentPasscode: string): Promise<boolean> {
  const { requiresPasscodeRotation, authMode } = useAuthStore.getState();
  if (!requiresPasscodeRotation) return true;
  if (authMode === 'online') await askForNewPasscode(currentPasscode);
  else {
    await acknowledge(
      'Passcode Rotation Required',
      'Your passcode needs to be changed, but you are offline. Please connect to the internet to update your passcode.',
      'Continue',
    );
  }
  if (!useAuthStore.getState().user) return false;
  completeLoginAfterRotation();
  return true;
}

/** Closes the dialog if the session ends while it is open. */
async function askForNewPasscode(currentPasscode: string): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const unsubscribe = useAuthStore.subscribe(({ user }) => user || resolve());
  useForcedChange.setState({ currentPasscode, onSuccess: resolve }, true);
  await promise;
  unsubscribe();
  useForcedChange.setState(null, true);
}
