import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { productService } from '#services/catalog/product-service.ts';

export function useOutletProducts() {
  const storeId = useScopeOutletId();
  return useLocalQuery(
    ['products', 'store_products'],
    async () => (storeId ? productService.getProducts(storeId) : []),
    [storeId],
  );
}
