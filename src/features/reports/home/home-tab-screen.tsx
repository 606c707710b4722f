/*
 * Chooses what the home tab shows: the field home in a field workspace, the retail home otherwise.
 * For a signed-in user with an outlet it waits behind a spinner until the workspace mode is
 * hydrated; without either there is no wait.
 */
import { lazy, Suspense } from 'react';
import { useAuthStore } from '#state/auth-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { ScreenWrapper, Spinner, Stack } from '#ui/index.ts';
import { RetailHome } from './retail-home.tsx';

// A till never loads the road's screens.
const AgentsHome = lazy(async () => ({ default: (await import('#features/field/home/agents-home.tsx')).AgentsHome }));

export function HomeTabScreen() {
  const isInOutlet = useAuthStore((state) => Boolean(state.user?.id && state.selectedStore));
  const hydrated = useWorkspaceModeStore((state) => state.hydrated);
  const inField = useWorkspaceModeStore(isFieldWorkspace);

  // A rep must not see the till's home flash by.
  if (isInOutlet && !hydrated) {
    return (
      <ScreenWrapper>
        <Stack grow align="center" justify="center">
          <Spinner />
        </Stack>
      </ScreenWrapper>
    );
  }
  // Suspense has no fallback here, so nothing shows in its place while AgentsHome is being
  // fetched.
  return inField ? (
    <Suspense>
      <AgentsHome />
    </Suspense>
  ) : (
    <RetailHome />
  );
}
