/*
 * Holds a signed-in user without an outlet on a waiting page until a store turns up. The same
 * check runs from the button and from the waiting hook: it fetches the user's stores, and either
 * moves on or explains the result in the status line.
 */
import { useState } from 'react';
import { Redirect } from '#features/shell/navigation.tsx';
import { signOut } from '#features/shell/sign-out.ts';
import { SignupLinkButton, SignupPage, SignupPrimaryButton } from '#features/signup/kit/index.ts';
import { errorMessage } from '#lib/values.ts';
import { SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { navigateAfterMemberships } from '#services/outlets/entry/after-memberships.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Text, useAction } from '#ui/index.ts';
import { useWaitingCheck } from '../use-waiting-check.ts';
import { InvitationsPrompt } from './invitations-prompt.tsx';

function Waiting({ userId }: { userId: string }) {
  const [status, setStatus] = useState('');
  const check = useAction(async () => {
    try {
      const stores = await getUserStores({ force: true });
      // The await matters: without it a failed navigation would escape the catch, and the user
      // would see no message. Progress goes to the same status line as the results.
      if (stores.length > 0) return await navigateAfterMemberships({ stores, userId, onProgress: setStatus });
      setStatus('No store yet. This page moves on by itself when you have one.');
    } catch (error) {
      setStatus(errorMessage(error, 'Could not check. Try again in a moment.'));
    }
  });

  // Shares the action with the button, so an automatic check also shows there as loading.
  useWaitingCheck(check.run);

  return (
    <SignupPage
      title="Waiting for assignment"
      description="You are on the team, but have no store to work in yet."
      footer={<SignupPrimaryButton variant="secondary" label="Check again" loading={check.busy} onPress={check.run} />}
      afterCard={<SignupLinkButton label="Sign out" onPress={signOut} />}
    >
      <InvitationsPrompt expected />
      <Text as="output" variant="sm" tone="muted">
        {status}
      </Text>
    </SignupPage>
  );
}

/** For a member of a business who has no outlet. */
export function AssignmentWaitingScreen() {
  // Gives the id only while signed in; otherwise the value is falsy and the page redirects to
  // sign-in.
  const userId = useAuthStore((state) => state.isAuthenticated && state.user?.id);
  return userId ? <Waiting userId={userId} /> : <Redirect href={SIGN_IN_ROUTE} />;
}
