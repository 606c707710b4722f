import type { LocalDb } from '#db/types.ts';
import { classifyStockStatus, DEFAULT_LOW_STOCK_THRESHOLD, type StockStatus } from '#lib/trade/goods/stock-status.ts';
import { listSellableColumns } from '../catalog/product-list.ts';
import { getWarehouseStockDetailsByLocation } from '../inventory/location-stock.ts';

const COLUMNS = [
  'id',
  'name',
  'sku',
  'barcode',
  'base_uom_id',
  'cost_cents',
  'low_stock_threshold',
  'shelf_label_name',
] as const;

export interface WarehouseStockItem {
  id: string;
  name: string;
  sku: string | null;
  barcode: string | null;
  /** Base units at the warehouse. */
  stock_quantity: number;
  low_stock_threshold: number;
  category: string | null;
  cost_cents: number;
  base_uom_id: string | null;
  /** Sold by the outlet, and never kept here: it has not run out. */
  never_held?: boolean;
}

export const warehouseStockStatus = (item: WarehouseStockItem): StockStatus =>
  classifyStockStatus(item.stock_quantity, item.low_stock_threshold);

/** The products that the warehouse has a balance of, summed over the outlets that it stands under. */
export async function listHeldStock(warehouseId: string, db?: LocalDb): Promise<WarehouseStockItem[]> {
  const held = new Map<string, WarehouseStockItem>();
  for (const { product_id: id, quantity_base, ...product } of await getWarehouseStockDetailsByLocation(
    warehouseId,
    db,
  )) {
    held.set(id, {
      ...product,
      id,
      category: null,
      stock_quantity: quantity_base + (held.get(id)?.stock_quantity ?? 0),
    });
  }
  return [...held.values()];
}

export const listOutletStock = (storeId: string, db?: LocalDb) => listSellableColumns(storeId, COLUMNS, undefined, db);

type OutletStock = Awaited<ReturnType<typeof listOutletStock>>;

/** What is held, by name, and after it the outlet's other products, so that a first count can be entered. */
export function withUnheldProducts(held: readonly WarehouseStockItem[], sold: OutletStock): WarehouseStockItem[] {
  const heldById = new Map(held.map((item) => [item.id, { ...item }]));
  const others: WarehouseStockItem[] = [];
  for (const product of sold) {
    const item = heldById.get(product.id);
    if (item) item.category = product.shelf_label_name;
    else
      others.push({
        id: product.id,
        name: product.name,
        sku: product.sku,
        barcode: product.barcode,
        stock_quantity: 0,
        low_stock_threshold: product.low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD,
        category: product.shelf_label_name,
        cost_cents: product.cost_cents ?? 0,
        base_uom_id: product.base_uom_id,
        never_held: true,
      });
  }
  return [...[...heldById.values()].sort((a, b) => a.name.localeCompare(b.name)), ...others];
}
