/*
 * Asks what an added outlet sells, keeping the answers in the onboarding store. Until there are
 * any, a blank set is made from the business's outlets and catalogs. The section is left out only
 * for a business known to have no outlets; while loading, the count is undefined and the section
 * stays.
 */
import { useEffect } from 'react';
import { type Business, ProductsStep } from '#features/merchant/outlets/add/add-outlet-steps.tsx';
import { blankOutletProducts } from '#services/merchant/add-outlet.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { type Loadable, LoadState } from '#ui/index.ts';
import { SignupSection } from '../kit/index.ts';

function Fields({ business }: { business: Business }) {
  const { data, updateData } = useOnboardingStore();
  const products = data.products ?? blankOutletProducts(business.outlets, business.catalogs);
  // Saves the blank set even if nobody touches a field, so that the form's submit has products to
  // check. It runs after every render, and the guard ends it once products are stored.
  useEffect(() => {
    if (!data.products) updateData({ products });
  });
  return (
    <ProductsStep
      business={business}
      entry={products}
      set={(changes) => updateData({ products: { ...products, ...changes } })}
    />
  );
}

/** What another outlet of a business sells of the goods that are there. */
export const OutletProductsFields = ({ business }: { business: Loadable<Business> }) =>
  business.data?.outlets.length !== 0 && (
    <SignupSection title="What does it sell?">
      <LoadState of={business}>{(known) => <Fields business={known} />}</LoadState>
    </SignupSection>
  );
