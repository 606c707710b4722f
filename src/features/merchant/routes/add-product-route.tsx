/*
 * Shows a spinner while it looks up where to go, then replaces itself with that page, so Back does
 * not return to the spinner. When the lookup yields no link, the catalog's product list opens
 * instead.
 */
import { useEffect } from 'react';
import { catalogProductsHref, resolveAddProductMasterHref } from '#features/catalog/catalog-links.ts';
import { router } from '#features/shell/navigation.tsx';
import { attempt } from '#lib/attempt.ts';
import { Spinner, Stack } from '#ui/index.ts';
import { MerchantPage } from '../kit/index.ts';
import { useActiveMerchantId } from '../use-active-merchant.ts';

/** Forwards to the product form of the business's default catalog. */
export function AddProductRoute() {
  const { merchantId, loading } = useActiveMerchantId();
  useEffect(() => {
    if (loading) return;
    // Cleared when the merchant changes or the screen closes, so that a late answer cannot
    // navigate away from wherever the user is by then.
    let wanted = true;
    void attempt('[AddProduct] Failed to find the catalog', () => resolveAddProductMasterHref(merchantId)).then(
      (href) => wanted && router.replace(href ?? catalogProductsHref()),
    );
    return () => {
      wanted = false;
    };
  }, [merchantId, loading]);
  return (
    <MerchantPage>
      <Stack align="center" padding={96} style={{ color: 'var(--primary)' }}>
        <Spinner size={32} label="Loading" />
      </Stack>
    </MerchantPage>
  );
}
