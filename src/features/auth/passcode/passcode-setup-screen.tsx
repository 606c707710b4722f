/*
 * Has the user type a six-digit offline passcode twice, registers it with the staff service and
 * moves on to the register route. PasscodeSetupScreen first decides what to show: a redirect to
 * store setup, a notice that a passcode is already there, or the two-step form. The form keeps
 * both entries in one state object, and `mode` picks the entry and the wording in use. Saving
 * reads the user and store afresh when it runs, and a successful save and a confirmed skip end in
 * the same route.
 */
import { useEffect, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { Redirect, router } from '#features/shell/navigation.tsx';
import { errorMessage } from '#lib/values.ts';
import { acknowledge, confirm, showInfo } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import { hasPasscode } from '#services/auth/passcodes/stored-passcode.ts';
import { findOwnMembershipId } from '#services/auth/staff/own-membership.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { REGISTER_HREF } from '#services/navigation/paths.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { Banner, Button, LoadState, PasscodeField, useAction } from '#ui/index.ts';
import { AuthPage, OtherWay, StepHeading } from '../frame/auth-page.tsx';
import { StatusLine } from '../frame/status-line.tsx';

/**
 * Runs from the sixth digit of the first entry to the switch to the confirm step; Continue or
 * Enter gets there sooner.
 */
const CONFIRM_AFTER_MS = 300;

/**
 * The keys are also the values of `mode` and the keys of `entries`, so a new step has to be added
 * to both.
 */
const WORDS = {
  create: {
    title: 'Create Offline Passcode',
    text: 'This 6-digit code lets you sign in when you have no internet connection',
    label: 'Enter 6-Digit Passcode',
    button: 'Continue',
  },
  confirm: {
    title: 'Confirm Passcode',
    text: 'Enter your passcode again to confirm',
    label: 'Confirm Your Passcode',
    button: 'Save Passcode',
  },
};

/**
 * Each unmet precondition shows its own message and resolves normally, so the caller's catch
 * handles only what is thrown, such as a failed lookup or rotation.
 */
async function savePasscode(passcode: string): Promise<void> {
  const { user, selectedStore } = useAuthStore.getState();
  if (!user?.username || !user.id) return showInfo('Error', 'User information not found');
  if (!selectedStore) return showInfo('Error', 'Store details are still loading. Please try again.');
  if (!(await isOnline())) return showInfo('Connect to the internet', 'Go online to register your offline passcode.');
  const memberId = await findOwnMembershipId(selectedStore.id, user.id);
  if (!memberId) {
    return showInfo(
      'Membership Not Found',
      'We could not locate your store membership. Sync your store and try again.',
    );
  }
  // A rejection here skips the success message and the route change, so the user stays on the
  // form.
  await staffService.rotatePasscode(selectedStore.id, memberId, passcode);
  await acknowledge(
    'Success!',
    'Your offline passcode is ready. We will keep it in sync whenever you rotate it online.',
    'Get Started',
  );
  router.replace(REGISTER_HREF);
}

/**
 * Declining leaves the form and its digits as they are.
 */
async function skip(): Promise<void> {
  const answers = { confirmText: 'Skip', destructive: true };
  if (await confirm('Skip Passcode Setup?', 'You can set up offline passcode later from settings.', answers)) {
    router.replace(REGISTER_HREF);
  }
}

function PasscodeIsThere() {
  return (
    <AuthPage>
      <StepHeading title="You have a passcode already" centred>
        The six digits you sign in with also work without a network. You can change them in your profile.
      </StepHeading>
      <Button size="lg" title="Continue" onPress={() => router.replace(REGISTER_HREF)} />
      <OtherWay onPress={() => router.replace('/(auth)/profile')}>Change it</OtherWay>
    </AuthPage>
  );
}

export function PasscodeSetupScreen() {
  // Both the flag and the existing user id are needed; with only one of them the passcode steps go
  // on as usual.
  const addsStore = useOnboardingStore(({ data }) => Boolean(data.skipPasscodeCreation && data.existingUserId));
  const userId = useAuthStore((state) => state.user?.id);
  // Without a user id the answer is false and no lookup is made, which leads to the setup form.
  const isSet = useLocalQuery(async (db) => Boolean(userId && (await hasPasscode(userId, db))), [userId]);
  // Stands below the hooks because React needs the same hooks to run on every render.
  if (addsStore) return <Redirect href="/(auth)/store-setup" />;
  return <LoadState of={isSet}>{(isThere) => (isThere ? <PasscodeIsThere /> : <PasscodeSetup />)}</LoadState>;
}

function PasscodeSetup() {
  const [mode, setMode] = useState<keyof typeof WORDS>('create');
  const [entries, setEntries] = useState({ create: '', confirm: '' });
  const full = entries[mode].length === 6;
  // While creating, the entry is compared with itself, so this stays false. While confirming
  // 123456, typing 12345 is not yet an error, but 123457 is.
  const mismatch = full && entries[mode] !== entries.create;

  // The cleanup cancels the switch when a digit is deleted within the delay, when the button has
  // already changed the mode, or when the screen goes away.
  useEffect(() => {
    if (mode !== 'create' || !full) return;
    const timer = setTimeout(() => setMode('confirm'), CONFIRM_AFTER_MS);
    return () => clearTimeout(timer);
  }, [mode, full]);

  // Enter in the field calls this too, without passing the button's disabled state, so the same
  // conditions are checked again.
  const { run: next, busy } = useAction(async () => {
    if (!full || mismatch) return;
    if (mode === 'create') return setMode('confirm');
    await savePasscode(entries.create).catch((error) =>
      showInfo('Error', errorMessage(error, 'Failed to save passcode. Please try again.')),
    );
  });

  const words = WORDS[mode];
  return (
    <AuthPage>
      <StepHeading title={words.title} centred>
        {words.text}
      </StepHeading>
      <PasscodeField
        compact
        value={entries[mode]}
        error={mismatch}
        disabled={busy}
        status={<StatusLine hint={words.label} error={mismatch ? 'Passcodes do not match' : null} />}
        onChange={(digits) => setEntries({ ...entries, [mode]: digits })}
        onEnter={next}
      />
      <Button size="lg" title={words.button} disabled={!full || mismatch} loading={busy} onPress={next} />
      {mode === 'create' && (
        <Banner tone="warning" title="Important">
          Remember this passcode! You'll need it to access your store offline, and you must be online to rotate it
          later.
        </Banner>
      )}
      <OtherWay onPress={skip}>Skip for Now</OtherWay>
    </AuthPage>
  );
}
