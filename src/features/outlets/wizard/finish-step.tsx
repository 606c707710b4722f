/*
 * Closes the owner wizard with a checklist and a single button whose job depends on what is still
 * open. Progress is read from the local database, and the first required step not yet done is
 * picked out of it. With such a step the button leads back there; without one it syncs the
 * wizard's completion and then enters the store. Optional steps show in the list but never hold
 * the owner back.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { SignupInfoCard, SignupPrimaryButton } from '#features/signup/kit/index.ts';
import { errorMessage } from '#lib/values.ts';
import { navigateAfterStoreEntry } from '#services/outlets/entry/post-entry.ts';
import { syncOwnerWizardCompletion } from '#services/outlets/setup/migration-status.ts';
import {
  advanceOwnerWizardToStep,
  REQUIRED_STEPS,
  readWizardProgress,
  type WizardProgress,
} from '#services/outlets/setup/wizard-steps.ts';
import { Icon, LoadState, Stack, Text, useAction } from '#ui/index.ts';
import styles from '../setup/setup.module.css';
import { StepPage, type StepProps } from './step-page.tsx';

/**
 * The rows appear in this order, whatever order the wizard walks in. The key type rejects a
 * misspelt step, but a step left out here is simply not shown, with no compile error.
 */
const CHECKLIST: [keyof WizardProgress, string][] = [
  ['profile', 'Owner profile'],
  ['store-details', 'What you sell'],
  ['audience', 'Who you sell to'],
  ['store', 'Store contact'],
  ['branding', 'Icon and banner'],
  ['products', 'First product'],
  ['verification', 'Business verification'],
];

/**
 * An open step reads "Needed" only if it is in REQUIRED_STEPS, otherwise "Later".
 */
function Checklist({ done }: { done: WizardProgress }) {
  return (
    <SignupInfoCard>
      <ul className={styles.checklist}>
        {CHECKLIST.map(([step, label]) => (
          <li key={step} data-done={done[step]}>
            <Icon name={done[step] ? 'checkmark-circle' : 'ellipse-outline'} />
            {label}
            <Text tone="muted">
              {done[step] ? 'Done' : REQUIRED_STEPS.some((id) => id === step) ? 'Needed' : 'Later'}
            </Text>
          </li>
        ))}
      </ul>
    </SignupInfoCard>
  );
}

export function FinishStep({ store }: StepProps) {
  const progress = useLocalQuery((db) => readWizardProgress(store, db), [store]);
  const done = progress.data;
  // The order of REQUIRED_STEPS decides: with two steps open, the earlier one in that list is
  // offered first, and the next once it is done.
  const missing = done && REQUIRED_STEPS.find((step) => !done[step]);
  const [error, setError] = useState<string>();
  const open = useAction(async () => {
    // Returning here keeps completion from being synced while a required step is open.
    if (missing) return advanceOwnerWizardToStep(missing);
    try {
      // Completion is synced before entering the store. If it throws, navigation is not reached
      // and the owner stays here with the message.
      await syncOwnerWizardCompletion(store.id);
      await navigateAfterStoreEntry(store.id, { hydrate: false });
    } catch (failure) {
      setError(errorMessage(failure, 'Could not open the store'));
    }
  });
  return (
    <StepPage
      step="finish"
      title={missing ? undefined : 'You are all set'}
      error={error}
      footer={
        <SignupPrimaryButton
          label={missing ? 'Continue setup' : 'Start selling'}
          loading={open.busy}
          onPress={open.run}
        />
      }
    >
      <Stack gap="group">
        {!missing && (
          <span className={styles.mark}>
            <Icon name="checkmark" size={36} />
          </span>
        )}
        <LoadState of={progress}>{(steps) => <Checklist done={steps} />}</LoadState>
      </Stack>
    </StepPage>
  );
}
