import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { pickDefaultCatalog, readOutletCatalog } from '#services/catalog/outlet-catalog.ts';
import { merchantCatalogsQuery } from '#services/catalog/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useMerchantOutletPicker } from '../../use-outlet-picker.ts';

/** Where an import goes: the catalog that takes its products, and the outlet that they are for. */
export function useImportTarget(merchantId: string) {
  const params = useRouteParams();
  const openId = useAuthStore(({ selectedStore: open }) =>
    open && (open.merchant_id ?? merchantId) === merchantId ? open.id : null,
  );
  // The guided set-up sends somebody here for an outlet that need not be the open one.
  const { outlets } = useMerchantOutletPicker();
  const setUp = outlets.find(({ id }) => id === params.storeId);
  const originStoreId = setUp?.id ?? openId;
  const storeId = originStoreId === openId ? openId : null;

  const catalogs = useCloudQuery(merchantCatalogsQuery, { merchantId });
  const outlet = useLocalQuery(async (db) => (storeId ? readOutletCatalog(storeId, db) : null), [storeId]);
  const [chosenId, chooseCatalog] = useState<string>();
  const usable = catalogs.data?.filter(({ is_active }) => is_active !== false) ?? [];
  const ofOutlet = usable.find(({ assigned_stores }) => assigned_stores.some(({ id }) => id === originStoreId));
  const catalogId = chosenId || outlet.data?.catalogId || ofOutlet?.id || pickDefaultCatalog(usable)?.id || null;
  return { outlets, setUp, originStoreId, storeId, catalogs, usable, catalogId, chooseCatalog };
}
