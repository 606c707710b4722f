import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { userOutletsQuery } from '#services/merchant/queries.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { useActiveMerchantId } from './use-active-merchant.ts';

/** The active business's outlets, and the one that this screen manages: the chosen, the open, or the first. */
export function useMerchantOutletPicker() {
  const merchant = useActiveMerchantId();
  const listed = useCloudQuery(userOutletsQuery, {});
  const open = useAuthStore((state) => state.selectedStore);
  const [chosenId, setManagedStoreId] = useState<string>();

  const { merchantId } = merchant;
  const loading = merchant.loading || listed.loading;
  const openOnly = open ? [{ id: open.id, name: open.name, merchantId: open.merchant_id ?? merchantId }] : [];
  const known = listed.data?.length ? listed.data : openOnly;
  const outlets = (merchant.loading ? [] : known)
    .filter((outlet) => !merchantId || outlet.merchantId === merchantId)
    .map(({ id, name }) => ({ id, name }));
  const withId = (id?: string) => outlets.find((outlet) => outlet.id === id);
  const selectedOutlet = withId(chosenId) ?? withId(open?.id) ?? outlets[0] ?? null;

  return {
    outlets,
    storeId: selectedOutlet?.id ?? null,
    selectedOutlet,
    setManagedStoreId,
    needsPicker: outlets.length > 1,
    empty: !loading && outlets.length === 0,
    loading,
    merchantId,
  };
}
