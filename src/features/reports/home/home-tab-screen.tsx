import PlannedScreen from '#features/shell/routing/planned-screen.tsx';
import { useAuthStore } from '#stores/auth-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#stores/workspace-mode-store.ts';
import { ScreenWrapper, Spinner, Stack } from '#ui/index.ts';
import { RetailHome } from './retail-home.tsx';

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
  return inField ? <PlannedScreen /> : <RetailHome />;
}
