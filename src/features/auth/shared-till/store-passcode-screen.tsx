/*
 * Takes the passcode of the member named in the route, signs in and opens the till. A complete
 * entry starts signIn, which runs openTill and turns its failures into a line under the field.
 * `status` carries the progress text and also locks the field while it is set; `error` stays until
 * the next typing.
 */
import { useState } from 'react';
import { Redirect, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { isAbortError } from '#lib/abort.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { getSessionTokenRole } from '#services/auth/session/session-token.ts';
import { storeLogin } from '#services/auth/sign-in/login.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { whileRouting } from '#services/navigation/guard-hold.ts';
import { OUTLET_PICKER_HREF } from '#services/navigation/paths.ts';
import { workspaceModeForMemberRole } from '#services/navigation/workspace-mode.ts';
import { enterOutletAndNavigate } from '#services/outlets/entry/launch.ts';
import { PasscodeField } from '#ui/index.ts';
import { AuthPage, StepHeading } from '../frame/auth-page.tsx';
import { StatusLine } from '../frame/status-line.tsx';
import { settlePasscodeRotation } from '../passcode/forced-change.ts';

const INCORRECT = 'Incorrect passcode';

export function StorePasscodeScreen() {
  const { memberId = '', memberName, storeName } = useRouteParams();
  const goBack = useSafeBackHandler(OUTLET_PICKER_HREF);
  const [passcode, setPasscode] = useState('');
  const [status, setStatus] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);

  async function openTill(digits: string): Promise<void> {
    const { user, store, token } = await storeLogin(memberId, digits);
    // A login that brings no store cannot open a till and is reported like a wrong passcode.
    if (!store) throw new UserError(INCORRECT);
    // A false answer ends the attempt without an error or a route change, and signIn resets the
    // field.
    if (!(await settlePasscodeRotation(digits))) return;
    // The token carries the job at this outlet; the user's own role is that of the account.
    const memberRole = getSessionTokenRole(token) ?? user.role;
    setStatus('Opening till…');
    await enterOutletAndNavigate({
      storeId: store.id,
      storeName,
      userId: user.id,
      memberRole,
      workspaceMode: workspaceModeForMemberRole(memberRole),
      onProgress: ({ message }) => setStatus(message),
    });
  }

  async function signIn(digits: string): Promise<void> {
    setStatus('Signing in…');
    // One catch covers login, passcode rotation and outlet entry. An abort stays silent, a 401
    // gets the fixed wording, and other failures show their own message where they have one.
    await whileRouting(() => openTill(digits)).catch((failure) => {
      if (!isAbortError(failure)) setError(hasApiStatus(failure, 401) ? INCORRECT : errorMessage(failure, INCORRECT));
    });
    // Reached after success and failure alike, because the catch absorbs the rejection. Clearing
    // the status unlocks the field, while an error just set remains.
    setPasscode('');
    setStatus(null);
  }

  // The default above makes a missing member id and an empty one the same case.
  if (!memberId) return <Redirect href="/(auth)/store-login" />;
  return (
    <AuthPage onBack={goBack}>
      <StepHeading title="Enter Passcode" centred>
        Hello {memberName}, enter your passcode for {storeName}
      </StepHeading>
      <PasscodeField
        value={passcode}
        error={error !== null}
        disabled={status !== null}
        status={<StatusLine error={error} working={status} />}
        onChange={(digits) => {
          setError(null);
          setPasscode(digits);
        }}
        onComplete={signIn}
      />
    </AuthPage>
  );
}
