import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { resolveStoreTaxConfig, type StoreTaxSource } from '#lib/trade/money/tax-config.ts';
import { loadOutletTax } from '#services/sales/outlet-tax.ts';

type Outlet = StoreTaxSource & { id?: string | null };

/** The tax that the outlet's prices hold, read as the till reads it and kept current. */
export function useStoreTaxPreview(outlet: Outlet | null | undefined) {
  const id = outlet?.id;
  const read = async () => ({ id, tax: id ? await loadOutletTax(id) : null });
  const stored = useLocalQuery(['store_settings', 'stores'], read, [id, outlet?.tax_included, outlet?.tax_rate]);
  const { taxRate, taxEnabled, components } =
    (stored.data?.id === id && stored.data?.tax) || resolveStoreTaxConfig({ ...outlet });
  return { taxRate, taxEnabled, components, loading: stored.loading };
}
