import { usePermission } from '#features/auth/use-permission.ts';
import { useMerchantOutletPicker } from '#features/merchant/use-outlet-picker.ts';
import { useAuthStore } from '#stores/auth-store.ts';

/** The outlet that the calls go through: always one of the active business, or they would write into another. */
function usePriceBookOutletId() {
  const { outlets, selectedOutlet, merchantId, loading } = useMerchantOutletPicker();
  const currentId = useAuthStore((state) => state.currentStoreId);
  const outlet = outlets.find(({ id }) => id === currentId) ?? selectedOutlet;
  return { merchantId, storeId: outlet?.id ?? null, outletName: outlet?.name, resolving: !outlet && loading };
}

export function usePartnersScope() {
  const { resolving, ...place } = usePriceBookOutletId();
  const { can, loading, unresolved } = usePermission(place.storeId);
  return {
    ...place,
    loading: resolving || (place.storeId !== null && (loading || unresolved)),
    canRead: can('partners', 'read'),
    canCreate: can('partners', 'create'),
    canUpdate: can('partners', 'update'),
    canDelete: can('partners', 'delete'),
    canReadBooks: can('price_books', 'read'),
    canUpdateBooks: can('price_books', 'update'),
  };
}

/** The scope once it has an outlet. */
export type PartnersScope = ReturnType<typeof usePartnersScope> & { storeId: string };
