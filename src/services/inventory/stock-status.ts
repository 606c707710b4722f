// How a product's stock stands, and what to do about it.
import { type Path, pathOf } from '#platform/navigation.ts';

export type StockStatus = 'in_stock' | 'low_stock' | 'out_of_stock';

export const DEFAULT_LOW_STOCK_THRESHOLD = 10;

export function classifyStockStatus(quantity: number, threshold: number): StockStatus {
  if (quantity > threshold) return 'in_stock';
  return quantity > 0 ? 'low_stock' : 'out_of_stock';
}

export const formatStockStatusLabel = (status: StockStatus): string =>
  ({ in_stock: 'In stock', low_stock: 'Low stock', out_of_stock: 'Out of stock' })[status];

export type ProductStockCta = 'opening' | 'transfer';

/** Opening stock is for a product that has never had any. */
export const resolveProductStockCta = (stock: { floorQty: number; hasStockHistory: boolean }): ProductStockCta =>
  (Number.isFinite(stock.floorQty) && stock.floorQty > 0) || stock.hasStockHistory ? 'transfer' : 'opening';

export const productStockCtaPath = (kind: ProductStockCta, productId: string): Path =>
  pathOf({ pathname: `/bayloft/${kind}`, params: { productId } });

export const productStockCtaPresentation = (kind: ProductStockCta) =>
  kind === 'opening'
    ? ({ label: 'Opening stock', icon: 'add-circle-outline' } as const)
    : ({ label: 'Transfer', icon: 'swap-horizontal-outline' } as const);
