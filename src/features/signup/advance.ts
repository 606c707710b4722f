import { getStep, replaceOnboardingRoute } from '#stores/onboarding-steps.ts';
import { useOnboardingStore } from '#stores/onboarding-store.ts';

export const FIRST_STORE_SETUP = '/(auth)/store-setup?firstStore=1';

/** Completes the step on screen and opens the next. */
export function advance(): void {
  useOnboardingStore.getState().goToNext();
  replaceOnboardingRoute(getStep(useOnboardingStore.getState().currentStep).route);
}
