// Choosing a product of the van, and the unit that it is counted in.
import { holdsSearch } from '#lib/search.ts';
import { firstText } from '#lib/values.ts';
import type { BagStockLine } from '#services/inventory/van-stock.ts';
import { getProductUomStacksLocal, type UomStackRow } from '#services/warehouse/unit-stacks.ts';

export interface CountUom {
  uom_id: string;
  label: string;
  allow_selling: boolean;
  allow_buying: boolean;
  is_default_sell: boolean;
  is_default_buy: boolean;
  is_fractional: boolean;
  conversion_factor: number;
}

export function filterVanBagItems<Line extends Pick<BagStockLine, 'product_name' | 'sku' | 'barcode'>>(
  rows: readonly Line[],
  query: string,
): readonly Line[] {
  return rows.filter((row) => holdsSearch(query, row.product_name, row.sku, row.barcode));
}

/**
 * Keeps the order of the stack, since the defaults and the cycling below go by position.
 */
export function countUomsFromStack(stack: readonly Partial<UomStackRow>[]): CountUom[] {
  const units = new Map<string, CountUom>();
  for (const { uom_id, ...row } of stack) {
    // The first usable row of a unit wins. Rows without an id, and units that may be neither sold
    // nor bought, are left out.
    if (!uom_id || units.has(uom_id) || !(row.allow_selling || row.allow_buying)) continue;
    // Missing flags become false, and a factor that is missing or 0 becomes 1.
    units.set(uom_id, {
      uom_id,
      label: firstText(row.display_name || row.uom_abbreviation || row.uom_name) ?? 'Unit',
      allow_selling: Boolean(row.allow_selling),
      allow_buying: Boolean(row.allow_buying),
      is_default_sell: Boolean(row.is_default_sell),
      is_default_buy: Boolean(row.is_default_buy),
      is_fractional: Boolean(row.is_fractional),
      conversion_factor: row.conversion_factor || 1,
    });
  }
  return [...units.values()];
}

/**
 * A default counts only if its own use is allowed. After the two defaults comes any unit that can
 * be sold, then the first in the list, and null for an empty list.
 */
export const defaultCountUom = (units: readonly CountUom[]): CountUom | null =>
  units.find((unit) => unit.is_default_sell && unit.allow_selling) ??
  units.find((unit) => unit.is_default_buy && unit.allow_buying) ??
  units.find((unit) => unit.allow_selling) ??
  units[0] ??
  null;

/**
 * With three units, index 2 goes to (2 + 1) % 3 = 0. An unknown id has index -1 and so gives the
 * first unit. An empty list makes the index NaN, which ends as null.
 */
export const cycleCountUom = (currentId: string | null | undefined, units: readonly CountUom[]): CountUom | null =>
  units[(units.findIndex((unit) => unit.uom_id === currentId) + 1) % units.length] ?? null;

export async function loadCountUomsForProducts(productIds: readonly string[]): Promise<Map<string, CountUom[]>> {
  // Blank ids drop out and repeated ones are looked up once.
  const ids = [...new Set(productIds.flatMap((id) => firstText(id) ?? []))];
  if (ids.length === 0) return new Map();
  const stacks = await getProductUomStacksLocal(ids);
  // Each id that was looked up gets an entry, with an empty list if it has no stack. The keys are
  // the ids as firstText gives them.
  return new Map(ids.map((id) => [id, countUomsFromStack(stacks.get(id) ?? [])]));
}
