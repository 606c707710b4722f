import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { type ResolvedTaxConfig, resolveStoreTaxConfig, type StoreTaxSource } from '#lib/trade/money/tax-config.ts';

const TAX_SOURCE_SQL = `
  SELECT s.*, ss.tax_configuration FROM stores s LEFT JOIN store_settings ss ON ss.store_id = s.id WHERE s.id = ?`;

/** Null when the device doesn't know the outlet: a sale must then wait rather than go untaxed. */
export async function loadOutletTax(storeId: string, db?: LocalDb): Promise<ResolvedTaxConfig | null> {
  const source = await withLocalDb((db) => db.first<StoreTaxSource>(TAX_SOURCE_SQL, [storeId]), db);
  return source && resolveStoreTaxConfig(source);
}
