/*
 * Redirects to the price update screen and keeps any product ids, encoded: `a,b` travels as
 * `a%2Cb`.
 */
import { Redirect, useRouteParams } from '#features/shell/navigation.tsx';

export default function OldPriceAddress() {
  const ids = useRouteParams().product_ids;
  return (
    <Redirect href={ids ? `/merchant/price-update?product_ids=${encodeURIComponent(ids)}` : '/merchant/price-update'} />
  );
}
