import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { loadOutletTax } from '#services/sales/outlet-tax.ts';
import type { ResolvedTaxConfig } from '#services/sales/tax-config.ts';
import { activeStoreId, useAuthStore } from '#stores/auth-store.ts';

/** Undefined until the current outlet's settings are read. */
export function useOutletTax(): ResolvedTaxConfig | undefined {
  const storeId = useAuthStore(activeStoreId);
  const tax = useLocalQuery(['stores', 'store_settings'], async () => (storeId ? loadOutletTax(storeId) : null), [
    storeId,
  ]);
  return tax.loading ? undefined : (tax.data ?? undefined);
}
