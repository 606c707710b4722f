// Offered to callers to come: where an outlet's stock may lie, how a packed quantity is edited, and quantities in pasted
// texts.
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { isWholeQuantity, roundQuantity } from '#lib/quantity.ts';
import { type StockAuthority, writeStockAuthority } from './floor-stock.ts';
import { locationOptionsFromPlaces } from './location-options.ts';
import { countable, type PackagingUnit } from './packaging.ts';

type Warehouses = Parameters<typeof locationOptionsFromPlaces>[0]['warehouses'];

export const locationOptionsFromWarehouses = (warehouses: Warehouses) => locationOptionsFromPlaces({ warehouses });

type OutletLocation = Pick<Row<'inventory_locations'>, 'id' | 'code' | 'name' | 'is_default_floor'>;

export function getInventoryLocations(storeId: string, db?: LocalDb): Promise<OutletLocation[]> {
  const sql = `SELECT id, code, name, is_default_floor FROM inventory_locations
               WHERE store_id = ? AND deleted_at IS NULL ORDER BY name`;
  return withLocalDb((db) => db.all<OutletLocation>(sql, [storeId]), db);
}

/** In `unit` where that comes out even, else in base units. */
export function fromBaseQuantityForEdit(
  baseQuantity: number,
  unit?: PackagingUnit | null,
  fallback?: PackagingUnit | null,
): { qty: number; unit: PackagingUnit | null } {
  const qty = countable(baseQuantity);
  if (unit && unit.conversionFactor > 0 && unit.conversionFactor !== 1 && isWholeQuantity(qty / unit.conversionFactor))
    return { qty: roundQuantity(qty / unit.conversionFactor), unit };
  return { qty, unit: fallback ? { ...fallback, conversionFactor: fallback.conversionFactor || 1 } : null };
}

export const setLocalStockAuthority = (storeId: string, authority: StockAuthority, db?: LocalDb): Promise<void> =>
  withLocalDb((db) => writeStockAuthority(db, storeId, authority), db);

/** "1,200", "1 200.5". Not "0,500", which is half of something. */
const GROUPED = /^[+-]?[1-9]\d{0,2}([,\s]\d{3})+(\.\d*)?$/;

/** Drops the grouping of thousands only: without its point "1.5" would read 15, and without its sign "-3" would be 3. */
export function sanitizeStockQtyInput(text: string): string {
  const typed = text.trim();
  return GROUPED.test(typed) ? typed.replace(/[,\s]/g, '') : typed;
}

export const parseIsolationQty = (text: string): number => Number(sanitizeStockQtyInput(text));
