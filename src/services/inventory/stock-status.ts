// What a till says of a product's stock, and what to do about it.
import { classifyStockStatus, type StockStatus } from '#lib/trade/goods/stock-status.ts';
import { type Path, pathOf } from '#platform/navigation.ts';

/** An outlet has not run out of what it never had. */
export type StockStanding = StockStatus | 'none_yet';

export const stockStandingOf = (quantity: number, threshold: number, wasHere: boolean): StockStanding =>
  quantity === 0 && !wasHere ? 'none_yet' : classifyStockStatus(quantity, threshold);

export const formatStockStatusLabel = (status: StockStanding): string =>
  ({ in_stock: 'In stock', low_stock: 'Low stock', out_of_stock: 'Out of stock', none_yet: 'No stock yet' })[status];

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
