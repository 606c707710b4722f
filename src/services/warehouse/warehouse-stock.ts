import { classifyStockStatus, DEFAULT_LOW_STOCK_THRESHOLD, type StockStatus } from '#lib/trade/stock-status.ts';
import { listSellableColumns } from '../catalog/product-list.ts';
import { getWarehouseStockDetailsByLocation } from '../inventory/location-stock.ts';

const COLUMNS = ['id', 'name', 'sku', 'base_uom_id', 'cost_cents', 'low_stock_threshold', 'shelf_label_name'] as const;

export interface WarehouseStockItem {
  id: string;
  name: string;
  sku: string | null;
  /** Base units at the warehouse. */
  stock_quantity: number;
  low_stock_threshold: number;
  category: string | null;
  cost_cents: number;
  base_uom_id: string | null;
}

export const warehouseStockStatus = (item: WarehouseStockItem): StockStatus =>
  classifyStockStatus(item.stock_quantity, item.low_stock_threshold);

/** The products that the warehouse has a balance of, summed over the outlets that it stands under. */
export async function listHeldStock(warehouseId: string): Promise<WarehouseStockItem[]> {
  const held = new Map<string, WarehouseStockItem>();
  for (const { product_id: id, quantity_base, ...product } of await getWarehouseStockDetailsByLocation(warehouseId)) {
    held.set(id, {
      ...product,
      id,
      category: null,
      stock_quantity: quantity_base + (held.get(id)?.stock_quantity ?? 0),
    });
  }
  return [...held.values()];
}

/** Those by name, and after them the outlet's other products, so that a first count can be entered. */
export async function listWarehouseStock(storeId: string, warehouseId: string): Promise<WarehouseStockItem[]> {
  const [held, sold] = await Promise.all([listHeldStock(warehouseId), listSellableColumns(storeId, COLUMNS)]);
  const categories = new Map(sold.map(({ id, shelf_label_name }) => [id, shelf_label_name]));
  const heldIds = new Set(held.map(({ id }) => id));
  const others = sold
    .filter(({ id }) => !heldIds.has(id))
    .map(({ id, name, sku, base_uom_id, cost_cents, low_stock_threshold }) => ({
      ...{ id, name, sku, base_uom_id },
      stock_quantity: 0,
      cost_cents: cost_cents ?? 0,
      low_stock_threshold: low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD,
    }));
  held.sort((a, b) => a.name.localeCompare(b.name));
  return [...held, ...others].map((item) => ({ ...item, category: categories.get(item.id) ?? null }));
}
