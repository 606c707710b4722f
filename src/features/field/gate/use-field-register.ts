import { useEffect } from 'react';
import { attempt } from '#lib/attempt.ts';
import { router, useAddress } from '#platform/navigation.ts';
import { fieldActionBeginHref } from '#services/field/field-links.ts';
import { canOpenFieldRegister } from '#services/till/checkout/field-sell-gate.ts';
import { useCartStore } from '#state/cart-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { useFieldIds } from './field-actor.ts';

/** Most tills never see a visit. */
const followOpenVisit = async (storeId: string, userId: string) =>
  (await import('#services/field/visits/cart-visit.ts')).followOpenVisit(storeId, userId);

/** A rep sells at a visit. One who comes to the register without any is led to begin it. */
export function useFieldRegisterGuard(): void {
  const { storeId, userId } = useFieldIds();
  const inField = useWorkspaceModeStore(isFieldWorkspace);
  useEffect(() => {
    const { activeVisit } = useCartStore.getState();
    // Left from a day on the road, it would keep this till on the van's stock.
    if (activeVisit && !inField && storeId && userId)
      void attempt('[FieldRegister] Visit check failed:', () => followOpenVisit(storeId, userId));
    if (canOpenFieldRegister({ isFieldWorkspace: inField, ...activeVisit })) return;
    const { customerId } = useCartStore.getState().checkout;
    let isShown = true;
    // The register stays in view while the next screen's code comes, and must not lead a rep back from there.
    const { pathname } = useAddress.getState();
    void attempt('[FieldRegister] Visit check failed:', async () => {
      const visit = await followOpenVisit(storeId, userId);
      const isAtShop = visit && (customerId ?? visit.customer_id) === visit.customer_id;
      if (!isShown || isAtShop || useAddress.getState().pathname !== pathname) return;
      router.replace(fieldActionBeginHref({ customerId, action: 'van_sale' }));
    });
    return () => {
      isShown = false;
    };
  }, [inField, storeId, userId]);
}
