/*
 * Redirects to the price-books tab with the partner's id encoded into the query; a missing id
 * leaves `partner` empty.
 */
import { Redirect, useRouteParams } from '#features/shell/navigation.tsx';

export default function PartnerBookAddress() {
  const partner = encodeURIComponent(useRouteParams().id ?? '');
  return <Redirect href={`/merchant/merchant-hub/assets?tab=price-books&partner=${partner}`} />;
}
