/*
 * Supplies the tax settings of the active store. Results are kept in a map by store id outside the
 * hook, so the screens that use it share them, and switching stores asks under another key.
 */
import type { LocalDb } from '#db/types.ts';
import { useKeptQuery } from '#features/shared/use-local-query.ts';
import type { ResolvedTaxConfig } from '#lib/trade/money/tax-config.ts';
import { loadOutletTax } from '#services/sales/outlet-tax.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';

const taxOfOutlets = new Map<string | null, ResolvedTaxConfig | null>();

const load = async (storeId: string | null, db?: LocalDb) => (storeId ? loadOutletTax(storeId, db) : null);

/** Undefined until the current outlet's settings are read. */
export function useOutletTax(): ResolvedTaxConfig | undefined {
  const tax = useKeptQuery(taxOfOutlets, load, useAuthStore(activeStoreId));
  // A null result becomes undefined too: callers can't tell "not read yet" from "no settings".
  return tax.loading ? undefined : (tax.data ?? undefined);
}
