import { dbHooks } from '#db/hooks.ts';
import { sessionEnded } from '#services/auth/hooks.ts';
import { useOnboardingStore } from '#stores/onboarding-store.ts';
import { isOutletLaunchActive } from '#stores/outlet-launch-store.ts';

export function wireOutlets(): void {
  dbHooks.hang({ isOutletLaunchActive });
  sessionEnded.subscribe(useOnboardingStore.getState().reset);
}
