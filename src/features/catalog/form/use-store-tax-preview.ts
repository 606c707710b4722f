/*
 * Reads an outlet's stored tax settings from the local database and, until they are there, works
 * them out from the outlet object itself.
 */
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { resolveStoreTaxConfig, type StoreTaxSource } from '#lib/trade/money/tax-config.ts';
import { loadOutletTax } from '#services/sales/outlet-tax.ts';

type Outlet = StoreTaxSource & { id?: string | null };

/** The tax that the outlet's prices hold, read as the till reads it and kept current. */
export function useStoreTaxPreview(outlet: Outlet | null | undefined) {
  const id = outlet?.id;
  // The id travels with the result, so that the check below can tell an answer for this outlet
  // from one left over from the previous outlet.
  const read = async (db?: LocalDb) => ({ id, tax: id ? await loadOutletTax(id, db) : null });
  // The outlet's own tax fields are dependencies so that an edit to them triggers a new read.
  const stored = useLocalQuery(read, [id, outlet?.tax_included, outlet?.tax_rate]);
  const { taxRate, taxEnabled, components } =
    (stored.data?.id === id && stored.data?.tax) || resolveStoreTaxConfig({ ...outlet });
  return { taxRate, taxEnabled, components, loading: stored.loading };
}
