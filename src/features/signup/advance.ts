import { getStep, type OnboardingStepId, replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';

export const FIRST_STORE_SETUP = '/(auth)/store-setup?firstStore=1';

/** Opens the step after `from`. Named, since a step stays on screen while the next loads and may be pressed again. */
export function advance(from: OnboardingStepId): void {
  useOnboardingStore.getState().goToStep(from);
  useOnboardingStore.getState().goToNext();
  replaceOnboardingRoute(getStep(useOnboardingStore.getState().currentStep).route);
}
