/*
 * Draws the app's outer frame. Screens and overlays mount once useBoot reports authReady, while
 * the toast and the cover stand outside that condition, and the cover stays in its loading state
 * until appReady.
 */
import { ActionSheetProvider, GlobalToast } from '#ui/index.ts';
import { AppOverlays } from './app-overlays.tsx';
import { useBoot } from './boot/boot.ts';
import { RoyalBlueCrossfadeScreen } from './boot/startup-cover.tsx';
import { ErrorBoundary } from './error-page.tsx';
import { Screens } from './routing/screens.tsx';

export function RootLayout() {
  const { authReady, appReady } = useBoot();
  return (
    <ErrorBoundary>
      <ActionSheetProvider>
        {authReady && (
          <>
            <Screens />
            <AppOverlays />
          </>
        )}
        <GlobalToast />
        <RoyalBlueCrossfadeScreen isLoading={!appReady} />
      </ActionSheetProvider>
    </ErrorBoundary>
  );
}
