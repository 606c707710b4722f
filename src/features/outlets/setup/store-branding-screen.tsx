/*
 * Puts the branding picker on a page of its own, filled with the selected store's current images.
 * Back and continue share one handler, so finishing the picker also leaves the page.
 */
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useAuthStore } from '#state/auth-store.ts';
import { Card, Page } from '#ui/index.ts';
import { StoreBrandingPicker } from './store-branding-picker.tsx';

export function StoreBrandingScreen() {
  const store = useAuthStore((state) => state.selectedStore);
  const goBack = useSafeBackHandler();
  return (
    <Page eyebrow={store?.name} onBack={goBack} maxWidth={640}>
      <Card>
        <StoreBrandingPicker
          initialLogoUrl={store?.logo_url}
          initialBannerUrl={store?.banner_image_url}
          onContinue={goBack}
        />
      </Card>
    </Page>
  );
}
