import type { ReactNode } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { Redirect } from '#features/shell/navigation.tsx';
import { cloudQuery } from '#services/cloud/query.ts';
import { isStoreWanted, ownsStore } from '#services/outlets/signup/new-store.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';

const ownsStoreQuery = cloudQuery({ name: 'signup/owns-store', fetch: (_: { userId: string }) => ownsStore() });

/** Around the steps towards a new store. Back may lead an owner there, who is asked first whether they want another. */
export function OwnerDetour({ children }: { children: ReactNode }) {
  const userId = useAuthStore(({ user }) => user?.id);
  const isWanted = useOnboardingStore(isStoreWanted);
  const owns = useCloudQuery(ownsStoreQuery, userId && !isWanted ? { userId } : null);
  return owns.data && !isWanted ? <Redirect href="/(auth)/store-confirmation" /> : children;
}
