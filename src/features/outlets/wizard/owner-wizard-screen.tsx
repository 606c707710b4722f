/*
 * Picks the wizard step to show for the selected store. Access is settled first: without a
 * signed-in member and a store it leads to the outlet picker, and a member known not to be the
 * owner goes to the register. Then the step named in the route is shown, or, without a valid one,
 * Opening reads the progress and redirects to the right step.
 */
import { type ComponentType, useEffect } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { Redirect, useRouteParams } from '#features/shell/navigation.tsx';
import { SignupPage } from '#features/signup/kit/index.ts';
import { OUTLET_PICKER_HREF, REGISTER_HREF } from '#services/navigation/paths.ts';
import {
  OWNER_WIZARD_STEPS,
  type OwnerWizardStep,
  openingStep,
  ownerWizardHref,
  readWizardProgress,
} from '#services/outlets/setup/wizard-steps.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { succeedOutletLaunch } from '#state/outlet-launch-store.ts';
import { LoadState } from '#ui/index.ts';
import { FinishStep } from './finish-step.tsx';
import { BrandingStep, ProductsStep, VerificationStep } from './optional-steps.tsx';
import { AudienceStep, ProfileStep, StoreContactStep, StoreDetailsStep } from './required-steps.tsx';
import type { StepProps } from './step-page.tsx';

/**
 * The Record type makes a step without a component a compile error. The order here means nothing;
 * the sequence comes from OWNER_WIZARD_STEPS.
 */
const STEPS: Record<OwnerWizardStep, ComponentType<StepProps>> = {
  profile: ProfileStep,
  'store-details': StoreDetailsStep,
  audience: AudienceStep,
  branding: BrandingStep,
  products: ProductsStep,
  verification: VerificationStep,
  store: StoreContactStep,
  finish: FinishStep,
};

/**
 * Reads the progress once, because its only use is to choose the redirect.
 */
function Opening({ store }: StepProps) {
  const progress = useLocalQuery((db) => readWizardProgress(store, db), [store], { once: true });
  return (
    <SignupPage title="Set up your store" description={store.name}>
      <LoadState of={progress}>{(done) => <Redirect href={ownerWizardHref(openingStep(done, store.id))} />}</LoadState>
    </SignupPage>
  );
}

export function OwnerWizardScreen() {
  const store = useAuthStore((state) => (state.isAuthenticated ? state.selectedStore : null));
  const { role } = usePermission();
  const asked = useRouteParams().step;
  useEffect(succeedOutletLaunch, []);
  if (!store) return <Redirect href={OUTLET_PICKER_HREF} />;
  // An empty role does not redirect, so an owner is not sent away before the role is known.
  if (role && role !== 'owner') return <Redirect href={REGISTER_HREF} />;
  // A step in the address that is not in the list, such as 'foo', finds nothing and falls through
  // to Opening.
  const step = OWNER_WIZARD_STEPS.find((id) => id === asked);
  const Step = step ? STEPS[step] : Opening;
  // The key remounts the step when the store changes, so that typed values and errors of one store
  // do not carry over to another.
  return <Step key={store.id} store={store} />;
}
