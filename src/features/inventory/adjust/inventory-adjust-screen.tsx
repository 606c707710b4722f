/*
 * Opens the stock adjustment form for the product named in the route, or shows why it cannot. The
 * answers are tried in a fixed order: missing right, rights or product still loading, a text in
 * place of the product, and last the form itself. The states before the form share one page frame
 * with the way back. An intent of `opening` turns the same screen into the entry of a product's
 * first stock.
 */
import type { ReactNode } from 'react';
import { useEffect, useEffectEvent } from 'react';
import type { LocalDb } from '#db/types.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { getInventoryProductById } from '#services/catalog/stock/inventory-list.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Button, EmptyState, Page, Row, Spinner, showInfo, Text } from '#ui/index.ts';
import { INVENTORY_ROUTE, mayAdjustFloorStock } from '../inventory-links.ts';
import { useWarehouseAvailability } from '../scope/use-warehouse-availability.ts';
import { StockAdjustmentForm } from './stock-adjustment-form.tsx';

/** The product, or why there is none. */
async function loadProduct(storeId: string | undefined, productId: string | undefined, db?: LocalDb) {
  // Every outcome but success is a text for the user, which the screen tells from a product by its
  // type. Read errors are logged and turned into such a text too, so the query does not fail.
  if (!productId) return 'No product selected.';
  if (!storeId) return 'No store selected.';
  try {
    return (await getInventoryProductById(storeId, productId, db)) ?? 'Product not found in this store.';
  } catch (error) {
    console.error('[InventoryAdjustScreen] Failed to load product:', error);
    return 'Could not load product for adjustment.';
  }
}

export function InventoryAdjustScreen() {
  const { productId, intent } = useRouteParams();
  const isOpening = intent === 'opening';
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const goBack = useSafeBackHandler(INVENTORY_ROUTE);
  const rights = usePermission();
  const { hasWarehouseNodes } = useWarehouseAvailability();
  const { data: product = 'Product not found.', loading } = useLocalQuery(
    (db) => loadProduct(storeId, productId, db),
    [storeId, productId],
  );

  // While the rights are loading or unresolved nobody is refused; the screen shows the spinner
  // instead. Otherwise a manager could be sent away before the rights were read.
  const isKnown = !rights.loading && !rights.unresolved;
  const isRefused = isKnown && !mayAdjustFloorStock(rights.can);
  // As an effect event it uses the current `goBack` without being a dependency. The effect thus
  // runs when `isRefused` changes, and a new render does not bring up the notice again.
  const refuse = useEffectEvent(() =>
    showInfo('Read-only access', 'Only store owners and managers can adjust inventory or edit products.', goBack),
  );
  useEffect(() => {
    if (isRefused) refuse();
  }, [isRefused]);

  const framed = (state: ReactNode) => (
    <Page title={isOpening ? 'Opening stock' : 'Adjust Stock'} onBack={goBack}>
      {state}
    </Page>
  );
  if (isRefused)
    return framed(<EmptyState icon="lock-closed-outline" title="You do not have permission to adjust stock." />);
  if (!isKnown || loading) {
    return framed(
      <Row justify="center" padding="lg" role="status">
        <Spinner />
        <Text tone="muted">{isOpening ? 'Opening stock…' : 'Opening Adjust Stock…'}</Text>
      </Row>,
    );
  }
  if (typeof product === 'string') {
    return framed(
      <EmptyState icon="cube-outline" title={product}>
        <Button size="sm" variant="secondary" title="Back to Inventory" onPress={goBack} />
      </EmptyState>,
    );
  }

  const guidance = hasWarehouseNodes ? 'Count goods or record damage. New stock goes to Receiving.' : undefined;
  // The key covers store, product and intent, so a change in any of them starts an empty form. A
  // quantity typed for one product cannot end up in the entry of another.
  return (
    <StockAdjustmentForm
      key={`${storeId}:${product.id}:${isOpening}`}
      product={product}
      intent={isOpening ? 'opening' : 'adjust'}
      guidanceText={isOpening ? 'Count what is on the shelf now. This is the first stock for this product.' : guidance}
      onClose={goBack}
    />
  );
}
