/*
 * Holds a signup step back until there is a store for it to work on. Demo mode or a selected store
 * shows the children at once. Otherwise a signed-in user sees a loading state under the same step
 * while the query resumes the new store, and anybody else goes to the root route.
 */
import type { ReactNode } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { Redirect } from '#features/shell/navigation.tsx';
import { cloudQuery } from '#services/cloud/query.ts';
import { resumeNewStore } from '#services/outlets/signup/new-store.ts';
import { useAuthStore } from '#state/auth-store.ts';
import type { OnboardingStepId } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { LoadState } from '#ui/index.ts';
import { SignupStepContainer } from '../kit/index.ts';

const newStoreQuery = cloudQuery({ name: 'signup/new-store', fetch: (_: Record<string, never>) => resumeNewStore() });

/** Around a step that works on the store just created: a reload forgets that store until it is downloaded. */
export function WithNewStore({ stepId, children }: { stepId: OnboardingStepId; children: ReactNode }) {
  const { selectedStore, isAuthenticated } = useAuthStore();
  const isReady = useOnboardingStore(({ isDemoMode }) => isDemoMode) || selectedStore !== null;
  // Real arguments are passed only for a signed-in user who has no selected store yet.
  const found = useCloudQuery(newStoreQuery, isReady || !isAuthenticated ? null : {});
  // Stands before the redirect, since demo mode counts as ready even when nobody is signed in.
  if (isReady) return children;
  // Compares with `false` itself: `data` that is still undefined during loading must not send the
  // user away.
  if (!isAuthenticated || found.data === false) return <Redirect href="/" />;
  return (
    <SignupStepContainer stepId={stepId}>
      <LoadState of={found}>{() => null}</LoadState>
    </SignupStepContainer>
  );
}
