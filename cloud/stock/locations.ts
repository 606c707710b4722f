/*
 * Finds and creates the places where stock lies: an outlet's floor and isolation depot, a
 * business's warehouses, and vans. The ids of floor and depot are derived from the outlet's id, so
 * other code can name these places without a query, and `createOutletLocations` must save them
 * under the same ids. A warehouse belongs to a business and has no outlet, which is why reaching
 * it and booking its balances need rules of their own.
 */
import { seededUuid } from '#lib/seeded-ids.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pickTyped } from '../core/input.ts';
import { found } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import { enteredColumns, type Patch, type Row } from '../core/tables.ts';

export type Location = Row<'inventory_locations'>;

/** As much of a location as finds its stock. */
export type Place = Pick<Location, 'id' | 'store_id' | 'merchant_id'>;

export const WAREHOUSE_DETAILS = enteredColumns('warehouse_details');

/**
 * An entry cannot go stale, as the id depends on the outlet's id alone.
 */
const floorIds = new Map<string, string>();

/** Each movement asks for it. */
export function floorId(storeId: string): string {
  const id = floorIds.get(storeId) ?? seededUuid(`floor:${storeId}`);
  floorIds.set(storeId, id);
  return id;
}

/**
 * Built without reading the database. The business can be null here because `balanceStoreId` looks
 * at it only where there is no outlet.
 */
export const floorOf = (store_id: string): Place => ({ id: floorId(store_id), store_id, merchant_id: null });

export const isolationId = (storeId: string): string => seededUuid(`isolation:${storeId}`);

export function createOutletLocations(cloud: Cloud, { id: store_id, merchant_id }: Row<'stores'>): void {
  const floor = { code: 'floor', name: 'Shop floor', location_type: 'floor', is_default_floor: true };
  const isolation = { code: 'isolation', name: 'Isolation Depot', location_type: 'isolation', is_sellable: false };
  save(cloud, 'inventory_locations', { ...floor, id: floorId(store_id), store_id, merchant_id });
  save(cloud, 'inventory_locations', { ...isolation, id: isolationId(store_id), store_id, merchant_id });
}

export function createWarehouse(
  cloud: Cloud,
  merchant_id: string | null,
  form: JsonRecord,
  id?: string | null,
): Location {
  // A row that already stands under this id keeps its code and its default mark when the form
  // gives no code.
  const first = cloud.db.get('inventory_locations', id);
  const others = cloud.db.where('inventory_locations', { merchant_id, location_type: 'warehouse' });
  const warehouse = create(cloud, 'inventory_locations', {
    id,
    merchant_id,
    name: firstText(form.name),
    code: firstText(form.code) ?? first?.code ?? `WH-${others.length + 1}`,
    location_type: 'warehouse',
    is_sellable: false,
    is_default: first?.is_default ?? others.length === 0,
  });
  save(cloud, 'warehouse_details', { ...pickTyped(form, WAREHOUSE_DETAILS), id: warehouse.id });
  return warehouse;
}

export function createVanInventory(cloud: Cloud, store: Row<'stores'>, van: Patch<'inventory_locations'>): Location {
  // Spread after `van` below, so the caller's patch cannot change outlet, business or type. With
  // two vans there, the next code is VAN-3.
  const place = { store_id: store.id, merchant_id: store.merchant_id, location_type: 'agent_bag' };
  const code = van.code ?? `VAN-${cloud.db.where('inventory_locations', place).length + 1}`;
  return create(cloud, 'inventory_locations', { ...van, ...place, code });
}

/** The location of the outlet's business that a request names; the outlet's floor when it names none. */
export function requireLocation(cloud: Cloud, store: Row<'stores'>, id: unknown): Location {
  const location = cloud.db.get('inventory_locations', firstText(id) ?? floorId(store.id));
  // Another outlet's floor or van is refused even within one business; only a location without an
  // outlet is shared by the business.
  const isReachable =
    location?.store_id === store.id || (!location?.store_id && location?.merchant_id === store.merchant_id);
  return found(isReachable && location, 'Location');
}

/** Under which outlet a location's balances stand: a warehouse has none, so it takes the business's oldest. */
export function balanceStoreId(cloud: Cloud, location: Place): string {
  return location.store_id ?? found(cloud.db.find('stores', { merchant_id: location.merchant_id }), 'Outlet').id;
}

/** Whoever had the van until now may have yet to send what they have sold from it. */
export function giveVan(cloud: Cloud, { id, assigned_user_id: driverId }: Location, userId: string | null): void {
  // The driver is read from the row passed in, so callers must pass the van as it stands before
  // the change.
  if (driverId) create(cloud, 'past_drivers', { van_id: id, user_id: driverId, until: cloud.nowIso() });
  save(cloud, 'inventory_locations', { id, assigned_user_id: userId });
}

/**
 * Only the end of a turn is on record, so every time up to `until` passes, however early. Times
 * are compared as text.
 */
export const droveThen = (cloud: Cloud, van_id: string, user_id: string, time: string): boolean =>
  cloud.db.where('past_drivers', { van_id, user_id }).some(({ until }) => until >= time);
