import { SyncProvider } from '#features/sync/sync-provider.tsx';
import { ActionSheetProvider, GlobalToast } from '#ui/index.ts';
import { AppOverlays } from './app-overlays.tsx';
import { useBoot } from './boot/boot.ts';
import { ErrorBoundary } from './error-page.tsx';
import { Screens } from './routing/screens.tsx';

export function RootLayout() {
  const { authReady } = useBoot();
  return (
    <ErrorBoundary>
      <ActionSheetProvider>
        {authReady && (
          <SyncProvider>
            <Screens />
            <AppOverlays />
          </SyncProvider>
        )}
        <GlobalToast />
      </ActionSheetProvider>
    </ErrorBoundary>
  );
}
