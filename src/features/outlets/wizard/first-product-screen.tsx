/*
 * Guides the owner of a store without products to a first one, and confirms once there is one. The
 * same screen serves the wizard and the catalogue: the route flag decides where Back leads,
 * whether skipping is offered and what the closing button does. The product count and both wizard
 * actions come from useFirstProduct, and nothing but a placeholder shows until its count has
 * loaded.
 */
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { SignupPrimaryButton } from '#features/signup/kit/controls.tsx';
import { ownerWizardHref } from '#services/outlets/setup/wizard-steps.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, Page, Placeholder, Row, Stack, Text } from '#ui/index.ts';
import { ProductsReady, useFirstProduct } from './first-product.tsx';
import { ProductExampleCard } from './product-example-card.tsx';

export function FirstProductScreen() {
  // Only the exact text '1' counts as coming from the wizard.
  const inWizard = useRouteParams().fromWizard === '1';
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const goBack = useSafeBackHandler(inWizard ? ownerWizardHref('products') : '/merchant/catalogs');
  const { count, loading, finish, skip } = useFirstProduct(storeId);

  // The flag is passed on in the address, so that the product form also knows it was opened from
  // the wizard.
  const add = (
    <SignupPrimaryButton
      label="Add to catalog"
      onPress={() => router.push(inWizard ? '/product/create?fromWizard=1' : '/product/create')}
    />
  );

  // Inside the wizard the page gets no back handler of its own, because the labelled "Back to
  // setup" button below takes that part with the same goBack. The add button sits in the footer
  // only once the count is known to be 0.
  return (
    <Page maxWidth={640} onBack={inWizard ? undefined : goBack} footer={!loading && count === 0 && add}>
      {inWizard && (
        <Row>
          <Button variant="ghost" size="sm" icon="chevron-back" title="Back to setup" onPress={goBack} />
        </Row>
      )}
      {loading && <Placeholder of="form" />}
      {!loading && count > 0 && (
        <Stack gap="group">
          <ProductsReady count={count} />
          <SignupPrimaryButton
            label={inWizard ? 'Continue setup' : 'Done'}
            loading={finish.busy}
            onPress={inWizard ? finish.run : goBack}
          />
        </Stack>
      )}
      {!loading && count === 0 && (
        <>
          <Stack gap="xs">
            <Text as="h2" variant="lg" weight="bold">
              Add your first product
            </Text>
            <Text as="p" tone="muted">
              Products land on your merchant Main catalog so every outlet can sell the same masters. Use the example
              below as a guide — barcode, SKU, units, and price help checkout and marketplace listings work smoothly.
            </Text>
          </Stack>
          <ProductExampleCard />
          <Banner icon="bulb-outline">
            Later you can manage all product masters from Control Centre and publish them to outlets. Barcode and
            selling price make checkout much faster on day one.
          </Banner>
          {inWizard && (
            <SignupPrimaryButton
              variant="secondary"
              label="Skip for now"
              loading={skip.busy}
              onPress={storeId ? skip.run : goBack}
            />
          )}
        </>
      )}
    </Page>
  );
}
