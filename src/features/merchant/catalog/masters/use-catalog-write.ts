import { usePermission } from '#features/auth/use-permission.ts';
import { CATALOG_MASTER_WRITE_CHECKS, shouldOfferCatalogWriteCta } from '#services/auth/permissions/roles.ts';
import { useMerchantOutletPicker } from '../../use-outlet-picker.ts';

/** What to offer for the masters of the active business, by the rights at one of its own outlets. */
export function useCatalogWrite() {
  const { loading, unresolved, role, can, canAny } = usePermission(useMerchantOutletPicker().storeId);
  return {
    offersWriting: shouldOfferCatalogWriteCta(loading, canAny(CATALOG_MASTER_WRITE_CHECKS), unresolved, role),
    canDelete: can('products', 'delete'),
  };
}
