/*
 * Shows how much of a product is in stock, with a badge for any standing other than `in_stock` and
 * buttons to adjust the stock or take the suggested next step. Nothing is held in state: each
 * render works the standing, the action and the packaging units out again from `details`. The
 * standing drives the badge and the low-stock note, while the action drives the second button's
 * look and its target.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { quantityText } from '#lib/quantity.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { router } from '#platform/navigation.ts';
import type { ProductDetails } from '#services/catalog/products/product-details.ts';
import { formatTillStockLabel, stackRowsToPackagingUnits } from '#services/inventory/packaging.ts';
import {
  productStockCtaPath,
  productStockCtaPresentation,
  resolveProductStockCta,
  stockStandingOf,
} from '#services/inventory/stock-status.ts';
import { Row, Text } from '#ui/index.ts';
import { ProductWorkspaceCard, WorkspaceFooterButton } from '../form/workspace-card.tsx';
import { StockBadge } from '../list/stock-badge.tsx';

export function StockCard({ details, readOnly }: { details: ProductDetails; readOnly?: boolean }) {
  const { can } = usePermission();
  const { product, units, hasStockHistory, storeId } = details;
  const floorQty = product.current_stock;
  // A stored threshold of 0 is kept, because `??` falls back to the default only on null or
  // undefined.
  const threshold = product.low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD;
  // The last argument is false only for a product of another `store_id` that has no stock history.
  // A product of this very store passes true even before its first stock entry.
  const status = stockStandingOf(floorQty, threshold, hasStockHistory || product.store_id === storeId);
  const action = resolveProductStockCta({ floorQty, hasStockHistory });
  // One path serves both the `mayOpen` test and the push, so the button appears only when the page
  // it leads to may be opened.
  const actionPath = productStockCtaPath(action, product.id);
  // Units are spelt out here, and what was oversold is shown as it is.
  const packs = stackRowsToPackagingUnits(units).map((unit) => ({ ...unit, abbr: null }));
  return (
    <ProductWorkspaceCard
      title="Stock"
      defaultExpanded
      headerRight={status !== 'in_stock' && <StockBadge status={status} />}
    >
      <Row justify="space-between" wrap>
        <Text variant="lg" weight="semiBold" numeric>
          {floorQty < 0 ? quantityText(floorQty) : formatTillStockLabel(floorQty, packs, product.base_uom_id)}
        </Text>
        {!readOnly && (
          <Row>
            {can('inventory', 'adjust') && (
              <WorkspaceFooterButton
                label="Adjust"
                icon="create-outline"
                onPress={() =>
                  router.push({ pathname: '/(tabs)/inventory', params: { productId: product.id, action: 'adjust' } })
                }
              />
            )}
            {mayOpen(actionPath, can) && (
              <WorkspaceFooterButton {...productStockCtaPresentation(action)} onPress={() => router.push(actionPath)} />
            )}
          </Row>
        )}
      </Row>
      {status === 'low_stock' && (
        <Text as="p" variant="sm" tone="muted">
          Low stock from {formatTillStockLabel(threshold, packs, product.base_uom_id)} down.
          {!readOnly && ' You can set this number for each product.'}
        </Text>
      )}
    </ProductWorkspaceCard>
  );
}
