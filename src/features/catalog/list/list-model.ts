// The words and colours of the product list.

import { counted } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import type { ActivityFilter, StockFilter, StoreProductRow } from '#services/catalog/list/store-products.ts';
import type { StockStanding } from '#services/inventory/stock-status.ts';
import type { Option, Tone } from '#ui/index.ts';

/**
 * `as const` keeps the ids as literals, so the screen can use a chip's id as a key into its
 * counts; `satisfies` still checks them against `StockFilter`.
 */
export const STORE_PRODUCTS_KPI_CHIPS = [
  { id: 'all', label: 'Products' },
  { id: 'in_stock', label: 'In stock' },
  { id: 'expiring', label: 'Expiring' },
] as const satisfies Option<StockFilter>[];

/**
 * Holds the low and out of stock choices too, which have no chip with a count.
 */
export const STORE_PRODUCTS_STOCK_FILTERS: Option<StockFilter>[] = [
  { id: 'all', label: 'All' },
  { id: 'in_stock', label: 'In stock' },
  { id: 'low_stock', label: 'Low stock' },
  { id: 'out_of_stock', label: 'Out of stock' },
  { id: 'expiring', label: 'Expiring' },
];

export const STORE_PRODUCTS_ACTIVITY_FILTERS: Option<ActivityFilter>[] = [
  { id: 'active', label: 'Active' },
  { id: 'inactive', label: 'Inactive' },
  { id: 'all', label: 'All' },
];

export const STORE_PRODUCTS_EMPTY_COPY = 'Create a product to see it here.';
export const STORE_PRODUCTS_FILTERED_EMPTY_COPY = 'Try clearing filters or another search term.';
export const STORE_PRODUCTS_SEARCH_PLACEHOLDER = 'Search product name, SKU, or barcode…';

/**
 * The name column is absent because it stretches over the width that these leave.
 */
export const STORE_PRODUCTS_COLUMN_WIDTHS = { sku: 128, status: 136, expiry: 200, price: 176 };

/**
 * The total is made a whole number of at least 0: 12.7 counts as 12 and -3 as 0. While loading,
 * words replace the figure, so a passing 0 isn't taken for an empty catalog.
 */
export const formatStoreProductsMetaTitle = (total: number, loading = false): string =>
  loading ? 'Loading products…' : counted(Math.max(0, Math.floor(total)), 'product');

/**
 * A second press on the active chip goes back to 'all', and pressing 'all' while it is active
 * changes nothing.
 */
export const toggleProductsKpiFilter = (current: StockFilter, chip: StockFilter): StockFilter =>
  chip === current ? 'all' : chip;

export const productRowSubtitle = ({ sku, barcode }: Pick<StoreProductRow, 'sku' | 'barcode'>): string =>
  dotted(sku?.trim(), barcode?.trim());

/**
 * Only the exception is labelled; null means that there is nothing to show.
 */
export const productVisibilityBadge = (isActive: boolean): string | null => (isActive ? null : 'Inactive');

/**
 * 'neutral' does more than colour: the stock badge takes it as the sign to show quiet text in
 * place of a badge. A new standing needs an entry here.
 */
export const productStockTrailingTone = (status: StockStanding): Tone =>
  (({ in_stock: 'neutral', low_stock: 'warning', out_of_stock: 'danger', none_yet: 'neutral' }) as const)[status];
