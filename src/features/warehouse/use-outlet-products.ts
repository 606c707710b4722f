/*
 * Reads the products of the outlet in scope from the local database, limited to a fixed set of
 * columns.
 */
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import type { ProductListRow } from '#services/catalog/product-list.ts';
import { productService } from '#services/catalog/product-service.ts';

/**
 * `as const` keeps the literal names, so `OutletProduct` follows this list.
 */
const COLUMNS = [
  'id',
  'name',
  'sku',
  'barcode',
  'base_uom_id',
  'cost_cents',
  'image_url',
  'image_thumbnail_url',
  'image_path',
] as const;

export type OutletProduct = Pick<ProductListRow, (typeof COLUMNS)[number]>;

export function useOutletProducts() {
  const storeId = useScopeOutletId();
  // Without an outlet the answer is an empty list, and no products are read.
  return useLocalQuery(
    async (db) => (storeId ? productService.getProductColumns(storeId, COLUMNS, db) : []),
    [storeId],
  );
}
