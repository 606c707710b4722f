/*
 * Joins the selected outlet with the user's rights there, so that partner pages read both from one
 * object.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { useMerchantOutletPicker } from '#features/merchant/use-outlet-picker.ts';
import { knownCurrency } from '#lib/money.ts';

export function usePartnersScope() {
  const { selectedOutlet, merchantId, loading: listing } = useMerchantOutletPicker();
  const storeId = selectedOutlet?.id ?? null;
  const { can, loading, unresolved } = usePermission(storeId);
  // With no outlet chosen, only the outlet list decides whether this is still loading. Once there
  // is one, unresolved rights count as loading too, so a refusal is not shown early.
  return {
    merchantId,
    storeId,
    outletName: selectedOutlet?.name,
    currency: knownCurrency(selectedOutlet?.currency),
    loading: storeId === null ? listing : loading || unresolved,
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
