/*
 * Gives the wizard steps their common frame: heading, way back, progress bar, store switch and the
 * notices for a lost network or a failed save. A step passes its name, content and footer to
 * StepPage, and the name alone settles the heading and the place in the sequence. Moving on goes
 * through leaveStep, while sellNow lets the owner put the setup off and go to the register.
 */
import type { ReactNode } from 'react';
import { router } from '#features/shell/navigation.tsx';
import { SignupLinkButton, SignupPage } from '#features/signup/kit/index.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { OUTLET_PICKER_HREF, REGISTER_HREF } from '#services/navigation/paths.ts';
import { postponeSetup } from '#services/outlets/entry/post-entry.ts';
import {
  advanceOwnerWizardToStep,
  OWNER_WIZARD_STEPS,
  type OwnerWizardStep,
  stepAfter,
} from '#services/outlets/setup/wizard-steps.ts';
import { type SelectedStore, useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, OfflineNotice } from '#ui/index.ts';
import styles from '../setup/setup.module.css';

/**
 * Being a Record, this must have an entry for each step, or it does not compile. A step can
 * replace the title through its prop, but the description always comes from here.
 */
const HEADINGS: Record<OwnerWizardStep, [title: string, description: string]> = {
  profile: ['About you', 'Your staff and your receipts will know you by this name.'],
  'store-details': ['What you sell', 'Pick the category that best matches what you mainly sell.'],
  audience: ['Who you sell to', 'An outlet sells to shoppers or to companies, never to both.'],
  branding: ['Store branding', 'An icon and a banner, so that customers recognize you.'],
  products: ['Your products', 'One product is enough for a first sale.'],
  verification: ['Verify your business', 'You can sell at the counter without it, and come back later.'],
  store: ['Store contact', 'The number that customers see on their receipts.'],
  finish: ['Almost there', 'This is how your store stands.'],
};

/** Without a network there is nothing to see of these but that there is none, which the notice above them says. */
const SHOWN_BY_CLOUD: readonly OwnerWizardStep[] = ['store-details', 'verification'];

export interface StepProps {
  store: SelectedStore;
}

/**
 * The next step is asked for at the moment of leaving, so call this after the step's own save.
 * 'finish' is excluded by type because it ends the wizard in its own way.
 */
export const leaveStep = async (step: Exclude<OwnerWizardStep, 'finish'>, storeId: string): Promise<void> =>
  advanceOwnerWizardToStep(await stepAfter(step, storeId));

interface StepPageProps {
  step: OwnerWizardStep;
  title?: string;
  /** A failure that belongs to no field. */
  error?: string;
  /** The step could not be saved, and says so itself. */
  hasFailed?: boolean;
  footer?: ReactNode;
  onSubmit?(): void;
  children: ReactNode;
}

/**
 * The store is read at the time of the press. Postponing comes before the route change, because
 * the register belongs to the workspace where the set-up check runs again. Replacing the route
 * keeps the wizard out of the Back history.
 */
function sellNow(): void {
  const { selectedStore } = useAuthStore.getState();
  if (selectedStore) postponeSetup(selectedStore.id);
  router.replace(REGISTER_HREF);
}

/**
 * `card` collects the remaining props, footer and onSubmit, and hands them to SignupPage
 * unchanged.
 */
export function StepPage({ step, title, error, hasFailed, children, ...card }: StepPageProps) {
  const { isOnline } = useNetworkStatus();
  const place = OWNER_WIZARD_STEPS.indexOf(step);
  // For the first step the index is -1, which gives undefined, and so no Back button. At place 2
  // the label says "Step 3" and the segments 0 to 2 are marked as reached.
  const before = OWNER_WIZARD_STEPS[place - 1];
  const [heading, description] = HEADINGS[step];
  const sell = <Button size="sm" variant="secondary" title="Sell now" onPress={sellNow} />;
  // A failed save online shows the general notice above the content and, if there is a message,
  // that message below it; `hasFailed` alone shows only the first. Offline both give way to the
  // network notice. Steps shown by the cloud are hidden and not unmounted, so what was entered in
  // them survives a short loss of network.
  return (
    <SignupPage
      {...card}
      title={title ?? heading}
      description={description}
      onBack={before && (() => advanceOwnerWizardToStep(before))}
      afterCard={<SignupLinkButton label="Switch store" onPress={() => router.replace(OUTLET_PICKER_HREF)} />}
      progress={
        <div role="img" aria-label={`Step ${place + 1} of ${OWNER_WIZARD_STEPS.length}`} className={styles.segments}>
          {OWNER_WIZARD_STEPS.map((id, index) => (
            <i key={id} data-reached={index <= place} />
          ))}
        </div>
      }
    >
      <OfflineNotice action={sell}>Setup needs the internet. You can sell until it is back.</OfflineNotice>
      {isOnline && (error || hasFailed) && (
        <Banner tone="warning" icon="alert-circle-outline" action={sell}>
          Setup could not be saved. You can sell now and finish it later.
        </Banner>
      )}
      {SHOWN_BY_CLOUD.includes(step) ? <div hidden={!isOnline}>{children}</div> : children}
      {isOnline && error && <Banner tone="danger">{error}</Banner>}
    </SignupPage>
  );
}
