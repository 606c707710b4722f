import { dbHooks } from '#db/hooks.ts';
import { sessionEnded } from '#services/auth/hooks.ts';
import { navigationHooks } from '#services/navigation/hooks.ts';
import { resolveWorkspaceLanding } from '#services/outlets/entry/workspace-landing.ts';
import { useOnboardingStore } from '#stores/onboarding-store.ts';
import { isOutletLaunchActive } from '#stores/outlet-launch-store.ts';

export function wireOutlets(): void {
  dbHooks.hang({ isOutletLaunchActive });
  sessionEnded.subscribe(useOnboardingStore.getState().reset);
  navigationHooks.hang({
    enterOutletAndNavigate: async (outlet) =>
      (await import('#services/outlets/entry/launch.ts')).enterOutletAndNavigate(outlet),
    resolveWorkspaceLanding,
  });
}
