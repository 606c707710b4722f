/*
 * Tells whether a product belongs to a business other than the open outlet's, and offers the way
 * to another outlet when a product cannot be shown.
 */
import { useIsForAnotherBusiness } from '#features/merchant/use-outlet-picker.ts';
import { router } from '#features/shell/navigation.tsx';
import { useAddress } from '#platform/navigation.ts';
import { captureInitialDeepLink } from '#services/navigation/deep-link.ts';
import { OUTLET_PICKER_HREF } from '#services/navigation/paths.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Button, Obstacle } from '#ui/index.ts';

/** After a switch, here or in another tab, Back leads to pages of the last outlet. */
export function useIsElsewhere(merchantId: string | null | undefined): boolean {
  const isAway = useIsForAnotherBusiness();
  const business = useAuthStore((state) => state.selectedStore?.merchant_id);
  // False while either side is unknown, and also when the page is knowingly open for another
  // business.
  return Boolean(!isAway && business && merchantId && merchantId !== business);
}

function chooseOutlet(): void {
  const { pathname, search } = useAddress.getState();
  // Has to run before the replace, after which the address would be the picker's and the way back
  // to this product lost.
  captureInitialDeepLink(pathname + search);
  router.replace(OUTLET_PICKER_HREF);
}

export const ProductNotHere = ({ title = 'This outlet does not have this product' }: { title?: string }) => (
  <Obstacle icon="cube-outline" title={title} reason="Open an outlet that sells it, and change it there.">
    <Button size="sm" title="Choose an outlet" onPress={chooseOutlet} />
  </Obstacle>
);
