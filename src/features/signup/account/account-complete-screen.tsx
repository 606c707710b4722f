/*
 * Lets a user with a new account choose how to go on, then finishes the account and opens the page
 * that fits. The choices form a small tree: one leads either to another view or to an intent and
 * an account kind, which are passed to `finish`. While that runs a spinner takes the place of the
 * choices, so no second one can be pressed. Without a passcode in the onboarding store, the user
 * stays only if signed in with a complete profile.
 */
import { useState } from 'react';
import { Redirect } from '#features/shell/navigation.tsx';
import { errorMessage } from '#lib/values.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { finishAccount } from '#services/outlets/signup/account.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { type AccountKind, replaceOnboardingRoute, type StoreIntent } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import {
  Button,
  Icon,
  type IconName,
  Pressable,
  Row,
  Spinner,
  Stack,
  showErrorToast,
  showInfo,
  Text,
  useAction,
} from '#ui/index.ts';
import { SignupInfoCard, SignupSection, SignupStepContainer } from '../kit/index.ts';
import styles from './account.module.css';

/**
 * The screen opens on 'main' and Go Back returns there. The other two ask for the account kind.
 */
type View = 'main' | 'create-kind' | 'later-kind';

interface Choice {
  icon: IconName;
  title: string;
  description: string;
  /**
   * A string opens another view. A pair is the argument list of `finish`, so its order has to
   * match, and a press tells the two apart by typeof.
   */
  leadsTo: View | [StoreIntent, AccountKind];
}

/** The first of each view is its primary one. */
const CHOICES: Record<View, Choice[]> = {
  main: [
    {
      icon: 'storefront-outline',
      title: 'Create a new store',
      description: 'Set up your shop and start selling right away (as Owner).',
      leadsTo: 'create-kind',
    },
    {
      icon: 'mail-outline',
      title: 'Join a store I was invited to',
      description: 'Accept a pending invitation from your manager or owner.',
      leadsTo: ['join-existing', 'personal'],
    },
    {
      icon: 'time-outline',
      title: 'Set up a store later',
      description: 'Save your account and choose your path when you are ready.',
      leadsTo: 'later-kind',
    },
  ],
  'create-kind': [
    {
      icon: 'briefcase-outline',
      title: 'Business store',
      description: 'Set up a formal business store (KYC + selling online).',
      leadsTo: ['create-now', 'business'],
    },
    {
      icon: 'person-outline',
      title: 'Personal store',
      description: 'Set up a personal shop or hobby store. It holds 10 products until you send a photo ID.',
      leadsTo: ['create-now', 'personal'],
    },
  ],
  'later-kind': [
    {
      icon: 'briefcase-outline',
      title: 'Business account — store later',
      description: 'Save your account now and create your business store when you are ready.',
      leadsTo: ['defer', 'business'],
    },
    {
      icon: 'person-outline',
      title: 'Personal account — no store yet',
      description: 'Join as staff when you receive an invitation. No store to manage.',
      leadsTo: ['defer', 'personal'],
    },
  ],
};

/**
 * The account kind plays no part in where the user lands: 'defer' ends on the same page for
 * business and personal.
 */
const ROUTES = {
  'create-now': '/(auth)/store-setup',
  'join-existing': '/merchant?focus=invitations',
  defer: '/merchant',
} as const;

/**
 * Pressing 'Create a new store' and then 'Personal store' calls this with 'create-now' and
 * 'personal', which ends on the store setup page. Failures are handled here and not thrown on to
 * the caller.
 */
async function finish(intent: StoreIntent, kind: AccountKind): Promise<void> {
  try {
    await finishAccount(intent, kind);
    // Runs only once the account is finished, so a failure leaves the onboarding step where it
    // was.
    useOnboardingStore.getState().goToNext();
    replaceOnboardingRoute(ROUTES[intent]);
  } catch (error) {
    console.error('[AccountComplete] Failed to complete onboarding', error);
    // A 409 is treated as a passcode that has to be chosen again: the stored one is dropped before
    // the passcode page opens, and the error's own text is shown. After other failures the
    // passcode stays, so the same choice can simply be pressed again.
    if (hasApiStatus(error, 409)) {
      useOnboardingStore.getState().updateData({ passcode: undefined });
      showErrorToast(errorMessage(error));
      return replaceOnboardingRoute('/(auth)/passcode');
    }
    showInfo('Something went wrong', 'We could not complete your account setup. Please try again.');
  }
}

export function AccountCompleteScreen() {
  // Lives in the screen and not in the list, so when the spinner goes after a failure the user is
  // back at the view they chose from.
  const [view, setView] = useState<View>('main');
  const { run, busy } = useAction(finish);
  const passcode = useOnboardingStore(({ data }) => data.passcode);
  const user = useAuthStore((state) => state.user);
  // With neither a passcode nor a user there is no signup to complete, so it goes back to the
  // start. This and the next check stand after the hooks, which have to run on each render.
  if (!passcode && !user) return <Redirect href="/" />;
  // A reload forgets the passcode before the cloud has it.
  if (!passcode && user?.must_complete_profile) return <Redirect href="/(auth)/passcode" />;

  return (
    <SignupStepContainer stepId="account-complete">
      <SignupInfoCard tone="success" icon={<Icon name="checkmark-circle" size={22} />} title="Account created">
        Your phone and passcode are ready. How would you like to continue?
      </SignupInfoCard>
      {busy ? (
        <Stack role="status" align="center" padding={48}>
          <Spinner size={36} />
          <Text tone="muted">Finishing account setup…</Text>
        </Stack>
      ) : (
        <Stack>
          {view !== 'main' && (
            <Row>
              <Button size="sm" variant="ghost" icon="arrow-back" title="Go Back" onPress={() => setView('main')} />
            </Row>
          )}
          <SignupSection title={view === 'main' ? 'Choose your path' : 'Select account kind'}>
            {CHOICES[view].map(({ icon, title, description, leadsTo }, place) => (
              <Pressable
                key={title}
                className={styles.choice}
                data-primary={place === 0 || undefined}
                onPress={() => (typeof leadsTo === 'string' ? setView(leadsTo) : run(...leadsTo))}
              >
                <span className={styles.square}>
                  <Icon name={icon} size={22} />
                </span>
                <span className={styles.words}>
                  <b>{title}</b>
                  <Text variant="sm" tone="neutral">
                    {description}
                  </Text>
                </span>
                <Icon name="chevron-forward" size={18} />
              </Pressable>
            ))}
          </SignupSection>
        </Stack>
      )}
    </SignupStepContainer>
  );
}
