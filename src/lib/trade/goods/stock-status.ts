// When a product runs low.

/** In base units, for a product that was given no threshold of its own. */
export const DEFAULT_LOW_STOCK_THRESHOLD = 10;

/** SQL for the threshold of product `p`. */
export const LOW_STOCK_THRESHOLD_SQL = `COALESCE(p.low_stock_threshold, ${DEFAULT_LOW_STOCK_THRESHOLD})`;

export type StockStatus = 'in_stock' | 'low_stock' | 'out_of_stock';

/** Stock that has come down to its threshold is low. */
export function classifyStockStatus(quantity: number, threshold: number): StockStatus {
  if (quantity > threshold) return 'in_stock';
  return quantity > 0 ? 'low_stock' : 'out_of_stock';
}
