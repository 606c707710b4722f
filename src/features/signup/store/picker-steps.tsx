// The two steps that wrap a picker of the outlet's set-up.
import { StoreBrandingPicker } from '#features/outlets/setup/store-branding-picker.tsx';
import { StoreCategoryPicker } from '#features/outlets/setup/store-category-picker.tsx';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { firstText } from '#lib/values.ts';
import { noteAskedStep } from '#services/outlets/setup/wizard-steps.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { getStep, replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { advance } from '../advance.ts';
import { SignupPage, SignupStepContainer } from '../kit/index.ts';
import { WithNewStore } from './with-new-store.tsx';

/**
 * The pictures start from the selected store, not from the wizard's answers, and a missing store
 * gives no logo.
 */
export function StoreBrandingStep() {
  const store = useAuthStore((state) => state.selectedStore);
  return (
    <WithNewStore stepId="store-branding">
      <SignupStepContainer stepId="store-branding">
        <StoreBrandingPicker
          embedded
          initialLogoUrl={store?.logo_url ?? null}
          initialBannerUrl={firstText(store?.banner_image_url)}
          onContinue={() => {
            // The step is noted under the selected store's id before the route is replaced, while
            // this screen still has that store at hand.
            noteAskedStep('branding', store?.id);
            replaceOnboardingRoute('/(auth)/store-category');
          }}
        />
      </SignupStepContainer>
    </WithNewStore>
  );
}

/** The business's home opens it too, for an outlet that has no channel. */
export function StoreCategoryStep() {
  // All hooks stand above the hub's early return, since React needs the same ones in the same
  // order at each render.
  const { from, storeId } = useRouteParams();
  const { data, updateData } = useOnboardingStore();
  const backToHub = useSafeBackHandler('/merchant');

  // From the hub there is no wizard to move along: the picker starts without a category, asks for
  // the store type too, and both saving and Back lead out through backToHub. It also goes without
  // WithNewStore, which wraps the wizard's own version below.
  if (from === 'hub') {
    const { title, description } = getStep('store-category');
    return (
      <SignupPage title={title} description={description} onBack={backToHub}>
        <StoreCategoryPicker showStoreTypeScope storeId={storeId} initialCategoryId={null} onSaved={backToHub} />
      </SignupPage>
    );
  }
  return (
    <WithNewStore stepId="store-category">
      <SignupStepContainer stepId="store-category">
        <StoreCategoryPicker
          // Whoever adds an outlet to their business was asked with its address.
          showStoreTypeScope={!data.isAddingStoreForSelf}
          storeId={storeId}
          initialCategoryId={data.platformChannelId ?? data.platformCategoryId}
          onSaved={({ platformChannelId }) => {
            // One id is stored under both names, so initialCategoryId above finds the same choice
            // whichever it reads. It is saved before advancing, so that a return to this step
            // shows it as picked.
            updateData({ platformChannelId, platformCategoryId: platformChannelId });
            advance('store-category');
          }}
        />
      </SignupStepContainer>
    </WithNewStore>
  );
}
