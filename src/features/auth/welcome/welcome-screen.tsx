/*
 * Greets a new device with two choices, signing up or logging in, and sends a device that was set
 * up before straight to the login. useEmphasis settles which it is; until then, and during the
 * redirect, WelcomeScreen shows the waiting page, so the buttons do not flash up. The emphasis
 * then decides the order of the two buttons.
 */
import { lazy, Suspense, useEffect, useState } from 'react';
import { WaitingPage } from '#features/shell/waiting-page.tsx';
import { router } from '#platform/navigation.ts';
import { getVersionLabel, isDevEnvironment } from '#platform/version.ts';
import {
  hasDevicePriorSetup,
  markAppVisited,
  resolveWelcomeCtaHierarchy,
} from '#services/navigation/unauthenticated-landing.ts';
import { Button, Stack, Text } from '#ui/index.ts';
import { AuthPage, StepHeading } from '../frame/auth-page.tsx';

const DemoSignupModal = lazy(async () => ({
  default: (await import('#features/signup/demo/demo-signup-modal.tsx')).DemoSignupModal,
}));

type Emphasis = ReturnType<typeof resolveWelcomeCtaHierarchy>;

/** Undefined while it is not known, and on a device that was set up before: that goes on to the sign-in. */
function useEmphasis(): Emphasis | undefined {
  const [emphasis, setEmphasis] = useState<Emphasis>();
  useEffect(() => {
    // Guards against an answer that comes after the screen is gone, which would otherwise redirect
    // somebody who has already moved on.
    let shown = true;
    hasDevicePriorSetup()
      .then((wasSetUp) => {
        if (!shown) return;
        if (!wasSetUp) return setEmphasis(resolveWelcomeCtaHierarchy());
        console.info('[WelcomeScreen] Prior device setup found, redirecting to login');
        markAppVisited();
        // Replaces the entry in the history, so going back does not return to this screen and
        // redirect again.
        router.replace('/auth/login');
      })
      .catch((error) => {
        console.error('[WelcomeScreen] Error checking for prior device setup:', error);
        // A failed check is treated like a new device; without a value the waiting page would stay
        // for good.
        setEmphasis('signup-primary');
      });
    return () => {
      shown = false;
    };
  }, []);
  return emphasis;
}

/** The first screen of a device that nobody has signed in on. */
export function WelcomeScreen() {
  const emphasis = useEmphasis();
  const [askingDemo, setAskingDemo] = useState(false);
  if (!emphasis) return <WaitingPage />;

  const isDev = isDevEnvironment();
  const logIn = () => router.push('/auth/login');
  const signUp = {
    title: 'Get Started',
    // A development build opens the demo dialog, whose code is loaded on first use; other builds
    // go to the country step.
    onPress: () => (isDev ? setAskingDemo(true) : router.push('/(auth)/country')),
  };
  // The first of the pair gets the focus and the Enter hint. Under 'signup-primary' that is Get
  // Started; under any other emphasis it is Log In.
  const [first, second] =
    emphasis === 'signup-primary'
      ? [signUp, { title: 'I have an account', onPress: logIn }]
      : [{ title: 'Log In', onPress: logIn }, signUp];

  return (
    <AuthPage>
      <Stack gap={20}>
        <StepHeading title="Welcome">
          The offline-first POS for your business. Manage sales, inventory, and more.
        </StepHeading>
        <Stack gap={8}>
          <Button autoFocus size="next" keyHint="Enter" {...first} />
          <Button size="lg" variant="ghost" {...second} />
        </Stack>
        <Text variant="xs" tone={isDev ? 'danger' : 'muted'} align="center">
          {isDev && 'dev: '}
          {getVersionLabel()}
        </Text>
      </Stack>
      <Suspense>{askingDemo && <DemoSignupModal onClose={() => setAskingDemo(false)} />}</Suspense>
    </AuthPage>
  );
}
