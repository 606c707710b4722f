/*
 * Shows business verification as a step of the sign-up. The selected store's business is read from
 * the cloud and fills the form; when it can't be had, a card gives the reason and offers to
 * continue. Demo mode skips that read and uses fixed sample values. Both continue buttons run
 * goOn, so the step never holds up the sign-up.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { SignupInfoCard, SignupPrimaryButton, SignupStepContainer } from '#features/signup/kit/index.ts';
import { WithNewStore } from '#features/signup/store/with-new-store.tsx';
import { errorMessage } from '#lib/values.ts';
import { outletBusinessQuery } from '#services/outlets/setup/queries.ts';
import { noteAskedStep } from '#services/outlets/setup/wizard-steps.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { Spinner, Stack, Text } from '#ui/index.ts';
import { BusinessVerificationForm, startingFrom } from './business-verification-form.tsx';

const NO_BUSINESS = 'Business record not found yet. Continue and verify later from Settings.';

/**
 * Gives no status and no documents, so the form starts as not started with nothing uploaded. The
 * business type makes the legal name field appear.
 */
const SAMPLE = {
  businessId: 'demo-merchant-id',
  businessName: 'Demo Provisions',
  initialEntityType: 'business',
  initialLegalName: 'Demo Provisions Limited',
  initialTin: 'C0012345678',
} as const;

/**
 * Runs on a press, outside any component, so it reads the store selected at that moment with
 * getState instead of a hook.
 */
function goOn(): void {
  noteAskedStep('verification', useAuthStore.getState().selectedStore?.id);
  replaceOnboardingRoute('/(auth)/store-branding');
}

function OutletVerification() {
  const store = useAuthStore((state) => state.selectedStore);
  const business = useCloudQuery(outletBusinessQuery, store && { id: store.id });
  // Data is tested before loading: if earlier data is still held during a reload, the form stays
  // mounted and keeps what was typed.
  if (business.data) {
    const { businessId } = business.data;
    return (
      <BusinessVerificationForm businessId={businessId} {...startingFrom(business.data)} onUpdated={business.reload} />
    );
  }
  // Loading counts only when a store is selected. Without one the card below appears instead of a
  // spinner.
  if (store && business.loading) {
    return (
      <Stack align="center" padding="group">
        <Spinner size={32} />
        <Text tone="muted">Loading verification details…</Text>
      </Stack>
    );
  }
  // A read error is shown before either of these texts. The missing network comes next, and
  // NO_BUSINESS covers the rest, including no selected store.
  const obstacle = business.needsNetwork ? 'Connect to the internet to verify your business.' : NO_BUSINESS;
  return (
    <Stack>
      <SignupInfoCard tone="info" title="Verification optional">
        {business.error ? errorMessage(business.error) : obstacle}
      </SignupInfoCard>
      <SignupPrimaryButton variant="secondary" label="Continue without verifying" onPress={goOn} />
    </Stack>
  );
}

/** The sign-up's step. Every way out of it leads on, verified or not. */
export function BusinessVerificationScreen() {
  const isDemo = useOnboardingStore((state) => state.isDemoMode);
  return (
    <WithNewStore stepId="business-verification">
      <SignupStepContainer
        stepId="business-verification"
        footer={<SignupPrimaryButton label="Continue setup" onPress={goOn} />}
      >
        {isDemo ? <BusinessVerificationForm {...SAMPLE} /> : <OutletVerification />}
      </SignupStepContainer>
    </WithNewStore>
  );
}
