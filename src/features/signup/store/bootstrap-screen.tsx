/*
 * Downloads the new store to this device and shows how far it has come. The download starts on
 * mount and can be run again from the footer. Its reports set the progress and its end sets the
 * outcome, and the list, the bar and the buttons are all worked out from these two. With no error
 * or warning it moves on by itself; otherwise it waits for a button.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { useAddress } from '#platform/navigation.ts';
import { deviceWallHref } from '#services/outlets/entry/post-entry.ts';
import { BOOTSTRAP_STEPS, type BootstrapProgress, downloadNewStore } from '#services/outlets/signup/first-download.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { Banner, Icon, ProgressBar, Row, Spinner, Stack, Text, useAction } from '#ui/index.ts';
import { advance } from '../advance.ts';
import { SignupPrimaryButton, SignupStepContainer } from '../kit/index.ts';
import styles from './store.module.css';
import { WithNewStore } from './with-new-store.tsx';

/**
 * The keys are the words that stateAt returns, and they are also shown as text at the end of each
 * row.
 */
const STATES = {
  Waiting: { tone: 'muted', icon: <Icon name="ellipse-outline" size={24} color="var(--neutral-subtle)" /> },
  Running: { tone: 'primary', icon: <Spinner size={24} /> },
  Done: { tone: 'success', icon: <Icon name="checkmark-circle" size={24} color="var(--success)" /> },
  Failed: { tone: 'danger', icon: <Icon name="alert-circle" size={24} color="var(--danger)" /> },
} as const;

const START: BootstrapProgress = { step: 'prepare', message: 'Checking this device…' };

function Download() {
  const [progress, setProgress] = useState(START);
  const [outcome, setOutcome] = useState<{ error?: string; warning?: string }>({});
  const { error, warning } = outcome;

  const download = useAction(async () => {
    // A second run starts afresh: the old error or warning goes, which also hides the buttons, and
    // the list returns to its first report.
    setOutcome({});
    setProgress(START);
    // Read when the run starts, not when the component rendered, so a retry sees the store
    // selected by then.
    const { selectedStore: store } = useAuthStore.getState();
    if (!store) return setOutcome({ error: 'There is no store to download yet.' });
    // Remembered so that a download that ends after the user has gone elsewhere does not pull them
    // to another screen.
    const from = useAddress.getState();
    try {
      const result = await downloadNewStore(store.id, setProgress);
      if (useAddress.getState() !== from) return;
      // A device that must be authorised comes before a warning: if the result has both, the
      // warning is not shown.
      if (result.deviceRequiresAuth) replaceOnboardingRoute(deviceWallHref(store.id, store.name));
      else if (result.warning) setOutcome({ warning: result.warning });
      else advance('bootstrap');
    } catch (cause) {
      console.error('[Bootstrap] The download failed', cause);
      setOutcome({ error: errorMessage(cause, 'The download failed.') });
    }
  });
  // The effect event calls the latest download without being a dependency, so the effect runs on
  // mount and not after each render.
  const start = useEffectEvent(() => void download.run());
  useEffect(() => start(), []);

  // A warning comes only after the download has ended, so every step then counts as done.
  const current = warning ? BOOTSTRAP_STEPS.length : BOOTSTRAP_STEPS.findIndex(({ key }) => key === progress.step);
  // The fraction is the part done of the current step. With five steps, index 2 and a fraction of
  // 0.5, this gives 100 * 2.5 / 5 = 50. The cap matters after a warning, when a fraction left from
  // the last report would go past 100.
  const percent = Math.min(100, Math.round((100 * (current + (progress.fraction ?? 0))) / BOOTSTRAP_STEPS.length));
  // With current at 2, places 0 and 1 are done, 3 and later wait, and 2 itself is running, or
  // failed if there is an error.
  const stateAt = (place: number) =>
    place < current ? 'Done' : place > current ? 'Waiting' : error ? 'Failed' : 'Running';

  // The two actions swap places: after an error, trying again is the main one; after a warning,
  // going on is. While neither is set there is no footer, and the spinner with the latest message
  // shows instead.
  const footer = (error || warning) && (
    <>
      <SignupPrimaryButton
        label={error ? 'Try again' : 'Continue'}
        onPress={error ? download.run : () => advance('bootstrap')}
      />
      <SignupPrimaryButton
        variant="ghost"
        label={error ? 'Download later' : 'Try again'}
        onPress={error ? () => advance('bootstrap') : download.run}
      />
    </>
  );

  return (
    <SignupStepContainer stepId="bootstrap" footer={footer}>
      <ol className={styles.steps}>
        {BOOTSTRAP_STEPS.map(({ key, title, description }, place) => {
          const state = stateAt(place);
          return (
            <li key={key}>
              {STATES[state].icon}
              <Stack grow gap={0}>
                <b>{title}</b>
                <Text variant="sm" tone="muted">
                  {description}
                </Text>
              </Stack>
              <Text variant="xs" weight="bold" uppercase tone={STATES[state].tone}>
                {state}
              </Text>
            </li>
          );
        })}
      </ol>
      <Stack>
        <Row gap={12}>
          <Stack grow>
            <ProgressBar value={percent} max={100} label="Download" tone={error ? 'danger' : 'primary'} />
          </Stack>
          <Text weight="bold" numeric>
            {percent}%
          </Text>
        </Row>
        {error && (
          <Banner tone="danger" title="The store is not on this device yet">
            {error}
          </Banner>
        )}
        {warning && <Banner tone="warning">{warning}</Banner>}
        {!footer && (
          <Row role="status">
            <Spinner size={16} />
            <Text variant="sm" tone="muted" lines={1}>
              {progress.message}
            </Text>
          </Row>
        )}
      </Stack>
    </SignupStepContainer>
  );
}

export const BootstrapScreen = () => (
  <WithNewStore stepId="bootstrap">
    <Download />
  </WithNewStore>
);
