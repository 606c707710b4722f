/*
 * Keeps the inventory routes and decides how a stock adjustment is made and who may start one. The
 * grid asks resolveInventoryAdjustIntent for a warehouse place to adjust or a page to open.
 */
import { type Path, pathOf } from '#platform/navigation.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import type { InventoryScope } from '#services/inventory/location-options.ts';

export const INVENTORY_ROUTE = '/(tabs)/inventory';
export const ISOLATION_DEPOT_ROUTE = '/inventory-isolation';
export const INVENTORY_RETURNS_ROUTE = '/inventory-returns';
export const ORDER_RETURNS_ROUTE = '/(tabs)/order-history-report';
export const PHYSICAL_COUNT_ROUTE = '/(tabs)/bayloft/count';

export const orderReturnsFocusHref = (saleId?: string | null): Path =>
  saleId ? pathOf({ pathname: ORDER_RETURNS_ROUTE, params: { saleId } }) : ORDER_RETURNS_ROUTE;

/**
 * The id is encoded, so a character such as & cannot end the parameter early.
 */
export const adjustStockHref = (productId: string): Path =>
  `/inventory-adjust?productId=${encodeURIComponent(productId)}`;

/**
 * Any one of the four rights is enough.
 */
export const mayAdjustFloorStock = (can: PermissionCheck): boolean =>
  can('inventory', 'adjust') || (['create', 'update', 'delete'] as const).some((action) => can('products', action));

export interface WarehouseAdjustIntent {
  productId: string;
  locationId: string;
}

export type InventoryAdjustIntent =
  ({ kind: 'warehouse-online' } & WarehouseAdjustIntent) | { kind: 'floor-outbox'; productId: string; href: Path };

/**
 * Only a warehouse scope carries its location along. Every other kind, "all" included, leads to
 * the floor stock page.
 */
export const resolveInventoryAdjustIntent = (scope: InventoryScope, productId: string): InventoryAdjustIntent =>
  scope.kind === 'warehouse'
    ? { kind: 'warehouse-online', productId, locationId: scope.locationId }
    : { kind: 'floor-outbox', productId, href: adjustStockHref(productId) };
