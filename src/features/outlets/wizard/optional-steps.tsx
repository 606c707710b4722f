/*
 * Holds the wizard steps that an owner may pass without completing: branding, products and
 * business verification. Each wraps its content in StepPage and moves on by way of leaveStep or
 * the actions of useFirstProduct. The footers follow what the store already has, so the same step
 * offers either to continue or to skip.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { SignupLinkButton, SignupPrimaryButton } from '#features/signup/kit/index.ts';
import { BusinessVerificationForm, startingFrom } from '#features/verification/business-verification-form.tsx';
import { outletBusinessQuery } from '#services/outlets/setup/queries.ts';
import { hasHandedInAll } from '#services/outlets/verification/business-papers.ts';
import { Banner, LoadState, Placeholder } from '#ui/index.ts';
import { StoreBrandingPicker } from '../setup/store-branding-picker.tsx';
import { ProductsReady, useFirstProduct } from './first-product.tsx';
import { leaveStep, StepPage, type StepProps } from './step-page.tsx';

/**
 * There is no footer here, as the picker itself calls onContinue when the owner is ready to move
 * on.
 */
export const BrandingStep = ({ store }: StepProps) => (
  <StepPage step="branding">
    <StoreBrandingPicker
      embedded
      initialLogoUrl={store.logo_url}
      initialBannerUrl={store.banner_image_url}
      onContinue={() => leaveStep('branding', store.id)}
    />
  </StepPage>
);

/**
 * With a count above 0 one button finishes the step; at 0 the choice is to add a product or to
 * skip. During loading the footer stays empty, so that neither set flashes up before the count is
 * known.
 */
export function ProductsStep({ store }: StepProps) {
  const { count, loading, finish, skip } = useFirstProduct(store.id);
  return (
    <StepPage
      step="products"
      footer={
        !loading &&
        (count > 0 ? (
          <SignupPrimaryButton label="Continue setup" loading={finish.busy} onPress={finish.run} />
        ) : (
          <>
            <SignupPrimaryButton label="Add a product" onPress={() => router.push('/product/create?fromWizard=1')} />
            <SignupPrimaryButton variant="secondary" label="Skip for now" loading={skip.busy} onPress={skip.run} />
          </>
        ))
      }
    >
      {loading && <Placeholder of="form" />}
      {!loading && count > 0 && <ProductsReady count={count} />}
      {!loading && count === 0 && (
        <>
          <Banner icon="cube-outline">
            {store.name} has nothing to sell yet. A name and a price are all it takes.
          </Banner>
          <SignupLinkButton label="See an example" onPress={() => router.push('/product/first?fromWizard=1')} />
        </>
      )}
    </StepPage>
  );
}

/**
 * The footer does not wait for the business to load, so the owner can leave this step at once,
 * even when the query fails or finds no business.
 */
export function VerificationStep({ store }: StepProps) {
  const business = useCloudQuery(outletBusinessQuery, { id: store.id });
  // False while loading, after a failure and for a store without a business. It changes only the
  // button's look and label: "Continue" and "Skip for now" both leave the step in the same way.
  const submitted = Boolean(business.data && hasHandedInAll(business.data));
  return (
    <StepPage
      step="verification"
      footer={
        <SignupPrimaryButton
          variant={submitted ? 'primary' : 'secondary'}
          label={submitted ? 'Continue' : 'Skip for now'}
          onPress={() => leaveStep('verification', store.id)}
        />
      }
    >
      <LoadState shape="form" of={business}>
        {(found) =>
          found ? (
            <BusinessVerificationForm
              businessId={found.businessId}
              {...startingFrom(found)}
              onUpdated={business.reload}
            />
          ) : (
            <Banner tone="warning">This store is not linked to a business yet. You can verify it later.</Banner>
          )
        }
      </LoadState>
    </StepPage>
  );
}
