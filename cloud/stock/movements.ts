// The only code that changes stock.

import { newSyncUuid } from '#lib/ids.ts';
import { withoutDust } from '#lib/quantity.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';
import { balanceStoreId, type Location } from './locations.ts';

export type Movement = Row<'inventory_adjustments'>;

export interface NewMovement extends Patch<'inventory_adjustments'> {
  id?: string;
  product_id: string;
  quantity_change: number;
  adjustment_type: string;
}

export const isLegacyOutlet = (cloud: Cloud, storeId: string): boolean =>
  cloud.db.get('store_settings', storeId)?.stock_authority !== 'balances_v1';

export const stockAt = (cloud: Cloud, locationId: string, productId: string): number =>
  cloud.db.number(
    'SELECT quantity_base FROM inventory_balances WHERE location_id = ? AND product_id = ?',
    locationId,
    productId,
  );

export function assertEnoughStock(cloud: Cloud, location: Location, productId: string, quantity: number): void {
  if (stockAt(cloud, location.id, productId) >= quantity) return;
  const name = cloud.db.get('products', productId)?.name ?? 'this product';
  throw conflict(`Not enough stock of ${name} at ${location.name}.`, 'INSUFFICIENT_STOCK');
}

function setStock(cloud: Cloud, location: Location, store_id: string, product_id: string, quantity: number): void {
  const id = seededUuid(`balance:${location.id}:${product_id}`);
  save(cloud, 'inventory_balances', { id, product_id, store_id, location_id: location.id, quantity_base: quantity });
  if (location.location_type !== 'floor') return;
  save(cloud, 'inventory', { product_id, store_id, tenant_id: store_id, quantity });
}

/** Applies the change once: a movement whose id is known moves nothing and is returned as it was stored. */
export function moveStock(cloud: Cloud, location: Location, movement: NewMovement): Movement {
  const known = cloud.db.get('inventory_adjustments', movement.id);
  if (known) return known;

  const { product_id, quantity_change, adjustment_type } = movement;
  const store_id = balanceStoreId(cloud, location);
  const quantity_before = stockAt(cloud, location.id, product_id);
  const quantity_after = withoutDust(quantity_before + quantity_change);
  // A late movement of a retired product is kept in the ledger, but must not bring its stock back.
  if (!cloud.db.get('products', product_id)?.deleted_at)
    setStock(cloud, location, store_id, product_id, quantity_after);
  return save(cloud, 'inventory_adjustments', {
    location_id: location.id,
    ...movement,
    id: movement.id ?? newSyncUuid(),
    store_id,
    adjustment_type: adjustment_type === 'recount' ? 'correction' : adjustment_type,
    quantity_before,
    quantity_after,
  });
}
