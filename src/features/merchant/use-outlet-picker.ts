import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { knownCurrency } from '#lib/money.ts';
import { currencyOf } from '#services/merchant/outlets.ts';
import { userOutletsQuery } from '#services/merchant/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useActiveMerchantId, useIsInControlCentre } from './use-active-merchant.ts';

/** The money of the business that this screen works for. */
export function useBusinessCurrency(): string {
  const { merchantId } = useActiveMerchantId();
  const open = useAuthStore((state) => state.selectedStore);
  const outlets = useCloudQuery(userOutletsQuery, {}).data ?? [];
  const isOpens = Boolean(open?.currency_code) && (open?.merchant_id ?? merchantId) === merchantId;
  return (isOpens && open?.currency_code) || currencyOf(outlets, merchantId);
}

/** The money of an outlet, which may stand in another country than the others of its business. */
export function useOutletCurrency(): (storeId: string | null | undefined) => string {
  const ofBusiness = useBusinessCurrency();
  const outlets = useCloudQuery(userOutletsQuery, {}).data ?? [];
  return (storeId) => outlets.find(({ id }) => id === storeId)?.currencyCode ?? ofBusiness;
}

/** The Control Centre opened this page, which has its address at the till, for another business than the open outlet's. */
export function useIsForAnotherBusiness(): boolean {
  const { merchantId } = useRouteParams();
  const ofOpen = useAuthStore((state) => state.selectedStore?.merchant_id);
  return Boolean(merchantId && ofOpen && merchantId !== ofOpen);
}

/**
 * The outlets that this screen can work at, and the one that it does. In the Control Centre they are the business's, and
 * the chosen one, the open one or the first; at a till and in the field there is only the open one.
 */
export function useMerchantOutletPicker() {
  const merchant = useActiveMerchantId();
  const inControlCentre = useIsInControlCentre();
  const isAway = useIsForAnotherBusiness();
  const listed = useCloudQuery(userOutletsQuery, {});
  const open = useAuthStore((state) => state.selectedStore);
  const [chosenId, setManagedStoreId] = useState<string>();

  const { merchantId } = merchant;
  const isBound = open !== null && !inControlCentre && !isAway;
  const loading = !isBound && (merchant.loading || listed.loading);
  const openOnly = open
    ? [{ id: open.id, name: open.name, merchantId: open.merchant_id ?? merchantId, currencyCode: open.currency_code }]
    : [];
  const known = listed.data?.length ? listed.data : openOnly;
  const ofBusiness = () => known.filter((outlet) => !merchantId || outlet.merchantId === merchantId);
  const outlets = (isBound ? openOnly : merchant.loading ? [] : ofBusiness()).map(({ id, name, currencyCode }) => ({
    id,
    name,
    currency: knownCurrency(currencyCode),
  }));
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
